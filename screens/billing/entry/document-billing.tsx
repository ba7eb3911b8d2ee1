/*
 * Offers two fixed codes as buttons that bill an act for the document's patient in one click,
 * through the shared fast billing.
 */
import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useFastBilling } from './payment/fast-billing.ts';
import { FastInvoiceKind } from './payment/fast-invoice-kind.tsx';

/** The acts that are billed from an incoming document. */
export function DocumentBillingButtons({ patientId }: { patientId: number | null }) {
  const { t } = useTranslation();
  const { bill, type, isReady, paymentModal } = useFastBilling(patientId);
  // The hook only supplies the payment modal, so it must be rendered here. The buttons stay
  // disabled until the hook is ready.
  return (
    <>
      {type && <FastInvoiceKind type={type} />}
      {['WTS11', 'WTS12'].map((code) => (
        <Button
          key={code}
          variant="default"
          title={t('notificationsPage.bill', 'Facturer {{code}}', { code })}
          disabled={!isReady}
          onClick={() => bill(code)}
        >
          {code}
        </Button>
      ))}
      {paymentModal}
    </>
  );
}
