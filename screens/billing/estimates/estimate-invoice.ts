import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { localDay } from '#shared/dates.ts';

export const ESTIMATE_PAGE = '/invoices/invoice-devis';

/** The start of an invoice made from an estimate: its acts at the agreed prices, done today. */
export function invoiceFromEstimate(
  patientId: number,
  estimate: { estimation_id: number; invoice_data: string },
) {
  const lines = readInvoiceData(estimate.invoice_data)?.lines ?? [];
  return {
    patientId,
    estimationId: estimate.estimation_id,
    codesCNS: lines.map((line) => ({ ...line, dateOfService: localDay() })),
  };
}
