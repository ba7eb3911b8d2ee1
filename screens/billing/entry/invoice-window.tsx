/*
 * Runs an invoice from the first acts to the print, either as routed pages or in a dialog that
 * keeps its step in local state. `useInvoiceFlow` joins given acts to the patient's draft, then
 * navigates with the state or, once `mayInvoice` agrees, hands the request to the modal hook. The
 * window begins at the step that belongs to the flow, and each step passes its resulting state on
 * through `goTo`. On closing it reports whether an invoice was made, which decides between the
 * request's two callbacks. Callers must render `paymentModal`, or a request for the dialog shows
 * nothing.
 */
import { type ReactNode, use, useState } from 'react';
import { useNavigate } from 'react-router';
import { type InvoiceStepState, visitOf, withAllActs } from '#shared/billing/invoices/invoice-steps.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { mayInvoice } from '../../ui/pages/leave-page.ts';
import { ChoosePatient, EntryPatient } from './entry-patient.tsx';
import { EntryStep } from './entry-step.tsx';
import { useInvoiceDrafts } from './invoice-draft.ts';
import classes from './invoice-window.module.css';
import { invoicePages } from './payment/classic-invoice.ts';
import { directPaymentSteps } from './payment/direct-payment-point.ts';
import { PaymentStep } from './payment/payment-step.tsx';
import { PrintStep } from './print-step.tsx';
import { type InvoiceStep, StepTitle } from './step-title.tsx';

/**
 * Pairs each flow's step in the dialog with the route of the same step, so that both ways of
 * opening begin at the same place.
 */
const starts = {
  invoice: { step: 'entry', page: invoicePages.entry },
  classic: { step: 'payment', page: invoicePages.payment },
  pid: { step: 'direct', page: invoicePages.simulation },
} as const;

/** A request for a new invoice. It starts at the acts, or at the classic or direct payment of given acts. */
export interface InvoiceFlowRequest {
  flow: keyof typeof starts;
  state: InvoiceStepState;
  /** The doctor who owns the patient, if not the window's doctor. */
  doctor?: string;
  /** Called when an invoice was made. */
  onCompleted?(): void;
  /** Called on closing, whether or not an invoice was made. */
  onClosed?(): void;
}

/**
 * Makes invoices in a dialog over the current page. Call `openPaymentModal(request)` and render `paymentModal`
 * anywhere in the page.
 */
export function useInvoicePaymentModal(): {
  openPaymentModal(request: InvoiceFlowRequest): void;
  paymentModal: ReactNode;
} {
  const [request, setRequest] = useState<InvoiceFlowRequest | null>(null);
  // The callbacks are read from the request of this render, so clearing the state first doesn't
  // lose them. `onCompleted` runs before `onClosed`, which follows in either case.
  const close = (isCompleted: boolean) => {
    setRequest(null);
    if (isCompleted) request?.onCompleted?.();
    request?.onClosed?.();
  };
  return {
    // An open window keeps its request, and a further one is dropped. Replacing it would swap the
    // callbacks under a half-finished invoice.
    openPaymentModal: (next) => setRequest(request ?? next),
    paymentModal: request && <InvoiceWindow request={request} onClose={close} />,
  };
}

/** Opens an invoice in a dialog or as pages, according to the practice's setting. */
export function useInvoiceFlow() {
  const navigate = useNavigate();
  const drafts = useInvoiceDrafts();
  // Undefined until the settings have arrived. Until then, invoices of the window's own doctor
  // open as pages.
  const isInModal = useAnswer('get-billing-settings', {}).data?.paymentInModal;
  const { openPaymentModal, paymentModal } = useInvoicePaymentModal();
  return {
    paymentModal,
    /** Resolves once the window or page opens. */
    openInvoice: async (request: InvoiceFlowRequest): Promise<void> => {
      const { flow, doctor } = request;
      let { state } = request;
      // Taken out so that `given` holds what may be stored in the draft; these three concern the
      // way here and the visit.
      const { calendarReturn, latestInvoiceId, visitDay, ...given } = state;
      const { patientId, codesCNS } = given;
      if (flow === 'invoice' && patientId && !doctor) {
        // Given acts join the draft, so that nothing typed earlier is lost.
        const draft = drafts.get(patientId);
        // A given line replaces the draft line with the same uuid. A draft of acts a and b that is
        // given a changed b and a new c ends as a, the changed b, c.
        const typed =
          draft?.codesCNS?.filter(({ uuid }) => !codesCNS?.some((line) => line.uuid === uuid)) ?? [];
        if (codesCNS) drafts.set(patientId, { ...draft, ...given, codesCNS: [...typed, ...codesCNS] });
        // The acts are in the draft now, so the state that is handed on names only the patient and
        // the visit.
        state = { patientId, latestInvoiceId, ...visitOf(state) };
      }
      // A request for another doctor takes the dialog whatever the setting, because the navigation
      // carries only the state and would lose the doctor. If `mayInvoice` refuses, nothing opens
      // and the promise still resolves.
      if (!isInModal && !doctor) await navigate(starts[flow].page, { state });
      else if (await mayInvoice(patientId)) openPaymentModal({ ...request, state });
    },
  };
}

