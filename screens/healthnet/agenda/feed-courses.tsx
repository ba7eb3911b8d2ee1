/*
 * Shows a patient's courses and their actions beside a visit of the other agenda. The courses come
 * from useDayCourses, the absences from marks loaded for that day. Both are handed to
 * SessionActions, whose callbacks set or clear the mark.
 */
import { Badge, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { addDays } from '#shared/dates.ts';
import type { FeedVisit } from '../../agenda/visit-points.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { CourseLine } from './course-line.tsx';
import { useDayCourses } from './day-courses.ts';
import { SessionActions } from './session-actions.tsx';

/** The sessions of a patient whom the other agenda names. It can't be told who stayed away, so that is kept here. */
export function FeedCourses({ event, isInvoiced, ...visit }: FeedVisit) {
  const { t } = useTranslation();
  const found = useDayCourses(visit);
  // Without a zone the text is read as local midnight, then turned into UTC: two hours ahead of
  // UTC, the day starts at 22:00 of the day before.
  const [from, to] = [visit.day, addDays(visit.day, 1)].map((day) => new Date(`${day}T00:00`).toISOString());
  const marks = useAnswer('get-healthnet-marks', { from: from!, to: to! }).data ?? [];
  const mark = useAction('set-healthnet-mark');
  // Both must match, so a mark counts for one time of an event only.
  const isAbsent = marks.some(({ uid, start }) => uid === event.uid && start === event.start);
  if (!found) return null;
  return (
    <Group gap="sm" data-served={found.held.length > 0 || undefined}>
      <CourseLine found={found} day={visit.day} />
      {isAbsent && <Badge color="gray">{t('healthNet.course.absent', 'Absent')}</Badge>}
      <SessionActions
        {...{ found, visit, isAbsent, isInvoiced }}
        onAbsent={() => mark.mutate({ ...event, mark: 'absent' })}
        onUndoAbsent={() => mark.mutate({ ...event, mark: null })}
      />
    </Group>
  );
}
