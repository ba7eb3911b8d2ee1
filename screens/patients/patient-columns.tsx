/*
 * Builds the columns of the patient table together with the filters to search by. What is typed
 * into the headings lives in one record by column: the inputs show it at once, while `filters`
 * comes from a copy that lags behind, so a search needn't follow each keystroke. On the way out
 * blank texts are dropped, and text typed into a translated column is turned back into the stored
 * value.
 */
import { Anchor } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { additionalInsuranceLabel, storedAdditionalInsurance } from '#shared/patients/insurance.ts';
import { foldName } from '#shared/patients/names.ts';
import type { AnswerOf, InputOf } from '../data/operations.ts';
import type { TableColumn } from '../ui/lists/long-table.tsx';
import { numberOf } from './search/patient-line.tsx';
import { PatientName } from './search/patient-name.tsx';

export type PatientListRow = AnswerOf<'get-patient-rows'>[0];
/**
 * Names one column for ordering and for filtering alike, so a key added to a column here has to be
 * one that `find-patients` accepts as its order.
 */
type ColumnKey = NonNullable<InputOf<'find-patients'>['order']>;

interface PatientColumn extends TableColumn<PatientListRow> {
  /** What the back end sorts and filters by. */
  key?: ColumnKey;
}

/** The columns of the list of all patients, and the filters typed into their headings. */
export function usePatientColumns() {
  const { t } = useTranslation();
  // A column nobody has typed into has no entry, so its input falls back to an empty string.
  const [typed, setTyped] = useState<Partial<Record<ColumnKey, string>>>({});
  // Changes only once typing has paused for 120 ms. The inputs must keep reading `typed`, or
  // letters would appear late.
  const [settled] = useDebouncedValue(typed, 120);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  // Stored value to shown label. `asStored` searches it the other way round.
  const sexes: Record<string, string> = {
    female: t('common.female', 'Féminin'),
    male: t('common.male', 'Masculin'),
  };
  // Ties a heading's input to its entry in `typed`. Only the two counts are aligned to the end,
  // the other columns keep the table's default.
  const column = (
    key: ColumnKey,
    title: string,
    rem: number,
    show: PatientColumn['show'],
  ): PatientColumn => ({
    key,
    title,
    width: `${rem}rem`,
    show,
    align: key === 'prescriptions' || key === 'consultations' ? 'end' : undefined,
    filter: { value: typed[key] ?? '', onChange: (text) => setTyped({ ...typed, [key]: text }) },
  });
  /** Two columns show a translation of what is stored. */
  const asStored = (key: ColumnKey, text: string) => {
    // The cells show `additionalInsuranceLabel` with the translated `other`, so the same word is
    // needed to get from the typed label back to what is stored.
    if (key === 'additionalInsurance') return storedAdditionalInsurance(text, other);
    if (key !== 'sex') return text;
    // The beginning of a label is enough, and both sides are folded alike before comparing. With
    // the French labels "f" gives `female` and "mas" gives `male`; "x" fits neither and is sent as
    // typed.
    return Object.keys(sexes).find((sex) => foldName(sexes[sex]).startsWith(foldName(text))) ?? text;
  };
  // Spaces alone make no filter, and outer spaces are cut: " Luc " in the name column becomes `{
  // column: 'name', text: 'Luc' }`.
  return {
    filters: (Object.entries(settled) as [ColumnKey, string][])
      .filter(([, text]) => text.trim())
      .map(([key, text]) => ({ column: key, text: asStored(key, text.trim()) })),
    columns: [
      column('name', t('patientsPage.table.fullName', 'Nom'), 14, (row) => (
        <PatientName surname={row.surname} fullName={row.fullName} firstName={row.name} />
      )),
      column('title', t('addOrUpdatePatient.title', 'Titre'), 6, (row) => row.title),
      column('matricule', t('patientsPage.table.matricule', 'Matricule'), 10, numberOf),
      column('birthDate', t('addOrUpdatePatient.birthDate', 'Date de naissance'), 10, (row) =>
        printedDay(shownIdentity(row).birth_date),
      ),
      column(
        'sex',
        t('addOrUpdatePatient.sex', 'Sexe'),
        6,
        (row) => sexes[shownIdentity(row).sex] ?? row.sex,
      ),
      column('insurance', t('addOrUpdatePatient.insurance', 'Caisse de maladie'), 10, (row) => row.insurance),
      column(
        'additionalInsurance',
        t('addOrUpdatePatient.additionalInsuranceShort', 'Complémentaire'),
        10,
        (row) => additionalInsuranceLabel(row.additional_insurance, other),
      ),
      column(
        'payers',
        t('payerOrganizations.title', 'Organismes payeurs'),
        12,
        (row) => row.payerOrganizations,
      ),
      column('phone', t('patientsPage.table.phone', 'Téléphone'), 10, (row) => row.phone),
      column(
        'additionalPhone',
        t('addOrUpdatePatient.additionalPhone', 'Autre téléphone'),
        10,
        (row) => row.additional_phone,
      ),
      column(
        'prescriptions',
        t('patientsPage.table.prescriptionsCount', 'Ordonnances'),
        9,
        (row) => row.prescriptionsCount,
      ),
      column(
        'consultations',
        t('patientsPage.table.consultationsCount', 'Consultations'),
        9,
        (row) => row.consultationsCount,
      ),
      column('address', t('patientsPage.table.address', 'Adresse'), 16, (row) =>
        joined(', ', row.house_number, row.address),
      ),
      column('postalCode', t('addOrUpdatePatient.postalCode', 'Code postal'), 8, (row) => row.postalCode),
      column('city', t('addOrUpdatePatient.city', 'Localité'), 10, (row) => row.city),
      column('country', t('addOrUpdatePatient.country', 'Pays'), 8, (row) => row.country),
      column(
        'email',
        t('addOrUpdatePatient.email', 'E-mail'),
        16,
        (row) => row.email && <Anchor href={`mailto:${row.email}`}>{row.email}</Anchor>,
      ),
    ],
  };
}
