import { useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { useAnswer } from '../../data/operations.ts';
import { RECORD_PATH, useOpenPatients } from '../../patients/open/open-patients.ts';
import { usePermission } from '../../shell/context.ts';
import { mainPages, useMainPage } from '../../shell/pages/main-page.tsx';
import { isPageLeft, isPatientComing } from '../../ui/pages/awaited-page.ts';
import { invoicePages } from './payment/classic-invoice.ts';

/**
 * Returns the function that leaves the last page of an invoice for the user's main page. An invoice from the
 * agenda's queue returns there, unless the doctor has chosen another main page. Who has gone on while it was printed stays
 * where he is.
 */
export function useLeaveInvoice(): (patientId: number) => void {
  const navigate = useNavigate();
  const patients = useOpenPatients();
  const mayOpen = usePermission('patients.profile');
  const main = useMainPage();
  const chosen = useAnswer('get-main-page', {}).data ?? 'calendar';
  const calendarReturn = (useLocation().state as InvoiceStepState | null)?.calendarReturn;
  const isHere = useIsHere();
  return (patientId) => {
    // The patient's tab no longer leads to this finished invoice.
    const page = { path: mayOpen ? RECORD_PATH : invoicePages.entry, state: { patientId } };
    patients.setPage(patientId, page);
    if (!isHere()) return;
    if (calendarReturn && chosen === 'calendar')
      void navigate(mainPages.calendar, { state: { calendarReturn } });
    else void (main === 'dossier' && mayOpen ? navigate(page.path, { state: page.state }) : navigate('/'));
  };
}

/** Tells, after a wait, whether the user is still on this page, and hasn't chosen another one or another patient. */
export function useIsHere(): () => boolean {
  const isMounted = useRef(false);
  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return () => isMounted.current && !isPageLeft() && !isPatientComing();
}
