/*
 * Lists the records that cannot be imported, with patient, content and reason, and narrows the
 * list as the user types. The search runs over the whole survey, and the result is cut to a fixed
 * number of rows afterwards.
 */
import { Table, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '#shared/patients/names.ts';
import { Dialog } from '../ui/dialog.tsx';
import { leftOutNames, type Review } from './names.ts';

/**
 * Limits the rows drawn at once. With 450 matches the first 300 are shown with a note; with
 * exactly 300 there is no note.
 */
const MOST_SHOWN = 300;

export function LeftOutDialog({
  survey,
  onClose,
}: {
  survey: Pick<Review['survey'], 'leftOut'>;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const [q, setQ] = useState('');
  const words = foldName(q).split(' ');
  // Name and content are searched as one text, and each typed word must occur in it, in whatever
  // order. A patient's name and a word of the record can thus be combined. An empty word is
  // contained in any text and excludes nothing.
  const found = survey.leftOut.filter(({ name, what }) => {
    const folded = foldName(`${name} ${what}`);
    return words.every((word) => folded.includes(word));
  });
  return (
    <Dialog
      size="wide"
      title={t('imports.staysBehind', 'Ce qui ne peut pas être importé')}
      onClose={onClose}
      closeOnClickOutside
    >
      <TextInput
        data-autofocus
        label={t('imports.search', 'Chercher un patient ou un texte')}
        value={q}
        onChange={(event) => setQ(event.currentTarget.value)}
      />
      <Table.ScrollContainer minWidth="100%" maxHeight="60vh">
        <Table stickyHeader>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('imports.patient', 'Patient')}</Table.Th>
              <Table.Th>{t('imports.record', 'Élément')}</Table.Th>
              <Table.Th>{t('imports.reason', 'Raison')}</Table.Th>
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {found.slice(0, MOST_SHOWN).map(({ name, what, because }, index) => (
              <Table.Tr key={index}>
                <Table.Td>{name}</Table.Td>
                <Table.Td>{what}</Table.Td>
                <Table.Td>{t(leftOutNames[because].key, leftOutNames[because].french)}</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
      {found.length > MOST_SHOWN &&
        t('imports.firstShown', 'Les {{shown}} premiers sur {{count}} : cherchez pour voir les autres.', {
          shown: MOST_SHOWN,
          count: found.length,
        })}
    </Dialog>
  );
}
