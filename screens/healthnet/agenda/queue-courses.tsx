/*
 * Decides what stands at a visit in the queue: the courses with their actions, the usual payment,
 * or both. The payment comes in as children and is kept out once a session is held or can be added
 * that day. When it is shown for a patient whose record was found, a button for a private invoice
 * stands before it.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { QueueVisit, Visit } from '../../agenda/visit-points.ts';
import { useAnswer } from '../../data/operations.ts';
import { useToday } from '../../ui/today.ts';
import { useHealthNetModal } from '../modals.ts';
import { CourseLine } from './course-line.tsx';
import { useDayCourses } from './day-courses.ts';
import { SessionActions } from './session-actions.tsx';

/** The sessions of a patient in the queue. What is recorded as a session isn't paid as a visit too. */
export function QueueCourses({ children, isCancelled, isAbsent, onBilled, ...visit }: QueueVisit) {
  const found = useDayCourses(visit);
  // While the courses load, or without a record of the patient, the payment stands alone.
  if (!found) return children;
  // Without children there is no payment to show, and no invoice button either.
  const payment = children && (
    <>
      <PrivateInvoiceButton {...visit} />
      {children}
    </>
  );
  if (!found.courses.length) return payment;
  return (
    <Stack gap="xs">
      <Group gap="sm">
        <CourseLine found={found} day={visit.day} />
        <SessionActions {...{ found, visit, isCancelled, isAbsent, onBilled }} />
      </Group>
      {!found.held.length && !found.open.length && payment}
    </Stack>
  );
}

/** Bills a visit with the practice's own services, unless the patient has an invoice of that day. */
function PrivateInvoiceButton({ patientId, day }: Visit) {
  const { t } = useTranslation();
  const today = useToday();
  const openModal = useHealthNetModal();
  // Asks for one patient, so the first summary is his.
  const [summary] = useAnswer('queue-patient-summaries', { ids: [patientId], since: day }).data ?? [];
  if (!summary || summary.invoicedCodes) return null;
  const { latestInvoiceId } = summary;
  // The invoice is never dated ahead: a visit of yesterday keeps its day, one of tomorrow gets
  // today's.
  const options = { patientId, latestInvoiceId, isPrivate: true, day: day < today ? day : today };
  return (
    <Group gap="sm">
      <Button size="compact-sm" variant="light" onClick={() => openModal('invoice', options)}>
        {t('healthNet.sessions.privateInvoice', 'Facturer au patient')}
      </Button>
      <Text size="sm" c="dimmed">
        {t(
          'healthNet.course.ownActs',
          'Pour vos propres actes, hors CNS. Tout autre acte se saisit ci-dessous.',
        )}
      </Text>
    </Group>
  );
}
