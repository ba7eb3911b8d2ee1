import { Alert, Button, Group } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { InvoiceLine } from '../../billing/entry/payment/invoice-line.tsx';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Failed, Loading } from '../../ui/states.tsx';
import classes from './direct-payment.module.css';
import { Waiting } from './notices.tsx';
import { OpenPayments } from './open-payments.tsx';
import { unconfirmedPayment, useStoredPayment } from './payment-run.ts';

/**
 * An earlier payment of the patient that must be cleared up before another: one with an open outcome, or one that
 * succeeded while this workstation got no answer.
 */
export function useEarlierPayment(patientId: number) {
  const unconfirmed = unconfirmedPayment(use(WindowDoctor), patientId);
  const [requestKey, setRequestKey] = useState(unconfirmed.get);
  const open = useAnswer('get-open-direct-payments', {}, { staleTime: 0 });
  const openKey = open.data?.find((payment) => payment.patientId === patientId)?.requestKey;
  // Followed by its key from here on, to show the invoice that settling it may write.
  if (open.isFetchedAfterMount && openKey && openKey !== requestKey) setRequestKey(openKey);
  const stored = useStoredPayment(requestKey ?? '', !!requestKey);

  const [failed] = [open, stored].filter(({ error, data }) => error && !data);
  if (failed?.error) return { kind: 'failed', error: failed.error, retry: failed.refetch } as const;
  if (!open.isFetchedAfterMount || (requestKey && !stored.data)) return { kind: 'loading' } as const;
  if (!requestKey || !stored.data || stored.data.kind === 'validation-error')
    return { kind: 'none' } as const;
  if (stored.data.kind !== 'saved')
    return { kind: stored.data.kind === 'validating' ? 'running' : 'open' } as const;
  const dismiss = () => {
    unconfirmed.clear();
    setRequestKey(null);
  };
  return { kind: 'saved', invoiceId: stored.data.invoiceId, requestKey, dismiss } as const;
}

export function EarlierPayment({
  earlier,
  state,
  go,
}: DirectPaymentHost & { earlier: ReturnType<typeof useEarlierPayment> }) {
  const { t } = useTranslation();
  return (
    <div className={classes.notice} data-fills-page>
      {earlier.kind === 'loading' && <Loading />}
      {earlier.kind === 'failed' && <Failed error={earlier.error} retry={earlier.retry} />}
      {earlier.kind === 'running' && (
        <Waiting>{t('invoiceStep3.loadingESante', 'La CNS valide le paiement…')}</Waiting>
      )}
      {earlier.kind === 'open' && <OpenPayments only={({ patientId }) => patientId === state.patientId} />}
      {earlier.kind === 'saved' && (
        <Alert
          color="yellow"
          role="alert"
          title={t('invoicePIDStep2.paidAlready', 'La CNS a déjà payé une facture de ce patient')}
        >
          <InvoiceLine invoiceId={earlier.invoiceId} />
          <Group gap="sm" mt="sm">
            <Button variant="default" onClick={() => go(state, earlier.requestKey)}>
              {t('invoicePIDStep2.showPaid', 'C’est celle-ci : l’imprimer')}
            </Button>
            <Button variant="default" onClick={earlier.dismiss}>
              {t('invoiceClassicStep2.another', 'C’est une autre facture')}
            </Button>
          </Group>
        </Alert>
      )}
    </div>
  );
}
