import { keepPreviousData } from '@tanstack/react-query';
import {
  type HistoryKey,
  type InvoiceHistoryRow,
  invoiceHistoryRowKey,
} from '#shared/billing/invoice-history.ts';
import { decodeNumber, invoiceNumber } from '#shared/billing/invoice-number.ts';
import { type InputOf, useAnswer } from '../../data/operations.ts';
import { keysAround } from '../../ui/long-table.tsx';

/**
 * The list that somebody asks for. The one before stays until something of it is here; a long one in the order of days
 * begins with its newest rows, whose sums come with the whole.
 */
export function useFoundInvoices(search: InputOf<'get-invoices'>, isWhole: boolean) {
  const found = useAnswer('get-invoices', search, { placeholderData: keepPreviousData });
  const { order, descending, ...filters } = search;
  const begins = order === 'date' && !!descending && !found.error && (!found.data || found.isPlaceholderData);
  const newest = useAnswer('get-newest-invoices', isWhole ? {} : filters, { enabled: begins, gcTime: 0 });
  const begun = begins && newest.data && { keys: newest.data, total: undefined, due: undefined };
  return { ...found, data: begun || found.data };
}

/** The row at a place of the list. It shows as it was until it has come again, so that nothing flickers. */
export function useHistoryRow(keys: readonly HistoryKey[], index: number) {
  const { data, error } = useAnswer(
    'get-invoice-rows',
    { keys: keysAround(keys, index) },
    { placeholderData: keepPreviousData },
  );
  return { data: data?.find((row) => invoiceHistoryRowKey(row) === keys[index]), error };
}

/** How the doctor numbers his invoices. What isn't an invoice has no number. */
export function useInvoiceNumber() {
  const format = useAnswer('get-billing-settings', {}).data?.invoiceNumberFormat;
  const healthId = useAnswer('get-doctor', {}).data?.health_id;
  return {
    /** Of a column with numbers. Made of matricule and day, they tell nothing new where there is little room. */
    column:
      format === 'matricule-date' ? ({ width: '12.5rem', room: 'wide' } as const) : { width: '6.75rem' },
    numberOf: (row: InvoiceHistoryRow) =>
      row.invoice_id && !row.pid_history_id
        ? invoiceNumber({ ...row, invoice_id: row.invoice_id }, format, healthId)
        : '',
    /** The id behind a number that hides it. */
    idOf: (typed: string) => (format === 'encrypted-number' ? decodeNumber(typed, healthId) : undefined),
  };
}