function InvoiceWindow({
  request,
  onClose,
}: {
  request: InvoiceFlowRequest;
  onClose(isCompleted: boolean): void;
}) {
  const own = use(WindowDoctor);
  const doctor = request.doctor ?? own;
  const startsWithActs = request.flow === 'invoice';
  const [step, setStep] = useState<InvoiceStep>(starts[request.flow].step);
  // Copied from the request once, on mounting. From then on the steps replace it.
  const [state, setState] = useState(request.state);
  // Stays 0 until the classic payment is written. The print step, its only reader, is reached by
  // that same callback.
  const [invoiceId, setInvoiceId] = useState(0);
  const [isLocked, setLocked] = useState(false);
  const [paymentKey, setPaymentKey] = useState<string>();
  const [isPaidDirectly, setPaidDirectly] = useState(false);
  // Acts typed for another doctor aren't covered by a draft here, so closing the window must count
  // them as unsaved changes.
  const hasDraft = doctor === useInstallation().doctor;
  const [isTyped, setTyped] = useState(false);
  // The visit's fields of the original request are spread last, so a step can't drop or change
  // them. A call without a key also clears the old `paymentKey`, which makes the direct step start
  // with a new simulation.
  const goTo = (next: InvoiceStep) => (nextState: InvoiceStepState, key?: string) => {
    setState({ ...nextState, ...visitOf(request.state) });
    setPaymentKey(key);
    setStep(next);
  };
  // Going back needs an entry step to return to, which only the 'invoice' flow has. Once a direct
  // payment has its key, the user has confirmed it and the acts may no longer change.
  const canGoBack = startsWithActs && (step === 'payment' || (step === 'direct' && !paymentKey));
  return (
    <Dialog
      isChanged={isTyped && !hasDraft && step !== 'print' && !isPaidDirectly}
      onClose={isLocked ? undefined : () => onClose(step === 'print' || isPaidDirectly)}
      title={<StepTitle {...{ step, state, isLocked }} onBack={canGoBack && (() => setStep('entry'))} />}
      size="90%"
      classNames={classes}
    >
      <WindowDoctor value={doctor}>
        {step === 'entry' && !state.patientId && (
          <ChoosePatient onChoose={(patientId) => setState({ ...state, patientId })} />
        )}
        {step === 'entry' && state.patientId && (
          <>
            <EntryPatient patientId={state.patientId} />
            <EntryStep
              patientId={state.patientId}
              given={withAllActs(state)}
              day={state.visitDay}
              onTyped={() => setTyped(true)}
              onClassic={goTo('payment')}
              onDirect={goTo('direct')}
            />
          </>
        )}
        {step === 'payment' && (
          <PaymentStep
            state={state}
            setLocked={setLocked}
            onPaidDirectly={goTo('direct')}
            onWritten={(id) => {
              setInvoiceId(id);
              setStep('print');
            }}
          />
        )}
        {step === 'direct' && (
          <Slots
            point={directPaymentSteps}
            props={{
              ...{ state, paymentKey, setLocked },
              go: goTo('direct'),
              onClassic: goTo('payment'),
              // The invoice exists from here on, though the window stays open until `onDone`.
              // Closing it in between still reports a completed invoice and no longer counts as
              // losing changes.
              onInvoiceCreated: () => setPaidDirectly(true),
              onDone: () => onClose(true),
            }}
          />
        )}
        {step === 'print' && (
          <PrintStep
            invoiceId={invoiceId}
            complementInformation={state.complementInformation}
            setLocked={setLocked}
            onDone={() => onClose(true)}
          />
        )}
      </WindowDoctor>
    </Dialog>
  );
}
