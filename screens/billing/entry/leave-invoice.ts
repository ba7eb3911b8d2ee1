import { useNavigate } from 'react-router';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { RECORD_PATH, useOpenPatients } from '../../patients/open/open-patients.ts';
import { usePermission } from '../../shell/context.ts';
import { useMainPage } from '../../shell/main-page.tsx';
import { invoicePages } from './classic-invoice.ts';

/** Returns the function that leaves the last page of an invoice for the user's main page. */
export function useLeaveInvoice(): (patientId: number) => void {
  const navigate = useNavigate();
  const patients = useOpenPatients();
  const openPatient = useOpenPatient();
  const mayOpen = usePermission('patients.profile');
  const main = useMainPage();
  return (patientId) => {
    // The patient's tab no longer leads to this finished invoice.
    patients.show(patientId, { path: mayOpen ? RECORD_PATH : invoicePages.entry, state: { patientId } });
    void (main === 'dossier' && mayOpen ? openPatient(patientId) : navigate('/'));
  };
}
