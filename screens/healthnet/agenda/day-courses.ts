import { keepPreviousData } from '@tanstack/react-query';
import { courseState, sessionRefusal } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { Visit } from '../../agenda/visit-points.ts';
import { useAnswer } from '../../data/operations.ts';
import { useToday } from '../../ui/today.ts';

/** A patient's courses on the day of his visit. All visits of the day share one request. */
export function useDayCourses({ patientId, patientIds, day }: Visit) {
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  const ids = [...new Set(patientIds)].sort((one, other) => one - other);
  const people = useAnswer(
    'get-healthnet-patients',
    { patientIds: ids },
    { placeholderData: keepPreviousData },
  ).data;
  const found = people?.[patientId];
  if (!found || !config) return undefined;
  const { ordonnances: courses, patient } = found;
  const active = courses.filter(({ status }) => status !== 'done' && status !== 'closed');
  return {
    today,
    config,
    courses,
    matricule: patient?.matricule ?? '',
    active,
    stateOf: (course: OrdonnanceRecord) => courseState(course, today, config),
    /** Those of which a session was held that day. */
    held: courses.flatMap((course) => {
      const session = course.sessions.find(({ date, isIndemnity }) => date === day && !isIndemnity);
      return session ? { course, session } : [];
    }),
    /** Those to which a session of that day can be added. */
    open: active.filter((course) => !sessionRefusal(course, day, courses, today, config)),
  };
}

export type DayCourses = NonNullable<ReturnType<typeof useDayCourses>>;
