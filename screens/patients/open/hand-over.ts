import { use, useEffect, useEffectEvent } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { WindowDoctor } from '../../data/operations.ts';
import { useOpenPatient } from '../current-patient.ts';

/** What the window is to open once it has switched to another doctor's account. */
type PendingHandOff = { doctorCode: string; createdAt: number } & HandedOver;

/** A patient's record, or a page with what it gets from the page before. */
type HandedOver = { patientId: number } | { route: string; state?: object };

const KEY = 'chat_pending_patient_profile';
const LIFETIME_MS = 300_000;

/** Returns a function that switches the window to another doctor, and opens a patient or a page there. */
export function useHandOver(): (doctorCode: string, target: HandedOver) => void {
  const navigate = useNavigate();
  return (doctorCode, target) => {
    const pending: PendingHandOff = { doctorCode, ...target, createdAt: Date.now() };
    sessionStorage.setItem(KEY, JSON.stringify(pending));
    void navigate(`/leave?doctor=${encodeURIComponent(doctorCode)}`);
  };
}

/** Opens what was handed over to the account that has just opened. */
export function useOpenHandedOverPatient(): void {
  const doctor = use(WindowDoctor);
  const navigate = useNavigate();
  const openPatient = useOpenPatient();
  const open = useEffectEvent((pending: PendingHandOff) =>
    'route' in pending ? navigate(pending.route, { state: pending.state }) : openPatient(pending.patientId),
  );
  // "/" is about to redirect to the main page, which would cancel our navigation.
  const isRedirecting = useLocation().pathname === '/';
  useEffect(() => {
    if (isRedirecting) return;
    const pending: PendingHandOff | null = JSON.parse(sessionStorage.getItem(KEY) ?? 'null');
    sessionStorage.removeItem(KEY);
    if (!pending || pending.doctorCode !== doctor) return;
    const age = Date.now() - pending.createdAt;
    if (age >= 0 && age <= LIFETIME_MS) void open(pending);
  }, [doctor, isRedirecting]);
}
