/*
 * Lets the user say which column of a list file fills which field. useColumns sends the file off
 * to have its columns read, gets a suggested mapping back and holds mapping and flags as state;
 * ColumnsForm draws two choices for each field and reports them through change. The mapping holds
 * column numbers counted from 0, and a field without a column has no key in it. Each change also
 * goes into sessionStorage, from where it returns for a list of the same kind with the same
 * headings.
 */
import { SimpleGrid, Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ColumnMapping, columnsOfList } from '#shared/imports/lists/columns.ts';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { type AnswerOf, upload } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { ChoiceField } from '../../ui/forms/choice-field.tsx';
import { useFieldName } from '../names.ts';

/** The field of a card that each column fills, where its name is another one. */
const cardFields: Readonly<Record<string, string>> = {
  surName: 'surname',
  socialSecurityNumber: 'matricule',
  streetname: 'address',
  streetNumber: 'houseNumber',
  zip: 'postalCode',
  locality: 'city',
  phoneNumber: 'phone',
  phone2: 'additionalPhone',
  genre: 'title',
  firstName: 'name',
  lastName: 'surname',
  ssn: 'matricule',
  mobile: 'phone',
  street: 'address',
  gender: 'sex',
};

/**
 * Looked up before cardFields, so a field named here takes this label and not that of a card
 * field.
 */
const ownNames: Readonly<Record<string, Words>> = {
  id: text('patientsDoctenaImport.accountId', 'N° du compte'),
  dateCreated: text('patientsDoctenaImport.dateCreated', 'Compte créé le'),
  lastSeen: text('patientsDoctenaImport.lastSeen', 'Vu pour la dernière fois le'),
  comment: text('patientsPerfactiveImport.comment', 'Commentaire avec le matricule'),
};

interface Settings {
  mapping: ColumnMapping;
  flags: Readonly<Record<string, boolean>>;
}

/** The choices of this session, for lists of a kind with the same headings. */
function readSettings(kind: PersonListKind, headings: string): Settings | null {
  // Without an entry the text 'null' is parsed, which gives null and so passes through the check
  // below as no settings.
  const stored = JSON.parse(sessionStorage.getItem(keyOf(kind)) ?? 'null');
  // The headings are compared as one JSON text, order included. The mapping only holds column
  // numbers, so after a moved or added column the stored ones would point at the wrong data.
  return stored?.headings === headings ? stored.settings : null;
}
/**
 * There is one entry for each kind, so a change on a list with other headings overwrites what was
 * stored for the former list.
 */
const keyOf = (kind: PersonListKind) => `patient-list ${kind}`;

/** Asks what a list's columns hold, and keeps what the user says about them. */
export function useColumns(kind: PersonListKind, file: File | null, flags: Settings['flags'] = {}) {
  // Undefined for a kind that has no columns to assign. The query then stays off and isReady is
  // true from the start.
  const needed = columnsOfList(kind)?.needed;
  const [settings, setSettings] = useState<Settings>({ mapping: {}, flags });
  const found = useQuery({
    queryKey: ['list-columns', kind, file?.name, file?.size, file?.lastModified],
    // The file's name, size and modification time stand for it in the query key, so choosing
    // another file reads the columns anew.
    queryFn: () =>
      upload('read-list-columns', { kind, files: [{ name: file!.name, size: file!.size }] }, file!),
    enabled: file !== null && needed !== undefined,
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
  });
  // Stays undefined until the columns have been read.
  const headings = JSON.stringify(found.data?.columns.map(({ heading }) => heading));
  useEffect(() => {
    // Stored choices win over the suggested mapping. The flags passed to the hook only last until
    // columns arrive: from then on they are the stored ones, or none.
    if (found.data) setSettings(readSettings(kind, headings) ?? { mapping: found.data.mapping, flags: {} });
  }, [kind, found.data, headings]);
  const { mapping } = settings;
  // isReady compares with undefined instead of testing for truth, because 0 is the first column
  // and a valid choice.
  return {
    ...settings,
    found: found.data,
    error: found.error,
    // A refetch runs even where enabled is false, so this may only be called once a file has been
    // chosen.
    retry: () => found.refetch(),
    isReady: !needed || (found.isSuccess && needed.every((field) => mapping[field] !== undefined)),
    // Merges into the settings of the current render, and only at the top level: a mapping passed
    // here replaces the whole former one. Of two calls in the same render the second would undo
    // the first, so what belongs together goes into one call.
    change(changes: Partial<Settings>) {
      const next = { ...settings, ...changes };
      setSettings(next);
      sessionStorage.setItem(keyOf(kind), JSON.stringify({ headings, settings: next }));
    },
  };
}

interface Props {
  kind: PersonListKind;
  mapping: ColumnMapping;
  found: AnswerOf<'read-list-columns'>;
  change(changes: Partial<Settings>): void;
}

/** One line for each field: the column that holds it, and another one for its empty cells. */
export function ColumnsForm({ kind, mapping, found, change }: Props) {
  const { t } = useTranslation();
  const nameOfField = useFieldName();
  // The form may only be drawn for kinds that have columns, as there is no fallback here.
  const { fields, needed } = columnsOfList(kind)!;
  // The value counts from 0 and the label from 1: a second column headed « Nom » with the sample «
  // Muller » has the value '1' and reads "2 · Nom « Muller »". An empty heading or sample is left
  // out of the label.
  const data = found.columns.map(({ heading, sample }, column) => ({
    value: String(column),
    label: `${column + 1} · ${[heading, sample && `« ${sample} »`].filter(Boolean).join(' ')}`,
  }));
  const nameOf = (field: string) => {
    const own = ownNames[field];
    if (own) return t(own.key, own.french);
    return field === 'email2' ? `${nameOfField('email')} 2` : nameOfField(cardFields[field] ?? field);
  };
  // The field is taken out first and only put back with a value. Clearing thus removes the key
  // altogether, which is how isReady and columnOf recognise an unset field.
  const choose = (field: string) => (value: string | null) => {
    const { [field]: _, ...others } = mapping;
    change({ mapping: value === null ? others : { ...others, [field]: Number(value) } });
  };
  // The choices have texts as values, so column 0 becomes '0', while null leaves the field empty.
  const columnOf = (field: string) => (mapping[field] === undefined ? null : String(mapping[field]));
  return (
    <>
      <Text c="dimmed">
        {t(
          'patientsXLSImport.settingsHint',
          'Indiquez ce que contient chaque colonne. La seconde sert quand la première est vide.',
        )}
      </Text>
      <SimpleGrid cols={2} spacing="md" verticalSpacing="xs">
        {Object.keys(fields).flatMap((field) => [
          <ChoiceField
            key={field}
            label={nameOf(field)}
            required={needed.includes(field)}
            clearable
            data={data}
            value={columnOf(field)}
            onChoose={choose(field)}
            onClear={() => choose(field)(null)}
          />,
          <ChoiceField
            key={`${field}Alt`}
            label={t('patientsXLSImport.or', 'ou')}
            aria-label={`${nameOf(field)}, ${t('patientsXLSImport.or', 'ou')}`}
            clearable
            disabled={mapping[field] === undefined}
            data={data}
            value={columnOf(`${field}Alt`)}
            onChoose={choose(`${field}Alt`)}
            onClear={() => choose(`${field}Alt`)(null)}
          />,
        ])}
      </SimpleGrid>
    </>
  );
}
