import { useMemo } from 'react';
import { sessionRefusal, sessionsOn } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { Observable, useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import type { HistoryAddition } from '../../record/history/history-kind.ts';
import { useRecordStore } from '../../record/store/record.ts';
import { useToday } from '../../ui/today.ts';
import { useIsHealthNetDoctor } from '../healthnet-doctor.ts';

/** The prescribed courses of the open patient, for a doctor who has any. */
export function usePatientCourses(patientId: number): HistoryAddition {
  const { data, error, isLoading, refetch } = useAnswer(
    'get-healthnet-patient',
    { patientId },
    { enabled: useIsHealthNetDoctor() },
  );
  const courses = data?.ordonnances;
  // The history is built anew whenever this changes.
  return { data: useMemo(() => courses && { courses }, [courses]), error, isLoading, refetch };
}

/** The course that each visit being written counts for, where the user has chosen it; null for none. */
class ChosenCourses extends Observable<Readonly<Record<string, number | null>>> {
  choose(key: string, courseId: number | null): void {
    this.update({ [key]: courseId });
  }
}
const chosenCourses = new ChosenCourses({});

/** The courses for which today's visit can count as a session, and the one for which it does. */
export function useVisitCourse(patientId: number) {
  const today = useToday();
  const { doctor } = useRecordStore(patientId);
  // The choice is for today's visit: the next one counts again.
  const key = `${doctor} ${patientId} ${today}`;
  const courses = usePatientCourses(patientId).data?.courses ?? [];
  const config = useAnswer('get-healthnet-config', {}, { enabled: courses.length > 0 }).data?.config;
  const isOpen = (course: OrdonnanceRecord) =>
    sessionsOn([course], today).some(({ consultationId }) => !consultationId) ||
    !sessionRefusal(course, today, courses, today, config!);
  const open = config ? courses.filter(isOpen) : [];
  const chosen = useSlice(chosenCourses, (state) => state[key]);
  const isOffered = chosen === null || open.some(({ id }) => id === chosen);
  return {
    open,
    courseId: (isOffered ? chosen : open[0]?.id) ?? null,
    choose: (courseId: number | null) => chosenCourses.choose(key, courseId),
  };
}
