import { Checkbox, Select, SimpleGrid, Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type ColumnMapping,
  type SpreadsheetField,
  type SpreadsheetFlag,
  spreadsheetFields,
  spreadsheetFlags,
} from '#shared/imports/lists/columns.ts';
import { type AnswerOf, upload } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { useFieldName } from '../names.ts';

/** The field of a card that each column fills. */
const cardFields: Record<SpreadsheetField, string> = {
  surName: 'surname',
  maidenName: 'maidenName',
  firstName: 'name',
  socialSecurityNumber: 'matricule',
  title: 'title',
  streetname: 'address',
  streetNumber: 'houseNumber',
  zip: 'postalCode',
  locality: 'city',
  country: 'country',
  phoneNumber: 'phone',
  insurance: 'insurance',
  email: 'email',
};

const flagNames: Record<SpreadsheetFlag, Words> = {
  zipFormat1: text(
    'patientsXLSImport.zipFormat',
    'La colonne du code postal contient aussi la localité (« L-1234 Wiltz »)',
  ),
  nameFormat: text(
    'patientsXLSImport.nameFormat',
    'La colonne du prénom contient le nom en capitales, puis les prénoms (« MULLER Anna »)',
  ),
  nameFormat2: text(
    'patientsXLSImport.nameFormat2',
    'La colonne du prénom contient le nom comme premier mot (« Muller Anna »)',
  ),
  defaultCNSInsurance: text('patientsXLSImport.defaultCNSInsurance', 'Sans caisse indiquée : CNS'),
};

interface Settings {
  mapping: ColumnMapping;
  flags: Partial<Record<SpreadsheetFlag, boolean>>;
}
const KEY = 'patient-list-columns';

/** The choices of this session, for spreadsheets with the same headings. */
function readSettings(headings: string): Settings | null {
  const stored = JSON.parse(sessionStorage.getItem(KEY) ?? 'null');
  return stored?.headings === headings ? stored.settings : null;
}

type Found = AnswerOf<'read-list-columns'>;

/** Asks what a spreadsheet's columns hold, and keeps what the user says about them. */
export function useColumns(file: File | null) {
  const [settings, setSettings] = useState<Settings>({ mapping: {}, flags: {} });
  const found = useQuery({
    queryKey: ['list-columns', file?.name, file?.size, file?.lastModified],
    queryFn: () => upload('read-list-columns', { files: [{ name: file!.name, size: file!.size }] }, file!),
    enabled: file !== null,
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const headings = JSON.stringify(found.data?.columns.map(({ heading }) => heading));
  useEffect(() => {
    if (found.data) setSettings(readSettings(headings) ?? { mapping: found.data.mapping, flags: {} });
  }, [found.data, headings]);
  return {
    ...settings,
    found: file ? found.data : undefined,
    error: file ? found.error : null,
    retry: () => found.refetch(),
    isReady: settings.mapping.socialSecurityNumber !== undefined && found.isSuccess,
    change(changes: Partial<Settings>) {
      const next = { ...settings, ...changes };
      setSettings(next);
      sessionStorage.setItem(KEY, JSON.stringify({ headings, settings: next }));
    },
  };
}

type Props = Settings & { found: Found; change(changes: Partial<Settings>): void };

/** One line for each field: the column that holds it, and another one for its empty cells. */
export function ColumnsForm({ mapping, flags, found, change }: Props) {
  const { t } = useTranslation();
  const nameOf = useFieldName();
  const data = found.columns.map(({ heading, sample }, column) => ({
    value: String(column),
    label: `${column + 1} · ${[heading, sample && `« ${sample} »`].filter(Boolean).join(' ')}`,
  }));
  const choose = (field: string) => (value: string | null) => {
    const { [field]: _, ...others } = mapping;
    change({ mapping: value === null ? others : { ...others, [field]: Number(value) } });
  };
  const columnOf = (field: string) => (mapping[field] === undefined ? null : String(mapping[field]));
  return (
    <>
      <Text c="dimmed">
        {t(
          'patientsXLSImport.settingsHint',
          'Indiquez ce que contient chaque colonne. La seconde sert quand la première est vide. Il faut le matricule ; les lignes sans lui sont laissées de côté.',
        )}
      </Text>
      <SimpleGrid cols={2} spacing="md" verticalSpacing="xs">
        {(Object.keys(spreadsheetFields) as SpreadsheetField[]).flatMap((field) => {
          const name = nameOf(cardFields[field]);
          return [
            <Select
              key={field}
              label={name}
              searchable
              clearable
              data={data}
              value={columnOf(field)}
              onChange={choose(field)}
            />,
            <Select
              key={`${field}Alt`}
              label={t('patientsXLSImport.or', 'ou')}
              aria-label={`${name}, ${t('patientsXLSImport.or', 'ou')}`}
              searchable
              clearable
              disabled={mapping[field] === undefined}
              data={data}
              value={columnOf(`${field}Alt`)}
              onChange={choose(`${field}Alt`)}
            />,
          ];
        })}
      </SimpleGrid>
      {spreadsheetFlags.map((flag) => (
        <Checkbox
          key={flag}
          label={t(flagNames[flag].key, flagNames[flag].french)}
          checked={flags[flag] ?? false}
          onChange={(event) => change({ flags: { ...flags, [flag]: event.currentTarget.checked } })}
        />
      ))}
    </>
  );
}
