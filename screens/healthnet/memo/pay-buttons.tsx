import { Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type PaymentChoice, paymentChoices } from '#shared/billing/payments.ts';
import { moveBetweenButtons } from '../../billing/entry/payment/payment-step.tsx';
import { usePaymentName } from '../../billing/payment-names.ts';
import { useAnswer } from '../../data/operations.ts';

interface Props {
  /** `label` is the method as memos name it. Null: not paid yet. */
  onPay(payment: { label: string; choice: PaymentChoice } | null): void;
  /** For a new document: offers to leave it unpaid. */
  withUnpaid?: boolean;
  isBusy: boolean;
}

/** The practice's payment methods. One click records the payment. */
export function PayButtons({ onPay, withUnpaid, isBusy }: Props) {
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data;
  const accounts = useAnswer('get-doctor-bank-accounts', {}).data;
  if (!methods || !accounts) return null;
  return (
    <Group justify="center" gap="sm" onKeyDown={moveBetweenButtons}>
      {paymentChoices(methods, accounts, 'new_classic', !withUnpaid).map((choice, index) => {
        const label = nameOf(choice.method, choice.label);
        return (
          <Button
            key={`${choice.method} ${choice.bankAccountId}`}
            variant="default"
            size="lg"
            // The buttons may come after the dialog has taken the focus.
            autoFocus={index === 0}
            data-autofocus={index === 0 || undefined}
            disabled={isBusy}
            onClick={() => onPay({ label, choice })}
          >
            {label}
          </Button>
        );
      })}
      {withUnpaid && (
        <Button variant="subtle" size="lg" disabled={isBusy} onClick={() => onPay(null)}>
          {t('healthNet.memo.unpaid', 'Non payé')}
        </Button>
      )}
    </Group>
  );
}
