import { Text } from '@mantine/core';
import { healthnetSessionLabels } from '#shared/records/session-labels.ts';
import type { RowHost } from '../../record/history/history-kind.ts';
import { usePatientCourses } from './courses.ts';

/** "ZD13 3 / 6" under a consultation that counted as a session. */
export function SessionLabel({ consultationId, host }: { consultationId: number; host: RowHost }) {
  const courses = usePatientCourses(host.patientId).data?.courses ?? [];
  const ordonnances = courses.map(({ sessions }) => ({
    sessions: sessions.filter(({ isIndemnity }) => !isIndemnity),
  }));
  const label = healthnetSessionLabels({ ordonnances }).get(consultationId);
  return (
    label && (
      <Text size="sm" c="dimmed">
        {label}
      </Text>
    )
  );
}
