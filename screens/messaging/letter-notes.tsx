/*
 * Adds lines under a letter of the patient's history: one for each delivery receipt, then one for
 * each chosen colleague still without a receipt. Documents of another kind stop at the outer
 * component, which therefore asks for the history only when the document is a letter.
 */
import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { deliveryOf, recipientLines, recipientsOf } from '#shared/letters/letter.ts';
import { authorKey } from '#shared/records/kinds.ts';
import type { HistoryDocument } from '../record/history/history-kind.ts';
import { useOwnHistory } from '../record/store/history.ts';

/** Which colleagues have a letter of the history through the service, and who doesn't yet. */
export function LetterNotes({ patientId, document }: { patientId: number; document: HistoryDocument }) {
  return document.kind === 'letters' && <Deliveries patientId={patientId} id={document.id} />;
}

function Deliveries({ patientId, id }: { patientId: number; id: number }) {
  const { t } = useTranslation();
  const { texts, authors } = useOwnHistory(patientId).data ?? {};
  const letter = texts?.[id];
  const delivery = letter && deliveryOf(letter);
  // Nothing is drawn while the history is missing, when the letter has no delivery, or when an
  // author is recorded for it.
  if (!delivery || authors?.[authorKey('texts', id)]) return null;
  // With colleagues 3 and 7 chosen and a receipt for 3, only doctor 7 remains. Recipients who
  // weren't chosen for the service are left out.
  const missing = recipientsOf(letter).doctors.filter(
    ({ id }) => delivery.colleagues.includes(id) && !delivery.sent.some((receipt) => receipt.id === id),
  );
  return [
    ...delivery.sent.map(({ id, at, name }) => (
      <Text key={id} size="xs" c="dimmed" style={{ gridColumn: '1 / -1' }}>
        {t('letterNotes.sent', 'Envoyée le {{moment}} via Tessaly : {{name}}', {
          moment: printedMoment(at),
          name,
        })}
      </Text>
    )),
    ...missing.map((doctor) => (
      <Text key={doctor.id} size="xs" c="orange" style={{ gridColumn: '1 / -1' }}>
        {t('letterNotes.notSent', 'Pas encore envoyée via Tessaly : {{name}}', {
          name: recipientLines(doctor)[0],
        })}
      </Text>
    )),
  ];
}
