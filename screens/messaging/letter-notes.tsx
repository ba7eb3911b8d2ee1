import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { recipientLines, recipientsOf } from '#shared/letters/letter.ts';
import { useAnswer } from '../data/operations.ts';
import type { HistoryDocument } from '../record/history/history-kind.ts';
import { useOwnHistory } from '../record/store/history.ts';

/** Which colleagues have a letter of the history through the service, and who doesn't yet. */
export function LetterNotes({ patientId, document }: { patientId: number; document: HistoryDocument }) {
  return document.kind === 'letters' && <Deliveries patientId={patientId} id={document.id} />;
}

function Deliveries({ patientId, id }: { patientId: number; id: number }) {
  const { t } = useTranslation();
  const letter = useOwnHistory(patientId).data?.texts[id];
  const deliveries = useAnswer('get-messaging-deliveries', { patientId }).data ?? [];
  const doctors = letter ? recipientsOf(letter).doctors : [];
  return deliveries
    .filter((delivery) => delivery.id === id)
    .map(({ colleagueId, sentAt }) => {
      const doctor = doctors.find((each) => each.id === colleagueId);
      if (!doctor) return null;
      const name = recipientLines(doctor)[0];
      return (
        <Text key={colleagueId} size="xs" c={sentAt ? 'dimmed' : 'orange'} style={{ gridColumn: '1 / -1' }}>
          {sentAt
            ? t('letterNotes.sent', 'Envoyée le {{moment}} via Tessaly : {{name}}', {
                moment: printedMoment(sentAt),
                name,
              })
            : t('letterNotes.notSent', 'Pas encore envoyée via Tessaly : {{name}}', { name })}
        </Text>
      );
    });
}
