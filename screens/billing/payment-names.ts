/*
 * Turns a payment method's key into the name shown to the user. Fixed brand names, translated
 * kinds and the practice's own labels are tried in a set order, and the key itself is the last
 * resort.
 */
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';

const brands: Record<string, string> = {
  visa: 'Visa',
  mastercard: 'Mastercard',
  'v-pay': 'V PAY',
  cns: 'CNS',
};
const kinds: Record<string, Text> = {
  cash: text('paymentMethods.cash', 'Espèces'),
  card: text('paymentMethods.card', 'Carte bancaire'),
};

export const isBuiltInPaymentMethod = (name: string | null): boolean =>
  name !== null && (name in brands || name in kinds);

/** Returns the label of a payment method: `nameOf('cash')`, or the practice's own label. */
export function usePaymentName(): (method: string, label?: string | null) => string {
  const { t } = useTranslation();
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data;
  // The lookup runs only when `label` is undefined: a caller that passes null skips it. The label
  // wins for 'bank', but loses to a kind or a brand.
  return (method, label = methods?.find(({ name }) => name === method)?.label) => {
    if (method === 'bank') return label ?? t('paymentMethods.bank', 'Virement');
    const kind = kinds[method];
    return kind ? t(kind.key, kind.french) : (brands[method] ?? label ?? method);
  };
}
