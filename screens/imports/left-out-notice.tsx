/*
 * Shows a yellow alert that totals left-out records by reason, with a link that opens a dialog
 * listing them one by one. The dialog holds a search box and a table that draws the first
 * MOST_SHOWN matches at most. The search runs over all records passed in, so a narrower search
 * reaches those the table cut off. Reasons travel as codes, and the caller's reasonOf turns them
 * into text both in the totals and in the table.
 */
import { Alert, Anchor, Table, Text, TextInput } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '#shared/patients/names.ts';
import { formatNumber } from '../data/numbers.ts';
import { colon } from '../data/text.ts';
import { Dialog } from '../ui/pages/dialog.tsx';

const MOST_SHOWN = 300;

interface LeftOutRecord {
  name: string;
  what: string;
  /**
   * A reason code, not a text: it groups the totals and goes through reasonOf before anything is
   * shown.
   */
  because: string;
}

interface Props {
  title: string;
  records: readonly LeftOutRecord[];
  /** How many there are of each reason, where the list names only the first of them. */
  counts?: Readonly<Record<string, number>>;
  reasonOf(because: string): string;
}

/** Says how many records stay behind and why, and lists them on request. */
export function LeftOutNotice({ title, records, counts = countsOf(records), reasonOf }: Props) {
  const { t } = useTranslation();
  const [isListing, setListing] = useState(false);
  // Without records there is no alert, even if counts were passed in. The hooks have to stay above
  // this return, since React needs the same hooks on each render.
  if (!records.length) return null;
  return (
    <Alert color="yellow" icon={<IconAlertTriangle />} title={title}>
      {Object.entries(counts).map(([because, count]) => (
        <Text key={because}>{`${reasonOf(because)}${colon()} ${formatNumber(count)}`}</Text>
      ))}
      <Anchor component="button" type="button" onClick={() => setListing(true)}>
        {t('imports.showRecords', 'Voir lesquels')}
      </Anchor>
      {isListing && (
        <Dialog size="wide" title={title} onClose={() => setListing(false)} closeOnClickOutside>
          <RecordList records={records} reasonOf={reasonOf} />
        </Dialog>
      )}
    </Alert>
  );
}

function countsOf(records: readonly LeftOutRecord[]): Record<string, number> {
  const counts: Record<string, number> = {};
  // The first record of a reason starts from 0: the reasons a, b, a give { a: 2, b: 1 }.
  for (const { because } of records) counts[because] = (counts[because] ?? 0) + 1;
  return counts;
}

function RecordList({ records, reasonOf }: Pick<Props, 'records' | 'reasonOf'>) {
  const { t } = useTranslation();
  const [q, setQ] = useState('');
  // Splitting an empty text gives one empty word, which is contained in any text, so it filters
  // nothing out.
  const words = foldName(q).split(' ');
  const found = records.filter(({ name, what }) => {
    // Name and text are searched as one, so one word may match the patient and another the record.
    // Both sides must be folded alike, or the comparison would miss matches.
    const folded = foldName(`${name} ${what}`);
    // The words may come in any order and may be parts of longer words, but none may be missing.
    return words.every((word) => folded.includes(word));
  });
  return (
    <>
      <TextInput
        type="search"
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
                <Table.Td>{reasonOf(because)}</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
      {!found.length && t('imports.noMatch', 'Rien ne correspond à cette recherche.')}
      {found.length > MOST_SHOWN &&
        t('imports.firstShown', 'Les {{shown}} premiers sur {{count}} : cherchez pour voir les autres.', {
          shown: MOST_SHOWN,
          count: found.length,
        })}
    </>
  );
}
