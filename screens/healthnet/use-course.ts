import { useAnswer } from '../data/operations.ts';

/** A prescription among the patient's data. `course` is undefined while they load, and null once it is gone. */
export function useCourse(patientId: number, ordonnanceId: number) {
  const answer = useAnswer('get-healthnet-patient', { patientId });
  const { data } = answer;
  const found = data?.ordonnances.find(({ id }) => id === ordonnanceId) ?? null;
  return { answer, data, patient: data?.patient, course: data && found };
}
