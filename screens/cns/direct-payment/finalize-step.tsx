/*
 * Shows the last step of a direct payment, driven by the kind that `usePidWriteFlow` reports for
 * one payment key. Until an invoice is saved, that kind picks the notice: waiting, lost
 * connection, payment to be settled, or not paid with what the user can do next. Once it is saved,
 * the paid invoice replaces the whole step. It then drops what was kept for the patient's acts,
 * shows the sheet to print, and can mark the invoice as paid by the CNS before the host is told
 * that the step is done.
 */
import { Alert, Button, Checkbox, Group, Stack } from '@mantine/core';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { withAllActs } from '#shared/billing/invoices/invoice-steps.ts';
import type { Cents } from '#shared/money.ts';
import { useInvoiceDrafts } from '../../billing/entry/invoice-draft.ts';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { InvoiceLine } from '../../billing/entry/payment/invoice-line.tsx';
import { unconfirmed } from '../../billing/entry/payment/unconfirmed.ts';
import steps from '../../billing/entry/steps.module.css';
import { shownAmount } from '../../billing/history/amounts.ts';
import { fetchAnswer, useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Failed } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview } from '../../ui/print/sheet-preview.tsx';
import classes from './direct-payment.module.css';
import { AnomalyText, FailureDetail, NotPaid, Waiting } from './notices.tsx';
import { OpenPayments } from './open-payments.tsx';
import { usePidWriteFlow } from './payment-run.ts';
import { InvoiceStepFooter, SendErrorReport } from './step-footer.tsx';

/** Follows the validation, says whether money moved, and prints the invoice. */
export function PidFinalizeStep(host: DirectPaymentHost & { paymentKey: string }) {
  const { state, paymentKey, go, setLocked } = host;
  const { t } = useTranslation();
  const payment = usePidWriteFlow(paymentKey);
  const { kind } = payment;
  // Only a running validation locks the host. The cleanup unlocks it when the kind changes or the
  // step unmounts, so no outcome can leave the lock behind.
  useEffect(() => {
    if (kind !== 'validating') return;
    setLocked?.(true);
    return () => setLocked?.(false);
  }, [kind, setLocked]);
  // This return must stay below the hooks above, because React needs them in the same order on
  // each render. `payment` is spread last, so its fields win over fields of the same name in
  // `host`.
  if (kind === 'saved') return <PaidInvoice {...host} {...payment} />;

  // Goes back with the acts but without a payment key. `EarlierPayment` does the opposite: it
  // passes the key as second argument to reach the paid invoice.
  const back = (
    <Button variant="default" autoFocus onClick={() => go(state)}>
      {t('invoiceStep3.back', 'Revenir à la simulation')}
    </Button>
  );
  // This refusal names the invoice that got in the way, so the user chooses between the two
  // invoices instead of getting the plain back button.
  const isBilled = kind === 'refused' && payment.error.code === 'visit_billed';
  // With these kinds money may have moved. The step therefore offers no way back to the
  // simulation, only the settling of this one payment, and the error report takes the footer's
  // place.
  const isOpen = kind === 'unknown' || kind === 'write-error';
  return (
    <div className={classes.step} data-fills-page>
      <div className={classes.notice}>
        {kind === 'validating' && (
          <Waiting>{t('invoiceStep3.loadingESante', 'La CNS valide le paiement…')}</Waiting>
        )}
        {kind === 'lost' && (
          <Alert color="yellow" role="alert" title={t('openPayment.unknown', 'La CNS a peut-être payé')}>
            {t(
              'invoiceStep3.lost',
              'La connexion a été perdue. Ne refaites pas ce paiement : son résultat s’affichera ici dès qu’elle sera rétablie.',
            )}
          </Alert>
        )}
        {isOpen && <OpenPayments only={({ requestKey }) => requestKey === paymentKey} />}
        {kind === 'unknown' && <FailureDetail failure={payment.failure} />}
        {kind === 'validation-error' && <NotPaid reason={payment.failure}>{back}</NotPaid>}
        {kind === 'refused' && (
          <NotPaid reason={payment.error}>
            {isBilled ? (
              <BilledMeanwhile {...host} invoiceId={Number(payment.error.detail.invoiceId)} />
            ) : (
              back
            )}
          </NotPaid>
        )}
        {kind === 'anomalies' && (
          <NotPaid reason={null}>
            <Stack gap="sm" align="start">
              {payment.anomalies.map((anomaly, index) => (
                <AnomalyText key={index} anomaly={anomaly} withId />
              ))}
              {back}
            </Stack>
          </NotPaid>
        )}
      </div>
      {isOpen ? (
        <SendErrorReport />
      ) : (
        kind !== 'validating' && kind !== 'lost' && <InvoiceStepFooter {...host} />
      )}
    </div>
  );
}

