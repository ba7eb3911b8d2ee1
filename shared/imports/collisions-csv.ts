/*
 * Writes the collisions as CSV text. The matricule is repeated for each person, so those who share
 * it stand in adjacent rows.
 */
import Papa from 'papaparse';
import { type Collision, countOf, personKinds } from './collisions.ts';

/**
 * The order must be that of the values below. The five columns from `consultation_data` to
 * `patient_memos` are filled by `personKinds`.
 */
const columns =
  'matricule,xml_personne,date_naissance,assurance,gecamed_id,medecin_premiere_consultation,dernier_incident,consultation_data,texts,fixed_data,files,patient_memos,fichiers_xml';

/** A line for each person, for a spreadsheet. */
export function collisionsCsv(collisions: readonly Collision[]): string {
  const lines = collisions.flatMap(({ matricule, people }) =>
    people.map((person) => [
      matricule,
      [person.lastName, person.firstName, person.maidenName].filter(Boolean).join(' '),
      person.birthday,
      person.insurance,
      person.gecamedId ?? '',
      person.firstPhysicianId ?? '',
      person.latestIncidentDate ?? '',
      ...personKinds.map((kind) => countOf(person, kind)),
      person.xmlFiles.join(' '),
    ]),
  );
  // A name must not become a spreadsheet's formula.
  return `\ufeff${columns}\n${Papa.unparse(lines, { newline: '\n', escapeFormulae: true })}`;
}
