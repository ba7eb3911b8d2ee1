import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { NotesElsewhere } from '#shared/records/aggregate.ts';
import { useColleaguesFixedData } from '../store/colleagues.ts';
import { useRecordData } from '../store/record.ts';

/**
 * The colleagues who note more for these types, or may, and whose notes this person doesn't see. Whoever has answered is on show,
 * and whoever has failed is named above the record.
 */
export function useNotesElsewhere(patientId: number, ...types: number[]): NotesElsewhere[] {
  const own = useRecordData(patientId).data;
  const others = useColleaguesFixedData(patientId).data;
  if (!own || !others) return [];
  const told = [...others.colleagues, ...others.failed].map(({ doctorCode }) => doctorCode);
  return (own.notesElsewhere ?? []).filter(
    ({ doctorCode, typeIds }) =>
      !told.includes(doctorCode) && (!typeIds || typeIds.some((id) => types.includes(id))),
  );
}

/** Without it, an empty field would say that nobody notes anything. */
export function NotesElsewhereLines({ notes }: { notes: readonly NotesElsewhere[] }) {
  const { t } = useTranslation();
  const namesOf = (some: readonly NotesElsewhere[]) => some.map(({ doctorName }) => doctorName).join(', ');
  const closed = namesOf(notes.filter(({ typeIds }) => typeIds));
  const unread = namesOf(notes.filter(({ typeIds }) => !typeIds));
  return (
    <>
      {closed && (
        <Text size="xs">
          {t('notesElsewhere.closed', 'Autres notes chez {{names}}. Vous ne pouvez pas les ouvrir.', {
            names: closed,
          })}
        </Text>
      )}
      {unread && (
        <Text size="xs">
          {t('notesElsewhere.unread', 'Lecture impossible chez {{names}}.', {
            names: unread,
          })}
        </Text>
      )}
    </>
  );
}