/** The patient has got an invoice since these acts were begun. The user says whether it bills the same visit. */
function BilledMeanwhile({ invoiceId, state, go, onDone }: DirectPaymentHost & { invoiceId: number }) {
  const { t } = useTranslation();
  const drafts = useInvoiceDrafts();
  // The state may lack a patient or acts. The defaults turn that into patient 0 and an empty list,
  // so the code below needs no checks.
  const { patientId = 0, codesCNS = [] } = withAllActs(state);
  // Nothing is paid here. The CNS acts leave the patient's draft, since the existing invoice
  // already bills them; otherwise they would still wait there to be billed. The acts in
  // `codesNotCNS` aren't in this list.
  const leave = () => {
    const acts = codesCNS.map(({ uuid }) => uuid);
    drafts.removeActs(patientId, acts);
    onDone();
  };
  // The second button carries on with the same acts, but records this invoice in the state as the
  // latest one that the user knows of.
  return (
    <Stack gap="sm" align="start">
      <InvoiceLine invoiceId={invoiceId} />
      <Group gap="sm">
        <Button variant="default" onClick={leave}>
          {t('invoiceStep3.sameVisit', 'C’est la même visite : ne rien payer')}
        </Button>
        <Button variant="default" onClick={() => go({ ...state, latestInvoiceId: invoiceId })}>
          {t('invoiceClassicStep2.another', 'C’est une autre facture')}
        </Button>
      </Group>
    </Stack>
  );
}

/**
 * Rendered only for a saved payment. `paidByCns` is compared with undefined rather than tested for
 * truth, so an announced amount of 0 also shows the warning to check the transfer.
 */
function PaidInvoice({
  invoiceId: id,
  paidByCns,
  state,
  onInvoiceCreated,
  onDone,
  setLocked,
}: DirectPaymentHost & { invoiceId: number; paidByCns?: Cents }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const drafts = useInvoiceDrafts();
  const { patientId = 0, codesCNS = [], convertInvoiceId } = withAllActs(state);
  // Tied to the invoice id, so that a new render doesn't repeat the clean-up. Without clearing the
  // unconfirmed payment, `useEarlierPayment` would find its key again and ask about this invoice
  // at the patient's next payment. Removing the acts by uuid keeps them from being billed twice.
  useEffect(() => {
    unconfirmed('payment', doctor, patientId).clear();
    drafts.removeActs(
      patientId,
      codesCNS.map(({ uuid }) => uuid),
    );
    onInvoiceCreated?.();
  }, [id]);
  const printed = useAnswer('get-printed-invoice', { id });
  // When this setting is on, the checkbox is hidden and `marks` keeps its initial true, so
  // printing then marks the invoice without asking.
  const alwaysMarks = useAnswer('get-billing-settings', {}).data?.hidePrintButton;
  const [marks, setMarks] = useState(true);
  // The step ends only if a row was really changed. With `changes` at 0 the user stays here and
  // sees the red alert below, as after an error, whose text comes from `mark.error`.
  const mark = useAction('mark-invoice-as-paid-by-cns', {
    onSuccess: ({ changes }) => changes && onDone(),
    onError: () => {},
  });

  // A failed preview leaves the controls usable, because printing fetches the sheet anew instead
  // of reusing the preview. After printing, `onDone` is called directly if the box is unticked,
  // otherwise by the success of `mark`. Example: a payment meant to convert invoice 12 that was
  // saved as 15 shows the warning to check both; saved as 12, it shows none.
  return (
    <div className={steps.print} data-fills-page>
      {printed.error ? (
        <div>
          <Failed error={printed.error} retry={printed.refetch} retrying={printed.isFetching} />
        </div>
      ) : (
        <SheetPreview html={printed.data?.html} />
      )}
      <Stack gap="md" className={steps.controls}>
        <Alert color="green" role="status">
          {t('invoiceStep3.validated', 'La CNS a validé le paiement. La facture est enregistrée.')}
        </Alert>
        {paidByCns !== undefined && (
          <Alert color="yellow" role="alert">
            {t(
              'invoiceStep3.otherAmount',
              'La CNS annonce un paiement de {{amount}} €, et non la part de la simulation. Vérifiez son virement avant de marquer la facture comme payée.',
              { amount: shownAmount(paidByCns) },
            )}
          </Alert>
        )}
        {convertInvoiceId && convertInvoiceId !== id && (
          <Alert color="yellow" role="alert">
            {t(
              'invoiceStep3.notConverted',
              'La facture classique a changé entre-temps : ce paiement a reçu sa propre facture. Vérifiez les deux dans l’historique.',
            )}
          </Alert>
        )}
        <PrintPanel
          paper={() => fetchAnswer('get-printed-invoice', { id }, doctor)}
          onPrinted={() => (marks ? mark.mutate({ id }) : onDone())}
          setLocked={setLocked}
        >
          {!alwaysMarks && (
            <Checkbox
              label={t('invoiceStep3.printAndMarkAsPaidCns', 'Marquer comme payée par la CNS')}
              checked={marks}
              onChange={(event) => setMarks(event.currentTarget.checked)}
            />
          )}
        </PrintPanel>
        {(mark.error || mark.data?.changes === 0) && (
          <Alert
            color="red"
            role="alert"
            title={t('invoiceStep3.notMarked', 'La facture n’a pas été marquée comme payée')}
          >
            {mark.error && errorText(mark.error)}
          </Alert>
        )}
        <Button variant="subtle" loading={mark.isPending} onClick={() => mark.mutate({ id })}>
          {t('invoiceStep3.markAsPaidCns', 'Marquer payée sans imprimer')}
        </Button>
      </Stack>
    </div>
  );
}
