import { keepPreviousData } from '@tanstack/react-query';
import {
  type HistoryKey,
  type InvoiceHistoryRow,
  invoiceHistoryRowKey,
} from '#shared/billing/invoice-history.ts';
import { invoiceNumber } from '#shared/billing/invoice-number.ts';
import { useAnswer } from '../../ui/data.ts';

/** Rows come by the hundred, so that the ones around a row are here when somebody moves on. */
const TOGETHER = 100;

/** The row at a place of the list. It shows as it was until it has come again, so that nothing flickers. */
export function useHistoryRow(keys: readonly HistoryKey[], index: number) {
  const start = index - (index % TOGETHER);
  const { data, error } = useAnswer(
    'get-invoice-rows',
    { keys: keys.slice(start, start + TOGETHER) },
    { placeholderData: keepPreviousData },
  );
  return { data: data?.find((row) => invoiceHistoryRowKey(row) === keys[index]), error };
}

/** How the number of a row reads, and how wide the doctor's numbers are. What isn't an invoice has none. */
export function useInvoiceNumber() {
  const format = useAnswer('get-billing-settings', {}).data?.invoiceNumberFormat;
  const healthId = useAnswer('get-doctor', {}).data?.health_id;
  return {
    width: format === 'matricule-date' ? '11.5rem' : '6rem',
    numberOf: (row: InvoiceHistoryRow) =>
      row.invoice_id && !row.pid_history_id
        ? invoiceNumber({ ...row, invoice_id: row.invoice_id }, format, healthId)
        : '',
  };
}
