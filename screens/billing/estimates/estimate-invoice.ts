import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { linesFrom } from '#shared/billing/line-sources.ts';
import { localDay } from '#shared/dates.ts';

export const ESTIMATE_PAGE = '/invoices/invoice-devis';

/** The start of an invoice made from an estimate: its acts at the agreed prices, done on the given day. */
export function invoiceFromEstimate(
  patientId: number,
  estimate: {
    estimation_id: number;
    invoice_created_at: string;
    invoice_data: string;
    latest_invoice_id?: number;
  },
  day = localDay(),
) {
  const { estimation_id: id, invoice_created_at: created_at, invoice_data } = estimate;
  const source = { kind: 'estimate', id, created_at, latestInvoiceId: estimate.latest_invoice_id ?? 0 };
  const lines = linesFrom(source, readInvoiceData(invoice_data)?.lines ?? []);
  return { patientId, codesCNS: lines.map((line) => ({ ...line, dateOfService: day })) };
}
