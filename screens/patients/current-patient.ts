import type { UseQueryResult } from '@tanstack/react-query';
import { use, useSyncExternalStore } from 'react';
import { useNavigate } from 'react-router';
import { fullName } from '#shared/documents/people.ts';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { type AnswerOf, fetchAnswer, makeRequest, useAnswer, WindowDoctor } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';

/** A patient's card as it is stored. */
export type Patient = NonNullable<AnswerOf<'get-patient'>>;

/** The card of a patient, always as it stands now. */
export function usePatient(patientId: number | null, doctor?: string): UseQueryResult<Patient | null> {
  return useAnswer('get-patient', { id: patientId ?? 0 }, { enabled: patientId !== null, doctor });
}

/** Whose record this window has open. It stays open while the user looks at other pages. */
export function useCurrentPatient(): { patientId: number | null; patient: Patient | null } {
  const doctor = use(WindowDoctor);
  const open = useSyncExternalStore(follow, () => current);
  const patientId = open && open.doctor === doctor ? open.patientId : null;
  return { patientId, patient: usePatient(patientId).data ?? null };
}

const recordPath = '/patients/patient';

/** Where the rail leads: back to the open record, or to the search, also when somebody removed the card since. */
export function usePatientTarget(): string {
  const { patientId } = useCurrentPatient();
  const isRemoved = usePatient(patientId).data === null;
  const mayOpen = usePermission('patients.profile');
  return patientId === null || isRemoved || !mayOpen ? '/patients/patient-search' : recordPath;
}

/**
 * Leads to a patient's record. The last choice wins, unsaved work may hold it back like any other way off a page,
 * and a missing right or a card that can't be read leaves the user where he is.
 */
export function useOpenPatient(): (patientId: number) => Promise<void> {
  const navigate = useNavigate();
  const doctor = use(WindowDoctor);
  const mayOpen = usePermission('patients.profile');
  return async (patientId) => {
    if (!mayOpen) return notifyError(new Refusal('permission_denied'));
    const choice = ++lastChoice;
    try {
      await fetchAnswer('get-patient', { id: patientId }, doctor);
      if (choice === lastChoice) await navigate(recordPath, { state: { patientId } });
    } catch (error) {
      notifyError(error);
    }
  };
}

/** The record page says whom it shows, so that other pages, lists and helpers beside the window know. */
export function showsPatient(doctor: string, patient: Patient): void {
  if (current?.doctor === doctor && current.patientId === patient.id) return;
  setCurrent({ doctor, patientId: patient.id });
  void makeRequest('set-current-patient', { patientId: patient.id }, doctor);
  void makeRequest('add-recent-patient', { patientId: patient.id, patientName: fullName(patient) }, doctor);
}

export function resetPatient(): void {
  setCurrent(null);
  void makeRequest('set-current-patient', { patientId: null });
}

interface Shown {
  doctor: string;
  patientId: number;
}
let current: Shown | null = null;
let lastChoice = 0;
const listeners = new Set<() => void>();

function setCurrent(shown: Shown | null): void {
  current = shown;
  for (const listener of listeners) listener();
}

function follow(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
