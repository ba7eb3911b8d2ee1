import i18next from 'i18next';
import type { AnswerOf } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import type { InvoiceFlowRequest } from '../entry/invoice-window.tsx';
import { invoiceFromEstimate } from './estimate-invoice.ts';

/** Opens an invoice of the acts that aren't billed yet. If all are, the user says whether to bill them again. */
export async function billEstimate(
  estimate: NonNullable<AnswerOf<'get-estimation'>>,
  openInvoice: (request: InvoiceFlowRequest) => void,
): Promise<void> {
  const { unbilled_data: rest, patient_id: patientId } = estimate;
  const question = {
    title: i18next.t('invoiceDevisPage.billedTitle', 'Tous les actes de ce devis sont déjà facturés.'),
    yes: i18next.t('invoiceDevisPage.billAgain', 'Les facturer encore'),
  };
  if (!rest && !(await confirm(question))) return;
  const acts = { ...estimate, invoice_data: rest ?? estimate.invoice_data };
  openInvoice({ flow: 'invoice', state: invoiceFromEstimate(patientId, acts) });
}
