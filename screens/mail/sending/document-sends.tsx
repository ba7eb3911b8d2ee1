/*
 * Shows under a document of the history one line for each mail that carried it.
 */
import { Text } from '@mantine/core';
import { IconMail } from '@tabler/icons-react';
import { printedMoment } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import type { HistoryDocument } from '../../record/history/history-kind.ts';

/** When and to whom a document of the history was mailed, newest first. */
export function HistoryRowEmailSends({
  patientId,
  document,
}: {
  patientId: number;
  document: HistoryDocument;
}) {
  // The request names the patient alone, so each row picks its own sends by kind and id together.
  // Until an answer is there, the row shows nothing. The order is that of the answer, as nothing
  // is sorted here.
  const sends = useAnswer('get-dossier-document-emails', { patientId }).data ?? [];
  return sends
    .filter(({ kind, documentId }) => kind === document.kind && documentId === document.id)
    .map(({ id, sentAt, recipient }) => (
      <Text key={id} size="xs" c="dimmed" style={{ gridColumn: '1 / -1', overflowWrap: 'anywhere' }}>
        <IconMail size={12} style={{ verticalAlign: 'middle' }} /> {printedMoment(sentAt)} → {recipient}
      </Text>
    ));
}
