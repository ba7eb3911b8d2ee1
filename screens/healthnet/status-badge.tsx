/*
 * Draws the badge for the status of a prescription, with a colour and a translated label from one
 * table. A failed sending isn't a status of its own: it is derived from the stored error and takes
 * the place of the table's entry.
 */
import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { CourseStatus, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { type Text, text } from '../data/text.ts';

/**
 * The Record type makes the compiler ask for an entry here when a status is added.
 */
const statuses: Record<CourseStatus, [color: string, label: Text]> = {
  draft: ['gray', text('healthNet.status.draft', 'Brouillon')],
  tosend: ['gray', text('healthNet.status.tosend', 'À envoyer')],
  queued: ['gray', text('healthNet.status.queued', 'En attente d’envoi')],
  sent: ['blue', text('healthNet.status.sent', 'Envoyée')],
  ok: ['green', text('healthNet.status.ok', 'Acceptée')],
  sus: ['yellow', text('healthNet.status.sus', 'Suspendue')],
  ko: ['red', text('healthNet.status.ko', 'Refusée')],
  done: ['gray', text('healthNet.status.done', 'Terminée')],
  closed: ['gray', text('healthNet.status.closed', 'Classée')],
};
const failed = text('healthNet.status.sendError', 'Envoi échoué');

/** Where a prescription stands at the CNS. */
export function StatusBadge({ course: { status, sendError } }: { course: OrdonnanceRecord }) {
  const { t } = useTranslation();
  // The error counts only while the prescription still waits to go out. With an error and "queued"
  // the badge is red, but with the same error and "sent" it is the blue one.
  const hasFailed = !!sendError && (status === 'tosend' || status === 'queued');
  const [color, label] = hasFailed ? (['red', failed] as const) : statuses[status];
  return (
    <Badge variant="light" color={color}>
      {t(label.key, label.french)}
    </Badge>
  );
}
