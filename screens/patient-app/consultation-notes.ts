import { useAnswer } from '../data/operations.ts';

/** What the patient wrote in his app. A failure hides nothing that was shown before. */
export const useConsultationNotes = (patientId: number) =>
  useAnswer('get-consultation-notes', { patientId }, { staleTime: 60_000 });

export function useHasConsultationNotes(patientId: number): boolean {
  const notes = useConsultationNotes(patientId);
  return (
    notes.isError || Boolean(notes.data?.text?.trim() || notes.data?.unreadable || notes.data?.files.length)
  );
}
