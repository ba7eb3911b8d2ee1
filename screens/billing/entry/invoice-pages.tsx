/*
 * Puts the invoice steps on pages of the workspace, joined by the navigation state. The entry page
 * settles on a patient, collects the acts and gives them to `openInvoice` for the classic or the
 * direct payment. The payment page gets the id of the written invoice from its step and passes it
 * to the print page. Payment and print can't work without that state, so they send the user to the
 * entry when it is lacking.
 */
import { Button } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, Navigate, useLocation, useNavigate } from 'react-router';
import { type InvoiceStepState, visitOf } from '#shared/billing/invoices/invoice-steps.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { useOpenPatients } from '../../patients/open/open-patients.ts';
import { PatientHeader } from '../../patients/open/patient-header.tsx';
import { RemovedPatient } from '../../patients/patient-page.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { ChangeActsButton } from './change-acts-button.tsx';
import { ChoosePatient } from './entry-patient.tsx';
import { EntryStep } from './entry-step.tsx';
import { useInvoiceDrafts } from './invoice-draft.ts';
import { useInvoiceFlow } from './invoice-window.tsx';
import { useIsHere, useLeaveInvoice } from './leave-invoice.ts';
import { useNewInvoiceDialog } from './new-invoice-point.ts';
import { invoicePages } from './payment/classic-invoice.ts';
import { PaymentStep } from './payment/payment-step.tsx';
import { useEndLateNotice, useLateInvoiceNotice } from './payment/unprinted.tsx';
import { PrintStep } from './print-step.tsx';

/**
 * `invoiceId` is absent until the invoice is written.
 */
type StepState = InvoiceStepState & { invoiceId?: number };

/** The invoice steps as pages. Each passes its state to the next in the navigation. */
export function InvoiceEntryPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // `key` changes with each navigation. It limits how long a choice counts, and gives the patient
  // picker a fresh start.
  const { key, pathname, state } = useLocation();
  // Navigation takes a moment, and the user is already typing the first act.
  const [chosen, setChosen] = useState<{ key: string; patientId: number } | null>(null);
  // A choice counts only for the history entry in which it was made. If patient 7 is chosen under
  // key A, he shows at once; when the navigation brings key B, the same 7 comes from its state.
  // The link to another patient brings a new key without state, so the picker appears.
  const patientId: number | undefined = chosen?.key === key ? chosen.patientId : state?.patientId;
  const card = usePatient(patientId ?? null);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  const openDialog = useNewInvoiceDialog();
  const choose = (id: number) => {
    // Where a dialog for new invoices is available, it takes the patient over and this page keeps
    // its picker.
    if (openDialog) return openDialog(id);
    setChosen({ key, patientId: id });
    void navigate(invoicePages.entry, { replace: true, state: { patientId: id } });
  };
  // A ref and not state, because a second key press can come before the next render.
  const isOpening = useRef(false);
  const open = (flow: 'classic' | 'pid') => async (next: InvoiceStepState) => {
    // An Enter too many after Ctrl+Enter must not open the classic payment in place of the direct one.
    if (isOpening.current || window.location.pathname !== pathname) return;
    isOpening.current = true;
    // The visit comes from this page's own state. It is spread last, so that its fields win over
    // those of the step.
    await openInvoice({
      flow,
      state: { ...next, ...visitOf(state) },
      // Leads to an entry without state, so the page asks for the next patient.
      onCompleted: () => navigate(invoicePages.entry, { replace: true }),
    });
    isOpening.current = false;
  };
  // The hooks all stand above this return, so their order stays the same when the picker gives way
  // to the acts.
  if (!patientId) {
    return (
      <WorkspacePage>
        <ChoosePatient key={key} onChoose={choose} />
      </WorkspacePage>
    );
  }
  // What was typed stays with his tab, and goes along to the card that took over.
  if (card.data === null) return <RemovedPatient patientId={patientId} />;
  // `EntryStep` is keyed by the patient and not by the navigation. Otherwise the `navigate` in
  // `choose` would mount it anew and interrupt the typing that has already begun.
  return (
    <WorkspacePage
      banner={<PatientHeader patientId={patientId} />}
      actions={
        <Button variant="subtle" component={Link} to={invoicePages.entry} title="F2">
          {t('invoiceStep1.otherPatient', 'Facturer un autre patient')}
        </Button>
      }
    >
      <EntryStep
        key={patientId}
        patientId={patientId}
        given={{ latestInvoiceId: state?.latestInvoiceId }}
        day={state?.visitDay}
        onClassic={open('classic')}
        onDirect={open('pid')}
      />
      {paymentModal}
    </WorkspacePage>
  );
}

export function ClassicPaymentPage() {
  const navigate = useNavigate();
  const patients = useOpenPatients();
  // Called only when the writing has ended or failed, since the user may have left the page in the
  // meantime.
  const isHere = useIsHere();
  const drafts = useInvoiceDrafts();
  const state: StepState | null = useLocation().state;
  const notifyLate = useLateInvoiceNotice(state?.patientId);
  useEndLateNotice(state);
  // Replaces this entry in the history, or else going back would land here and be redirected
  // again.
  if (!state?.patientId) return <Navigate to={invoicePages.entry} replace />;
  const { patientId } = state;
  return (
    <WorkspacePage
      banner={<PatientHeader patientId={patientId} />}
      actions={drafts.holds(patientId, state.codesCNS) && <ChangeActsButton state={state} />}
    >
      <PaymentStep
        key={patientId}
        state={state}
        onPaidDirectly={(next, paymentKey) =>
          navigate(invoicePages.directPayment, { replace: true, state: { ...next, paymentKey } })
        }
        onWritten={async (invoiceId, requestKey) => {
          const written = { ...state, invoiceId };
          // Who has gone on meanwhile finds the paper in the patient's tab, if he has one.
          if (!isHere()) {
            patients.setPage(patientId, { path: invoicePages.print, state: written });
            // Returns before the navigation below, which would pull the user away from the page he
            // has moved on to.
            return notifyLate(written);
          }
          // Going back must lead to the written invoice, not create a second one.
          await navigate(invoicePages.payment, { replace: true, state: { ...state, requestKey } });
          // Pushed on top of the payment entry, which was just replaced by one that carries the
          // `requestKey`. The order matters: going back from the print then finds that entry.
          await navigate(invoicePages.print, { state: written });
        }}
        onFailed={() => !isHere() && notifyLate(state)}
      />
    </WorkspacePage>
  );
}

export function ClassicPrintPage() {
  const leave = useLeaveInvoice();
  const state: StepState | null = useLocation().state;
  // The fallback lets a page that was opened without state reach the redirect below instead of
  // throwing here.
  const { patientId, invoiceId, complementInformation } = state ?? {};
  useEndLateNotice(state);
  // Both are needed: the patient for the header and for leaving, the invoice for the print.
  if (!patientId || !invoiceId) return <Navigate to={invoicePages.entry} replace />;
  // Keyed by the invoice, so that a second one for the same patient starts the print step afresh.
  return (
    <WorkspacePage banner={<PatientHeader patientId={patientId} />}>
      <PrintStep key={invoiceId} {...{ invoiceId, complementInformation }} onDone={() => leave(patientId)} />
    </WorkspacePage>
  );
}
