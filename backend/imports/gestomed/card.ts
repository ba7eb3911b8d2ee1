/*
 * Turns a patient's staged row into a card, and what the card has no field for into a memo.
 * `numberOf` decides for both whether MATRICULE holds a number: the card takes the number or the
 * mark that there is none, and the memo keeps the words written in its place.
 */
import {
  importAddress,
  importCountry,
  importNumber,
  importPhones,
  importPostalCode,
  importTitle,
} from '#shared/imports/card.ts';
import { birthDateOfCard, joinLines, textOrRtf, valueText } from '#shared/imports/values.ts';
import { compactMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import type { PatientCard } from '../../patients/patients.ts';
import type { StagedRow } from '../staged-rows.ts';

export function gestomedCard(row: StagedRow): PatientCard {
  const { matricule, noMatricule } = numberOf(row);
  // Street and box are joined by a comma, as in "Rue Haute, B.P. 12". Without a street "B.P. 12"
  // stands alone, and an empty box adds nothing.
  const address = [valueText(row.RUE), valueText(row.BP) && `B.P. ${valueText(row.BP)}`];
  return {
    name: valueText(row.PRENOM),
    surname: valueText(row.NOM),
    maidenName: valueText(row.NOM2),
    matricule,
    noMatricule,
    title: importTitle(row.TITRE, ''),
    birthDate: birthDateOfCard(matricule ?? '', row.DATE_NAISS),
    ...importAddress(address.filter(Boolean).join(', '), valueText(row.NO)),
    postalCode: importPostalCode(row.CODE_POST),
    city: valueText(row.LIEU),
    country: importCountry(row.CODE_POST),
    phone: importPhones([row.TEL, row.TELBUREAU]),
    email: valueText(row.EMAIL),
    insurance: valueText(row.CAISSE_MAL),
  };
}

const numberOf = ({ MATRICULE }: StagedRow) => importNumber(compactMatricule(valueText(MATRICULE)));

/** What stands in the place of the number, if it is none. */
export function writtenNumber(row: StagedRow): string | undefined {
  const written = valueText(row.MATRICULE);
  // A placeholder gives undefined like a real number does, so the memo mentions neither. "en
  // cours" is returned as it was written.
  return numberOf(row).noMatricule && !isPlaceholder(compactMatricule(written)) ? written : undefined;
}

/** What the program keeps of a patient beyond the fields of a card here. */
export function gestomedMemo(row: StagedRow, supplement: StagedRow | undefined): string {
  const insured = [row.ASSTITRE, row.ASSPRENOM, row.ASSNOM].map(valueText).filter(Boolean).join(' ');
  const insuredNumber = valueText(supplement?.ASS_MATR);
  const urgent = valueText(row.URGENTTXT);
  const secondInsurer = valueText(row.CAISSE_SUP);
  // An empty text stays empty, so that no label stands without its content.
  const labelled = (label: string, text: string) => text && `${label}: ${text}`;
  // "[X]" under URGENTTXT and "non" under CAISSE_SUP, in capitals or not, count as empty. An
  // insured person becomes "Léa Weber (123)", or "(123)" if just the number is known.
  return joinLines([
    labelled('Médecin traitant', valueText(supplement?.MEDTRAIT)),
    labelled('Assuré', `${insured}${insuredNumber && ` (${insuredNumber})`}`.trim()),
    labelled('Urgent', urgent === '[X]' ? '' : urgent),
    labelled('Caisse supplémentaire', /^non$/i.test(secondInsurer) ? '' : secondInsurer),
    textOrRtf(row.REMARQUES),
    textOrRtf(supplement?.TEXTMESS),
    labelled('Matricule noté dans Gestomed', writtenNumber(row) ?? ''),
  ]);
}
