/*
 * Turns patient, doctor and accident data into labelled form rows, each builder yielding a falsy
 * value in place of a row or section whose data is absent.
 */
import { sexOfTitle } from '../../patients/card.ts';
import type { Printable } from '../html.ts';
import { addressLines, joined, type PrintedDoctor, type PrintedPatient } from '../people.ts';
import { entry, formRow, section } from './plain-form.ts';
import { dateText, familyName } from './values.ts';

/** The patient's section of a prescription that isn't on the CNS's frame. */
export function patientRows(patient: PrintedPatient): Printable {
  // An empty sex, like a missing one, falls back to the title; a sex on the card always wins.
  const sex = patient.sex || sexOfTitle(patient.title);
  // `addressLines` puts the name first, so `slice(1)` keeps only street and city, which `joined`
  // merges without a stray comma if one is empty.
  return [
    section('Patient'),
    formRow(entry('Nom', familyName(patient), { width: 140 })),
    formRow(entry('Prénom', patient.name, { width: 140 })),
    !patient.no_matricule &&
      formRow(entry('Identifiant national', String(patient.matricule ?? ''), { width: 140 })),
    formRow(
      entry('Date de naissance', dateText(patient.birth_date), { width: 49 }),
      entry('Sexe', { male: 'Masculin', female: 'Féminin' }[sex], { width: 49 }),
    ),
    formRow(entry('Adresse', joined(', ', ...addressLines(patient).slice(1)), { width: 140 })),
  ];
}

/** What the stamp doesn't say of the doctor. */
export const prescriberRows = ({ specialty_v2_text: specialty, fax, email }: PrintedDoctor): Printable =>
  !!(specialty || fax || email) && [
    section('Médecin prescripteur'),
    specialty && formRow(entry('Spécialité', specialty, { width: 140 })),
    (fax || email) && formRow(entry('Fax', fax, { width: 49 }), entry('E-mail', email, { width: 49 })),
  ];

/**
 * Either value is enough for the row, and both entries then appear: with a number but no date,
 * `dateText` receives null and works from an empty day.
 */
export const accidentRow = (row: {
  accident_number?: string | null;
  accident_date?: string | null;
}): Printable =>
  (row.accident_number || row.accident_date) &&
  formRow(
    entry('N° accident', row.accident_number, { width: 49 }),
    entry('Date accident', dateText(row.accident_date), { width: 49 }),
  );
