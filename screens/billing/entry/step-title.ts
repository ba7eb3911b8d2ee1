import { useTranslation } from 'react-i18next';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';

export type ClassicStep = 'entry' | 'payment' | 'print';

/** The title of a step, with the patient's name. */
export function useStepTitle(step: ClassicStep, { selectedPatient: name = '' }: InvoiceStepState): string {
  const { t } = useTranslation();
  if (step === 'payment')
    return t('invoiceClassicStep2.header', 'Paiement de {{patient}}', { patient: name });
  if (step === 'print') return t('invoiceClassicStep3.printHeader', 'Mémoire de {{name}}', { name });
  return t('headers.invoiceStep1', 'Nouvelle facture');
}
