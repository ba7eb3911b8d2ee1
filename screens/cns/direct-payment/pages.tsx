/*
 * The invoice being paid lives in the router's location state: the page reads it from there, hands
 * it to the steps, and writes the state for the next step back by navigating. A payment key in
 * that state tells a payment that has been started from a simulation whose acts can still be
 * changed.
 */
import { Navigate, useLocation, useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { ChangeActsButton } from '../../billing/entry/change-acts-button.tsx';
import { useInvoiceDrafts } from '../../billing/entry/invoice-draft.ts';
import { useLeaveInvoice } from '../../billing/entry/leave-invoice.ts';
import { invoicePages } from '../../billing/entry/payment/classic-invoice.ts';
import { PatientHeader } from '../../patients/open/patient-header.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { DirectPaymentSteps } from './steps.tsx';

/** Both steps as pages. Each replaces the other in the history, so going back never leads to paying again. */
export function DirectPaymentPage() {
  const navigate = useNavigate();
  const leave = useLeaveInvoice();
  const drafts = useInvoiceDrafts();
  const location = useLocation();
  // The key is split off so that state holds the invoice alone; go puts it back under the same
  // name. A visit without location state gives the empty object, which leaves patientId undefined.
  const { paymentKey, ...state }: InvoiceStepState & { paymentKey?: string } = location.state ?? {};
  const { patientId } = state;
  // Nothing can be simulated without a patient, so the entry page takes this page's place in the
  // history.
  if (!patientId) return <Navigate to={invoicePages.entry} replace />;
  return (
    <WorkspacePage
      banner={<PatientHeader patientId={patientId} />}
      actions={!paymentKey && drafts.holds(patientId, state.codesCNS) && <ChangeActsButton state={state} />}
    >
      <DirectPaymentSteps
        key={location.key}
        state={state}
        paymentKey={paymentKey}
        go={(next, key) =>
          navigate(key ? invoicePages.directPayment : invoicePages.simulation, {
            replace: true,
            state: { ...next, paymentKey: key },
          })
        }
        onClassic={(next) => navigate(invoicePages.payment, { replace: true, state: next })}
        onDone={() => leave(patientId)}
      />
    </WorkspacePage>
  );
}
