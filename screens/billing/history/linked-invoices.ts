import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import type { useRequest } from '../../data/operations.ts';

/** The invoices, such as a reminder's fee, that are collected with these and still owed. */
export async function openLinkedInvoices(
  request: ReturnType<typeof useRequest>,
  rows: readonly InvoiceHistoryRow[],
): Promise<InvoiceHistoryRow[]> {
  const keys = rows.flatMap(({ invoice_child_id }) => invoice_child_id ?? []);
  const linked = keys.length ? await request('get-invoice-rows', { keys }) : [];
  return linked.filter(({ invoice_due_amount }) => invoice_due_amount > 0);
}
