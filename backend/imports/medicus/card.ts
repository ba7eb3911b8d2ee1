import {
  capitalised,
  importAddress,
  importNumber,
  importPostalCode,
  importTitle,
} from '#shared/imports/card.ts';
import {
  birthDateOfCard,
  blockText,
  joinBlocks,
  joinLines,
  labelled,
  valueText,
} from '#shared/imports/values.ts';
import { compactMatricule, isGeneratedMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import type { PatientCard } from '../../patients/patients.ts';
import type { StagedRow } from '../staged-rows.ts';

/** With what the rows of other tables say of him. */
export function medicusCard(row: StagedRow, insurance: string | null | undefined): PatientCard {
  const matricule = compactMatricule(valueText(row.PAT_MAT));
  const sex = valueText(row.PAT_SEX).toUpperCase();
  const { postalCode, city } = splitLocality(valueText(row.PAT_LOC));
  const number = importNumber(matricule);
  const isMadeUp = number.noMatricule || isGeneratedMatricule(matricule);
  return {
    ...splitFullName(valueText(row.PAT_NOM)),
    ...number,
    // A prefix beside a contact is the contact's.
    title: importTitle(valueText(row.PAT_ASS) ? '' : row.PAT_FIX, sex),
    sex: sex === 'F' ? 'female' : sex === 'M' ? 'male' : null,
    // The program has no birth dates, and a child often stands under his mother's number.
    birthDate: isMadeUp ? birthDateOfCard(matricule, null) : null,
    ...importAddress(valueText(row.PAT_ADR)),
    postalCode,
    city,
    country: capitalised(valueText(row.PAT_PYS)),
    phone: valueText(row.PAT_MEP),
    email: valueText(row.PAT_EMAIL),
    insurance: valueText(insurance),
  };
}

/** "DE LA FONTAINE Jean-Pierre", "Dupont, Jean", "Dupont Jean": family names stand first, in capitals or before a comma. */
export function splitFullName(written: string): { surname: string; name: string } {
  const text = written.replace(/\s+/g, ' ').trim();
  const comma = text.indexOf(',');
  if (comma > 0) return { surname: text.slice(0, comma).trim(), name: text.slice(comma + 1).trim() };
  const words = text.split(' ');
  const isCapitals = (word: string) => word === word.toUpperCase() && word !== word.toLowerCase();
  const firstOther = words.findIndex((word) => !isCapitals(word));
  const leading = firstOther < 0 ? words.length : firstOther;
  const count = words.length < 2 ? words.length : Math.min(Math.max(leading, 1), words.length - 1);
  return { surname: words.slice(0, count).join(' '), name: words.slice(count).join(' ') };
}

/** "L-4000 Esch-sur-Alzette", "F-57100 Thionville". */
function splitLocality(text: string): { postalCode: string; city: string } {
  const [, code, city] = /^((?:\p{L}{1,3}[-\s])?\d{4,5})\s*(.*)$/su.exec(text) ?? [];
  return code ? { postalCode: importPostalCode(code), city: city! } : { postalCode: '', city: text };
}

/** What the program keeps of a patient beyond the fields of a card here. */
export function medicusMemo(
  row: StagedRow,
  { treatingDoctor, notes }: { treatingDoctor: string | null | undefined; notes: string },
): string {
  const contact = valueText(row.PAT_ASS);
  const written = valueText(row.PAT_MAT);
  const number = compactMatricule(written);
  const isLost = importNumber(number).noMatricule && !isPlaceholder(number);
  const lines = joinLines([
    contact && `Contact: ${[valueText(row.PAT_FIX), contact].filter(Boolean).join(' ')}`,
    treatingDoctor && `Médecin traitant: ${treatingDoctor}`,
    blockText(row.PAT_MES),
    labelled('Matricule noté dans SIMS Medicus', isLost ? written : ''),
  ]);
  return joinBlocks([lines, notes]);
}
