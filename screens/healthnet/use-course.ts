import { useEffect } from 'react';
import type { HealthNetPatientData } from '#shared/healthnet/records.ts';
import { useAnswer } from '../data/operations.ts';

/** A prescription among the patient's data. `course` is undefined while they load, and null once it is gone. */
export function useCourse(patientId: number, ordonnanceId: number) {
  const answer = useAnswer('get-healthnet-patient', { patientId });
  const { data } = answer;
  const found = data?.ordonnances.find(({ id }) => id === ordonnanceId) ?? null;
  return { answer, data, patient: data?.patient, course: data && found };
}

/**
 * The patient's data, for a dialog about one record among them. It calls `onGone` once the record is deleted. One that was
 * just created isn't in the last answer yet, so the data are read again first.
 */
export function usePatientWith(
  patientId: number,
  hasRecord: (data: HealthNetPatientData) => boolean,
  onGone: () => void,
) {
  const answer = useAnswer('get-healthnet-patient', { patientId });
  const isMissing = !!answer.data && !hasRecord(answer.data);
  useEffect(() => {
    if (!isMissing) return;
    let isOpen = true;
    void answer.refetch().then(({ data }) => isOpen && data && !hasRecord(data) && onGone());
    return () => {
      isOpen = false;
    };
  }, [isMissing]);
  return answer;
}
