import type { UseQueryResult } from '@tanstack/react-query';
import { use } from 'react';
import { useNavigate } from 'react-router';
import { notifyError } from '../data/notifications.ts';
import { type AnswerOf, fetchAnswer, useAnswer, WindowDoctor } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';
import { useExtensions } from '../shell/extensions.tsx';
import { awaitPatient, drawnPatient, patientOnScreen, typeAhead } from '../ui/pages/awaited-page.ts';
import { cancelLeaving, loseChoice } from '../ui/pages/leave-page.ts';
import { recordReads } from './extension-points.ts';
import { type PatientTab, RECORD_PATH, useOpenPatientsSlice } from './open/open-patients.ts';

/** A patient's card as it is stored. */
export type Patient = NonNullable<AnswerOf<'get-patient'>>;

/** Returns a patient's card, refetched when it changes. */
export function usePatient(patientId: number | null, doctor?: string): UseQueryResult<Patient | null> {
  return useAnswer('get-patient', { id: patientId ?? 0 }, { enabled: patientId !== null, doctor });
}

/** The patient of the active tab. He stays current while the user looks at other pages. */
export function useCurrentPatient(): { patientId: number | null; patient: Patient | null } {
  const patientId = useOpenPatientsSlice((patients) => patients.state.activeId);
  return { patientId, patient: usePatient(patientId).data ?? null };
}

/** Where the rail leads: back to the open record, or to the search, also when somebody removed the card since. */
export function usePatientTarget(): string {
  const { patientId } = useCurrentPatient();
  const isRemoved = usePatient(patientId).data === null;
  return patientId === null || isRemoved ? '/patients/patient-search' : RECORD_PATH;
}

/**
 * Returns a function that opens a patient's record, or the given page of his. Who is on screen stays there. The last choice
 * wins, unsaved work can hold it back like any other way off a page, and a card that can't be read leaves the user where
 * he is. `typed` is what was typed for him already.
 */
export function useOpenPatient(): (
  patientId: number,
  options?: { inNewTab?: boolean; tab?: PatientTab; typed?: string },
) => Promise<void> {
  const navigate = useNavigate();
  const doctor = use(WindowDoctor);
  const reads = useExtensions(recordReads);
  const mayReadRecord = usePermission('patients.profile');
  return async (patientId, { inNewTab, tab, typed = '' } = {}) => {
    if (patientOnScreen() === patientId && (tab || location.pathname === RECORD_PATH)) {
      cancelLeaving(patientId);
      return typeAhead(typed);
    }
    /** The way back to a page that is being left leads there at once. */
    const isBack = !patientOnScreen() && drawnPatient() === patientId;
    const isLastChoice = awaitPatient(patientId);
    typeAhead(typed);
    try {
      if (mayReadRecord) for (const read of reads) read(patientId, doctor);
      // The tab strip has read his card already.
      if (!tab && !isBack) await fetchAnswer('get-patient', { id: patientId }, doctor);
      if (!isLastChoice()) return;
      await (tab
        ? navigate(tab.page.path, { state: tab.page.state })
        : navigate(RECORD_PATH, { state: { patientId, inNewTab } }));
    } catch (error) {
      if (isLastChoice()) loseChoice(patientId);
      notifyError(error);
    }
  };
}
