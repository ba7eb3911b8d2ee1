import { Breadcrumbs, UnstyledButton } from '@mantine/core';
import { type ReactNode, use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { invoicePages } from './classic-invoice.ts';
import { ChoosePatient, EntryPatient } from './entry-patient.tsx';
import { EntryStep } from './entry-step.tsx';
import { useInvoiceDrafts } from './invoice-draft.ts';
import classes from './invoice-window.module.css';
import { PaymentStep } from './payment-step.tsx';
import { PrintStep } from './print-step.tsx';
import { type ClassicStep, useStepTitle } from './step-title.ts';

/** A request for a new invoice. It starts at the acts, or at the payment of given acts. */
export interface InvoiceFlowRequest {
  flow: 'invoice' | 'classic';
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
  const close = (isCompleted: boolean) => {
    setRequest(null);
    if (isCompleted) request?.onCompleted?.();
    request?.onClosed?.();
  };
  return {
    openPaymentModal: (next) => setRequest(request ?? next),
    paymentModal: request && <InvoiceWindow request={request} onClose={close} />,
  };
}

/** Opens an invoice in a dialog or as pages, according to the practice's setting. */
export function useInvoiceFlow() {
  const navigate = useNavigate();
  const drafts = useInvoiceDrafts();
  const isInModal = useAnswer('get-billing-settings', {}).data?.paymentInModal;
  const { openPaymentModal, paymentModal } = useInvoicePaymentModal();
  return {
    paymentModal,
    openInvoice: (request: InvoiceFlowRequest) => {
      const { flow, doctor } = request;
      let { state } = request;
      const { patientId, codesCNS } = state;
      if (flow === 'invoice' && patientId && !doctor) {
        // Given acts join the draft, so that nothing typed earlier is lost.
        const draft = drafts.get(patientId);
        if (codesCNS)
          drafts.set(patientId, { ...draft, ...state, codesCNS: [...(draft?.codesCNS ?? []), ...codesCNS] });
        state = { patientId };
      }
      if (isInModal || doctor) openPaymentModal({ ...request, state });
      else void navigate(flow === 'invoice' ? invoicePages.entry : invoicePages.payment, { state });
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
  const { t } = useTranslation();
  const own = use(WindowDoctor);
  const doctor = request.doctor ?? own;
  const startsWithActs = request.flow === 'invoice';
  const [step, setStep] = useState<ClassicStep>(startsWithActs ? 'entry' : 'payment');
  const [state, setState] = useState(request.state);
  const [invoiceId, setInvoiceId] = useState(0);
  const [isLocked, setLocked] = useState(false);
  const title = useStepTitle(step, state);
  const canGoBack = startsWithActs && step === 'payment';
  return (
    <Dialog
      onClose={isLocked ? undefined : () => onClose(step === 'print')}
      title={
        <Breadcrumbs separator="›" separatorMargin={6}>
          {canGoBack && (
            <UnstyledButton disabled={isLocked} onClick={() => setStep('entry')} className={classes.back}>
              {t('headers.invoiceStep1', 'Nouvelle facture')}
            </UnstyledButton>
          )}
          <span>{title}</span>
        </Breadcrumbs>
      }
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
              given={state}
              onClassic={(next) => {
                setState(next);
                setStep('payment');
              }}
            />
          </>
        )}
        {step === 'payment' && (
          <PaymentStep
            state={state}
            setLocked={setLocked}
            onWritten={(id) => {
              setInvoiceId(id);
              setStep('print');
            }}
          />
        )}
        {step === 'print' && (
          <PrintStep invoiceId={invoiceId} setLocked={setLocked} onDone={() => onClose(true)} />
        )}
      </WindowDoctor>
    </Dialog>
  );
}
