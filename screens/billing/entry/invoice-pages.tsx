import { use } from 'react';
import { Navigate, useLocation, useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePermission } from '../../shell/context.ts';
import { useMainPage } from '../../shell/main-page.tsx';
import { PageFrame } from '../../ui/page-frame.tsx';
import { invoicePages } from './classic-invoice.ts';
import { EntryStep } from './entry-step.tsx';
import { getInvoiceDraft } from './invoice-draft.ts';
import { useInvoiceFlow } from './invoice-window.tsx';
import { PaymentStep } from './payment-step.tsx';
import { PrintStep } from './print-step.tsx';
import { useStepTitle } from './step-title.ts';

type StepState = InvoiceStepState & { invoiceId?: number };

/** The steps of an invoice as pages; each hands its state to the next with the navigation. */
export function InvoiceEntryPage() {
  const navigate = useNavigate();
  const doctor = use(WindowDoctor);
  const { key, state } = useLocation();
  const given: InvoiceStepState | null = state;
  const draft = getInvoiceDraft(doctor, given?.patientId);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  return (
    <PageFrame>
      <EntryStep
        key={key}
        start={draft ?? given ?? {}}
        onClassic={(next) =>
          openInvoice({
            flow: 'classic',
            state: next,
            onCompleted: () => navigate(invoicePages.entry, { replace: true }),
          })
        }
      />
      {paymentModal}
    </PageFrame>
  );
}

export function ClassicPaymentPage() {
  const navigate = useNavigate();
  const state: StepState | null = useLocation().state;
  const title = useStepTitle('payment', state ?? {});
  if (!state?.patientId) return <Navigate to={invoicePages.entry} replace />;
  return (
    <PageFrame title={title}>
      <PaymentStep
        state={state}
        onWritten={async (invoiceId, requestKey) => {
          // The way back leads to the invoice that was written, not to a second one.
          await navigate(invoicePages.payment, { replace: true, state: { ...state, requestKey } });
          await navigate(invoicePages.print, { state: { ...state, invoiceId } });
        }}
      />
    </PageFrame>
  );
}

export function ClassicPrintPage() {
  const navigate = useNavigate();
  const openPatient = useOpenPatient();
  const mayOpen = usePermission('patients.profile');
  const main = useMainPage();
  const state: StepState | null = useLocation().state;
  const title = useStepTitle('print', state ?? {});
  if (!state?.invoiceId) return <Navigate to={invoicePages.entry} replace />;
  const leave = () =>
    main === 'dossier' && mayOpen && state.patientId ? openPatient(state.patientId) : navigate('/');
  return (
    <PageFrame title={title}>
      <PrintStep invoiceId={state.invoiceId} onDone={leave} />
    </PageFrame>
  );
}
