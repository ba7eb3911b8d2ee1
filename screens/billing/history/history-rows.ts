import { keepPreviousData } from '@tanstack/react-query';
import {
  type HistoryKey,
  type InvoiceHistoryRow,
  invoiceHistoryRowKey,
} from '#shared/billing/invoices/invoice-history.ts';
import { decodeNumber, printedNumber } from '#shared/billing/invoices/invoice-number.ts';
import { type InputOf, useAnswer } from '../../data/operations.ts';
import { keysAround } from '../../ui/lists/long-table.tsx';

/**
 * Fetches the list, and shows the previous one until then. A long list in date order starts with its newest rows; the
 * sums arrive with the whole.
 */
export function useFoundInvoices(search: InputOf<'get-invoices'>, isWhole: boolean) {
  const found = useAnswer('get-invoices', search, { placeholderData: keepPreviousData });
  const { order, descending, ...filters } = search;
  const begins = order === 'date' && !!descending && !found.error && (!found.data || found.isPlaceholderData);
  const newest = useAnswer('get-newest-invoices', isWhole ? {} : filters, { enabled: begins, gcTime: 0 });
  const begun = begins && newest.data && { keys: newest.data, total: undefined, due: undefined };
  return { ...found, data: begun || found.data };
}

/** Returns the row at an index. It keeps its old data during a refetch, so that nothing flickers. */
export function useHistoryRow(keys: readonly HistoryKey[], index: number) {
  const { data, error } = useAnswer(
    'get-invoice-rows',
    { keys: keysAround(keys, index) },
    { placeholderData: keepPreviousData },
  );
  return { data: data?.find((row) => invoiceHistoryRowKey(row) === keys[index]), error };
}

/** Formats invoice numbers in the doctor's format. Other kinds of row have none. */
export function useInvoiceNumber() {
  const format = useAnswer('get-billing-settings', {}).data?.invoiceNumberFormat;
  const doctor = useAnswer('get-doctor', {}).data;
  return {
    /**
     * The number column's layout. A number made of matricule and day is redundant, so it is dropped in a narrow
     * table.
     */
    column:
      format === 'matricule-date' ? ({ width: '12.5rem', room: 'widest' } as const) : { width: '6.75rem' },
    numberOf(row: InvoiceHistoryRow) {
      if (!row.invoice_id || row.pid_history_id) return '';
      return printedNumber({ ...row, invoice_id: row.invoice_id }, format, doctor);
    },
    /** Decodes a number in letters to the invoice's id, also after the practice has changed its numbers. */
    idOf: (typed: string) => decodeNumber(typed, doctor),
  };
}
