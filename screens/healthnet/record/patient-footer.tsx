import { Group } from '@mantine/core';
import { isPatientComing } from '../../ui/pages/awaited-page.ts';
import { useToday } from '../../ui/today.ts';
import { CourseLine } from '../agenda/course-line.tsx';
import { useDayCourses } from '../agenda/day-courses.ts';
import { SessionActions } from '../agenda/session-actions.tsx';
import { useIsHealthNetDoctor } from '../healthnet-doctor.ts';

/** Today's session of the open patient, to record and to bill without leaving the record. */
export const PatientFooter = ({ patientId }: { patientId: number }) =>
  useIsHealthNetDoctor() && <Today patientId={patientId} />;

function Today({ patientId }: { patientId: number }) {
  const visit = { patientId, patientIds: [patientId], day: useToday(), time: '00:00' };
  const found = useDayCourses(visit);
  if (!found) return null;
  return (
    // A click would still be for the patient before.
    <Group gap="sm" onClickCapture={(event) => isPatientComing() && event.stopPropagation()}>
      <CourseLine found={found} day={visit.day} />
      <SessionActions found={found} visit={visit} />
    </Group>
  );
}
