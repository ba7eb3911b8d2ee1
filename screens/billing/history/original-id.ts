import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';

/** After a later payment, the CNS's page would show what is no longer true. */
export const originalIdOf = (row: InvoiceHistoryRow): string | null =>
  row.invoice_econnector_accepted && row.invoice_cns_original_current
    ? row.invoice_econnector_document_id
    : null;
