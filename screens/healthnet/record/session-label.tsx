/*
 * Draws the session label under a consultation and, where it's still possible, a button that
 * removes the session. The label is looked up by consultation among all the patient's courses,
 * while the button depends on a narrower search for the session itself.
 */
import { CloseButton, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { actSessionsOf, allowedSessions } from '#shared/healthnet/course-state.ts';
import { healthnetSessionLabels } from '#shared/records/session-labels.ts';
import { useAction } from '../../data/operations.ts';
import type { RowHost } from '../../record/history/history-kind.ts';
import { usePatientCourses } from './courses.ts';

/**
 * "ZD13 3 / 6" under a consultation that counted as a session. Every note does while a course is open, so one about a
 * telephone call can be taken out here.
 */
export function SessionLabel({ consultationId, host }: { consultationId: number; host: RowHost }) {
  const { t } = useTranslation();
  const remove = useAction('delete-healthnet-session');
  const courses = usePatientCourses(host.patientId).data?.courses ?? [];
  const ordonnances = courses.map((course) => ({
    sessions: actSessionsOf(course),
    total: allowedSessions(course),
  }));
  const label = healthnetSessionLabels({ ordonnances }).get(consultationId);
  if (!label) return null;
  // Sessions of a course that is done are left out here but not from the label above, so such a
  // consultation keeps its label and loses the button.
  const open = courses.flatMap(({ status, sessions }) => (status === 'done' ? [] : sessions));
  const session = open.find((each) => each.consultationId === consultationId && !each.isIndemnity);
  // A session that is on a memo or on a private invoice can't be taken out here, since that
  // document bills it.
  const canGo = session && !session.memoId && !session.privateInvoiceId;
  const title = t('healthNet.course.notSession', 'Ce n’était pas une séance');
  return (
    <Text component="div" size="sm" c="dimmed">
      {label}
      {canGo && (
        <CloseButton
          size="xs"
          display="inline-flex"
          aria-label={title}
          title={title}
          disabled={remove.isPending}
          onClick={() => remove.mutate({ id: session.id })}
        />
      )}
    </Text>
  );
}
