import { Alert, Button, Group } from '@mantine/core';
import { type ReactNode, use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { type InvoiceStepState, withAllActs } from '#shared/billing/invoices/invoice-steps.ts';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { InvoiceLine } from '../../billing/entry/payment/invoice-line.tsx';
import { dropPaymentKeys } from '../../billing/entry/payment/payment-keys.ts';
import { unconfirmed } from '../../billing/entry/payment/unconfirmed.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Failed, Loading } from '../../ui/pages/states.tsx';
import classes from './direct-payment.module.css';
import { Waiting } from './notices.tsx';
import { OpenPayments } from './open-payments.tsx';
import { useStoredPayment } from './payment-run.ts';

/** Shows the classic payment, unless a direct payment of the patient must be cleared up before. */
export function EarlierPaymentCheck({
  children,
  ...host
}: Omit<EarlierProps, 'earlier' | 'onAnother'> & { children: ReactNode }) {
  const earlier = useEarlierPayment(host.state.patientId ?? 0);
  const isAsked = !['none', 'loading'].includes(earlier.kind);
  useEffect(() => {
    if (isAsked) dropPaymentKeys();
  }, [isAsked]);
  if (earlier.kind === 'none') return children;
  return <EarlierPayment earlier={earlier} {...host} onAnother={host.onAnotherVisit} />;
}

/**
 * An earlier payment of the patient that must be cleared up before another: one with an open outcome, or one that
 * succeeded while this workstation got no answer.
 */
export function useEarlierPayment(patientId: number) {
  const { requestKey, setRequestKey, acts, dismiss } = useSent('payment', patientId);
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
  return { kind: 'saved', invoiceId: stored.data.invoiceId, requestKey, acts, dismiss } as const;
}

/** A classic invoice of the patient that was written although this workstation got no answer. */
export function useEarlierInvoice(patientId: number) {
  const { requestKey, dismiss } = useSent('invoice', patientId);
  const { data, error, refetch } = useAnswer(
    'find-invoice-write',
    { requestKey: requestKey ?? '' },
    { enabled: !!requestKey, staleTime: 0, gcTime: 0 },
  );
  if (!requestKey || data === null) return { kind: 'none' } as const;
  if (!data)
    return error ? ({ kind: 'failed', error, retry: refetch } as const) : { kind: 'loading' as const };
  return { kind: 'classic', invoiceId: data.invoiceId, dismiss } as const;
}

/** What this workstation has sent for the patient and got no answer to. `acts` are empty for another request key. */
function useSent(way: 'invoice' | 'payment', patientId: number) {
  const stored = unconfirmed(way, use(WindowDoctor), patientId);
  const sent = stored.get();
  const [requestKey, setRequestKey] = useState(sent?.requestKey);
  const dismiss = () => {
    stored.clear();
    setRequestKey(undefined);
  };
  const acts = sent?.requestKey === requestKey ? sent?.acts : [];
  return { requestKey, setRequestKey, acts: acts ?? [], dismiss };
}

interface EarlierProps extends Pick<DirectPaymentHost, 'state' | 'go'> {
  earlier: ReturnType<typeof useEarlierPayment> | ReturnType<typeof useEarlierInvoice>;
  onClassic?: DirectPaymentHost['onClassic'];
  /** Called when the user says that the earlier invoice is of another visit. */
  onAnother?(invoiceId: number): void;
  /** Bills classically although a direct payment isn't settled. */
  onAnotherVisit?(): void;
}

export function EarlierPayment(props: EarlierProps) {
  const { earlier, state, go, onClassic, onAnother, onAnotherVisit } = props;
  const { t } = useTranslation();
  return (
    <div className={classes.notice} data-fills-page>
      {earlier.kind === 'loading' && <Loading />}
      {earlier.kind === 'failed' && <Failed error={earlier.error} retry={earlier.retry} />}
      {earlier.kind === 'running' && (
        <Waiting>{t('invoiceStep3.loadingESante', 'La CNS valide le paiement…')}</Waiting>
      )}
      {earlier.kind === 'open' && <OpenPayments only={({ patientId }) => patientId === state.patientId} />}
      {(earlier.kind === 'running' || earlier.kind === 'open') && onAnotherVisit && (
        <Group>
          <Button variant="subtle" onClick={onAnotherVisit}>
            {t('invoicePIDStep2.anotherVisit', 'Ces actes sont d’une autre visite : les facturer')}
          </Button>
        </Group>
      )}
      {earlier.kind === 'classic' && (
        <WrittenInvoice
          {...earlier}
          onAnother={onAnother}
          title={t('invoiceClassicStep2.isWritten', 'Une facture est déjà enregistrée.')}
          open={t('invoicePIDStep2.openWritten', 'L’imprimer ou la corriger')}
          onOpen={() => onClassic?.(withAllActs(state))}
        />
      )}
      {earlier.kind === 'saved' && (
        <WrittenInvoice
          {...earlier}
          onAnother={onAnother}
          title={t('invoicePIDStep2.paidAlready', 'La CNS a déjà payé une facture de ce patient')}
          open={t('invoicePIDStep2.showPaid', 'C’est celle-ci : l’imprimer')}
          onOpen={() => go(paidOf(state, earlier.acts), earlier.requestKey)}
        />
      )}
    </div>
  );
}

function WrittenInvoice(props: {
  invoiceId: number;
  title: string;
  /** What the button says that opens the invoice. */
  open: string;
  onOpen(): void;
  /** Starts another invoice. */
  dismiss(): void;
  onAnother?(invoiceId: number): void;
}) {
  const { t } = useTranslation();
  const { invoiceId } = props;
  const startAnother = () => {
    props.dismiss();
    props.onAnother?.(invoiceId);
  };
  return (
    <Alert color="yellow" role="alert" title={props.title}>
      <InvoiceLine invoiceId={invoiceId} />
      <Group gap="sm" mt="sm">
        <Button variant="default" onClick={props.onOpen}>
          {props.open}
        </Button>
        <Button variant="default" onClick={startAnother}>
          {t('invoiceClassicStep2.another', 'C’est une autre facture')}
        </Button>
      </Group>
    </Alert>
  );
}

/** Only the acts that this workstation had sent: those typed since then still wait to be billed. */
function paidOf(state: InvoiceStepState, sent: readonly string[]): InvoiceStepState {
  if (!sent.length) return state;
  const paid = (acts: readonly CnsCodeLine[] = []) => acts.filter(({ uuid }) => sent.includes(uuid));
  return { ...state, codesCNS: paid(state.codesCNS), codesNotCNS: paid(state.codesNotCNS) };
}
