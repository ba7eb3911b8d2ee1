import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { usePaymentName } from '../payment-names.ts';

/** Who pays, as `invoice_type` tells it: the patient, the CNS by direct payment, or another payer by his short name. */
export function usePayerWords() {
  const { t } = useTranslation();
  const others = useAnswer('get-other-payers', {}).data ?? [];
  const words: Record<string, string> = {
    Classique: t('invoiceHistory.patientPays', 'Patient'),
    // Nobody pays yet.
    Prefacture: '',
    Devis: '',
  };
  return {
    payers: ['Classique', 'PID', ...others.map(({ short_name }) => short_name)],
    payerName: (type: string | null): string => words[type ?? ''] ?? type ?? '',
  };
}

/** The payment methods that the history filters by. */
export function usePaymentOptions() {
  const nameOf = usePaymentName();
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data ?? [];
  const offered = methods.flatMap(({ name, label, history_classic, history_pid }) =>
    name && name !== 'bank' && (history_classic || history_pid)
      ? { value: name, label: nameOf(name, label) }
      : [],
  );
  return [...offered, { value: 'bank', label: nameOf('bank') }];
}
