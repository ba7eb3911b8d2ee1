import { useLocation, useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { useAnswer } from '../../data/operations.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { RECORD_PATH, useOpenPatients } from '../../patients/open/open-patients.ts';
import { usePermission } from '../../shell/context.ts';
import { mainPages, useMainPage } from '../../shell/pages/main-page.tsx';
import { invoicePages } from './payment/classic-invoice.ts';

/**
 * Returns the function that leaves the last page of an invoice for the user's main page. An invoice from the
 * agenda's queue returns there, unless the doctor has chosen another main page.
 */
export function useLeaveInvoice(): (patientId: number) => void {
  const navigate = useNavigate();
  const patients = useOpenPatients();
  const openPatient = useOpenPatient();
  const mayOpen = usePermission('patients.profile');
  const main = useMainPage();
  const chosen = useAnswer('get-main-page', {}).data ?? 'calendar';
  const calendarReturn = (useLocation().state as InvoiceStepState | null)?.calendarReturn;
  return (patientId) => {
    // The patient's tab no longer leads to this finished invoice.
    patients.show(patientId, { path: mayOpen ? RECORD_PATH : invoicePages.entry, state: { patientId } });
    if (calendarReturn && chosen === 'calendar')
      void navigate(mainPages.calendar, { state: { calendarReturn } });
    else void (main === 'dossier' && mayOpen ? openPatient(patientId) : navigate('/'));
  };
}
