/*
 * Lays out who a form is about and who signs it, as headed rows of labelled blanks. The patient,
 * doctor and certificate builders each describe their rows as plain objects, and `labelled` turns
 * these into form fields for `fieldBlocks`, using the label as both field name and state key.
 * `identityTooLong` tests names against the half-width room used for drawing, and the doctor's
 * stamp against its box, so that warnings can be given without rendering. The signing blocks close
 * a form.
 */
import { findCountry, isLuxembourgCountry } from '../../countries.ts';
import { type Text, text, verbatim } from '../../screen-text.ts';
import { fitStamp } from '../doctor-stamp.ts';
import { line } from '../forms/fields.ts';
import { html } from '../html.ts';
import {
  addressLines,
  joined,
  type PrintedDoctor,
  type PrintedPatient,
  recipientNameAndAddress,
} from '../people.ts';
import type { PageContext } from './context.ts';
import { type Block, block, fieldBlocks, type Rooms } from './field-blocks.ts';
import { boxes, isTooLong, signing, stampBox } from './plain-form.ts';
import { dateText, formalName, patientIdentifier, phonesOf } from './values.ts';

export function patientBlocks(patient: PrintedPatient): Block[] {
  const [surname, maidenName] = [joined('', patient.surname), joined('', patient.maiden_name)];
  // Case and accents don't count, so "Muller" and "MÜLLER" are one name and the marital blank
  // stays empty. With "Weber" as maiden name, WEBER is the birth name and MULLER the marital one.
  const isMarried = !!maidenName && maidenName.localeCompare(surname, 'fr', { sensitivity: 'base' }) !== 0;
  // The home country is left out of the address. A country that isn't found prints as it was
  // stored.
  const country = isLuxembourgCountry(patient.country)
    ? ''
    : (findCountry(patient.country)?.nameFr ?? patient.country);
  const rows = [
    {
      'Nom de naissance': (isMarried ? maidenName : surname).toUpperCase(),
      'Nom marital': isMarried ? surname.toUpperCase() : '',
    },
    {
      Prénom: patient.name,
      'Né(e) le, sexe': joined(
        ', ',
        dateText(patient.birth_date),
        { male: 'M', female: 'F' }[patient.sex ?? ''],
      ),
    },
    { Matricule: patient.no_matricule ? '' : digitsOf(patient.matricule), Caisse: patient.insurance },
    { Adresse: joined(', ', ...addressLines(patient).slice(1), country) },
    { Téléphone: phonesOf(patient), 'E-mail': patient.email },
  ];
  // Thirteen boxes are 54.6 mm wide, which still leaves room for the label in a half row.
  return labelled('Patient', rows, { Matricule: boxes(13) });
}

export function doctorBlocks(doctor: PrintedDoctor): Block[] {
  const rows = [
    {
      'Nom et prénom': joined(' ', doctor.surname, doctor.name),
      'Code médecin': digitsOf(doctor.code_prestataire),
    },
    { Adresse: recipientNameAndAddress(doctor).adresse },
    { 'Téléphone, fax': joined(', ', doctor.telephone, doctor.fax), 'E-mail': doctor.email },
  ];
  return labelled('Médecin', rows, { 'Code médecin': boxes(8) });
}

/** Names both on a certificate that may be handed on without the sheet before it. */
export function certifiedBlocks({ patient, doctor }: PageContext): Block[] {
  const [identifier, number] = patientIdentifier(patient);
  return labelled(
    'Personne examinée',
    [
      { 'Nom et prénom': formalName(patient), [identifier]: number },
      { Médecin: joined(' ', doctor.name, doctor.surname) },
    ],
    {},
  );
}

/**
 * The boxes take one character each, so separators are dropped. Null gives an empty text.
 */
const digitsOf = (value: unknown) => String(value ?? '').replace(/\D/g, '');

/**
 * Both leave 28 mm for the label: 88 - 58 - 2 in a half row and 180 - 150 - 2 in a whole one.
 */
const [HALF_BLANK, WHOLE_BLANK] = [58, 150];

export function identityTooLong({ patient, doctor }: Pick<PageContext, 'patient' | 'doctor'>): Text[] {
  const isCut = (name: string | null | undefined) => isTooLong(name, { width: HALF_BLANK });
  // Surnames are measured in capitals because they print so and take more width.
  const names = [patient.surname?.toUpperCase(), patient.maiden_name?.toUpperCase(), patient.name];
  return [
    names.some(isCut) && text('demandeRepriseProgressiveModal.dossierPatientNom', 'nom du patient'),
    isCut(joined(' ', doctor.surname, doctor.name)) &&
      text('demandeRepriseProgressiveModal.dossierMedecinNom', 'nom du médecin'),
    !fitStamp(doctor, stampBox).fits &&
      text('demandeRepriseProgressiveModal.dossierMedecinCachet', 'cachet du médecin'),
  ].filter((name) => name !== false);
}

/** Rows of one or two values under a heading. A blank has room for two small lines. */
function labelled(heading: string, rows: Record<string, string | null | undefined>[], rooms: Rooms): Block[] {
  // Each row is laid out by its own call, so the width of one row's fields has no effect on the
  // next and a sheet may break between rows.
  return rows.flatMap((row, index) => {
    const labels = Object.keys(row);
    const isHalf = labels.length > 1;
    const fields = labels.map((label, at) =>
      line(label, verbatim(label), { isHalf, heading: index || at ? undefined : verbatim(heading) }),
    );
    const state = Object.fromEntries(labels.map((label) => [label, row[label] ?? '']));
    return fieldBlocks(
      fields,
      state,
      Object.fromEntries(
        labels.map((label) => [label, rooms[label] ?? { width: isHalf ? HALF_BLANK : WHOLE_BLANK }]),
      ),
    );
  });
}

/** Pass the empty text to leave the date out. */
export const signingBlock = (day: string, context: PageContext): Block =>
  block(38, signing(day && `Date : ${dateText(day)}`, context));

export const personSigning = (caption: string): Block =>
  block(
    24,
    html`<div class="stamp small" style="height:16mm;margin:4mm 0 0 auto;font-size:7.5pt">${caption}</div>`,
  );
