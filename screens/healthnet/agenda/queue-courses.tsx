import { Group, Stack } from '@mantine/core';
import type { QueueVisit } from '../../agenda/visit-points.ts';
import { CourseLine } from './course-line.tsx';
import { useDayCourses } from './day-courses.ts';
import { SessionActions } from './session-actions.tsx';

/** The sessions of a patient in the queue. What is recorded as a session isn't paid as a visit too. */
export function QueueCourses({ children, isCancelled, isAbsent, onBilled, ...visit }: QueueVisit) {
  const found = useDayCourses(visit);
  if (!found?.courses.length) return children;
  return (
    <Stack gap="xs">
      <Group gap="sm">
        <CourseLine found={found} day={visit.day} />
        <SessionActions {...{ found, visit, isCancelled, isAbsent, onBilled }} />
      </Group>
      {!found.held.length && !found.open.length && children}
    </Stack>
  );
}
