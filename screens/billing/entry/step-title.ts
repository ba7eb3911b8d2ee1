/*
 * Picks the translated heading for a step of invoicing and puts the selected patient's name into
 * it where the text has room for one.
 */
import { useTranslation } from 'react-i18next';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';

export type InvoiceStep = 'entry' | 'payment' | 'print' | 'direct';

/** The title of a step, with the patient's name. */
export function useStepTitle(step: InvoiceStep, { selectedPatient: name = '' }: InvoiceStepState): string {
  const { t } = useTranslation();
  // Each test returns, so 'entry' is what falls through to the last line, with no name in its
  // title.
  if (step === 'payment')
    return t('invoiceClassicStep2.header', 'Paiement de {{patient}}', { patient: name });
  if (step === 'direct')
    return t('invoicePIDStep2.header', 'Paiement direct de {{patient}}', { patient: name });
  if (step === 'print') return t('invoiceClassicStep3.printHeader', 'Mémoire de {{name}}', { name });
  return t('headers.invoiceStep1', 'Nouvelle facture');
}
