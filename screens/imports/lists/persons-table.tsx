/*
 * Draws the rows of a list in one of two forms: all fields of the persons, or, with hasChanges,
 * the matched patients and what changes on their cards. Both use the same DataTable, keyed by the
 * row's index, which is also the key for corrected addresses. With onEmails, opening a row or
 * pressing its mail button sets edited, which brings up EmailsDialog. The saved text goes to the
 * parent and comes back through emails.
 */
import { ActionIcon, Text } from '@mantine/core';
import { IconMail } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type ListPerson, type ListRow, withDefaults } from '#shared/imports/lists/person.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { colon } from '../../data/text.ts';
import { type Column, DataTable } from '../../ui/lists/data-table.tsx';
import type { Key } from '../../ui/lists/long-table.tsx';
import { useFieldName, useFieldValue } from '../names.ts';
import { EmailsDialog } from './emails-dialog.tsx';

interface Props {
  label: string;
  rows: readonly ListRow[];
  /** Shows what changes on the cards, instead of all that the list says. */
  hasChanges: boolean;
  /** Where the addresses need a look: as the user has corrected them, by row. */
  emails?: Readonly<Record<number, string>>;
  /**
   * Turns on the editing of addresses; without it, rows have neither the mail button nor a dialog.
   */
  onEmails?(index: number, typed: string): void;
  /**
   * Passed on to DataTable as they are, together with onMark.
   */
  marked?: ReadonlySet<Key>;
  onMark?(marked: ReadonlySet<Key>): void;
}

/**
 * The field gives the title through useFieldName, and the function gives the text to show and to
 * filter by. The widths add up to 134rem, which is the minWidth of the table below, so the two
 * have to change together.
 */
const columns: readonly [field: string, value: (person: ListPerson) => string, width: string][] = [
  ['title', ({ title }) => title, '6rem'],
  ['name', ({ name }) => name, '9rem'],
  ['maidenName', ({ maidenName }) => maidenName, '9rem'],
  ['surname', ({ surname }) => surname, '9rem'],
  ['matricule', ({ matricule }) => formatMatricule(matricule), '10rem'],
  ['birthDate', ({ birthDate }) => printedDay(birthDate), '9rem'],
  ['address', ({ address }) => address, '12rem'],
  ['houseNumber', ({ houseNumber }) => houseNumber, '5rem'],
  ['postalCode', ({ postalCode }) => postalCode, '6rem'],
  ['city', ({ city }) => city, '9rem'],
  ['country', ({ country }) => country, '8rem'],
  ['phone', ({ phones }) => phones.join(', '), '10rem'],
  ['additionalPhone', ({ additionalPhone }) => additionalPhone, '10rem'],
  ['insurance', ({ insurance }) => insurance, '8rem'],
  ['email', ({ emails }) => emails.join(', '), '14rem'],
];

/**
 * Only unmatched rows are shown with the defaults filled in; all others show what the list itself
 * says.
 */
const described = ({ status, person }: ListRow) => (status === 'unmatched' ? withDefaults(person) : person);

export function PersonsTable({ label, rows, hasChanges, emails, onEmails, ...marks }: Props) {
  const { t } = useTranslation();
  const nameOf = useFieldName();
  const shownValue = useFieldValue();
  const all = columns.map(
    ([field, value, width]): Column<ListRow> => ({
      title: nameOf(field),
      value: (row) => value(described(row)),
      // Filters by the same text as the cell shows, defaults included, so a search finds what the
      // user sees.
      filterBy: (row) => value(described(row)),
      width,
    }),
  );
  // These columns rely on each row having a patient. They are built in either case, but their
  // functions only run when hasChanges selects them, so rows without a patient are fine in the
  // full table.
  const changed: Column<ListRow>[] = [
    {
      title: t('patientsPerfactiveImport.columnPatient', 'Patient'),
      value: ({ patient }) => patient!.name,
      filterBy: ({ patient }) => patient!.name,
      width: '14rem',
    },
    { title: nameOf('matricule'), value: ({ patient }) => patient!.matricule, width: '10rem' },
    {
      title: t('patientsPerfactiveImport.columnChanges', 'Changements'),
      // The plain text only names the fields, while show draws the values too.
      value: ({ changes = [] }) => changes.map(({ field }) => nameOf(field)).join(', '),
      // Without a former value there is no arrow: from '' to 'B' shows just the new value. A new
      // value without any text appears as "—", so a removal stays visible.
      show: ({ changes = [] }) =>
        changes.map(({ field, from, to }, index) => (
          <span key={field}>
            {index > 0 && ' · '}
            <Text span c="dimmed">{`${nameOf(field)}${colon()} `}</Text>
            {from && `${shownValue(field, from)} → `}
            {shownValue(field, to) || '—'}
          </span>
        )),
    },
  ];
  // DataTable takes a query's state. The rows are already here, so this wraps them as a finished
  // query with nothing to fetch again.
  const state = { data: rows, error: null, isFetching: false, refetch() {} };
  // The dialog only exists while a row is set, so it starts from the latest saved text each time
  // it opens.
  const [edited, setEdited] = useState<ListRow | null>(null);
  const editEmails = t('patientsDoctenaImport.editEmails', 'Corriger les adresses e-mail');
  return (
    <>
      <DataTable<ListRow>
        label={label}
        rows={state}
        keyOf={({ index }) => index}
        columns={hasChanges ? changed : all}
        minWidth={hasChanges ? undefined : '134rem'}
        {...marks}
        {...(onEmails && {
          onOpen: setEdited,
          // The button is left out for persons without addresses. Opening the row has no such
          // condition, so an address can still be added there.
          actions: (row: ListRow) =>
            row.person.emails.length > 0 && (
              <ActionIcon variant="subtle" aria-label={editEmails} onClick={() => setEdited(row)}>
                <IconMail size={16} />
              </ActionIcon>
            ),
        })}
      />
      {edited && onEmails && (
        <EmailsDialog
          row={edited}
          typed={emails?.[edited.index]}
          onSave={(typed) => onEmails(edited.index, typed)}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}
