/*
 * Turns a laboratory report into plain data for display: four boxes for its head, and its sections
 * with the titles and columns that each has to show. labCards and layOutSections work
 * independently and leave their input unchanged. Both drop what is empty: the small helpers at the
 * end pass blank texts on, and card filters them out in one place.
 */
import { printedDay } from '../dates.ts';
import { personOfReport } from './person.ts';
import type { LabAddress, LabPerson, LabReport } from './report.ts';
import type { LabResultSection } from './sections.ts';

/** One of the boxes at the head of a report. Its texts are French in every language, like the report itself. */
export interface LabCard {
  title: string;
  name?: string;
  lines: string[];
}

export function labCards(
  report: LabReport,
): Record<'patient' | 'laboratory' | 'doctor' | 'examination', LabCard> {
  const { patient, laboratory, doctor } = report;
  // The name parts stand in only if the full name is missing. If both exist and differ, the parts
  // become the first line of the doctor's box.
  const doctorName = doctor.name ?? nameOf(doctor);
  const unnamed = personOfReport(report) ? 'Non indiqué' : 'Voir les noms au-dessus des résultats';
  return {
    patient: card('Patient', nameOf(patient), [
      !nameOf(patient) && unnamed,
      ...addressOf(patient),
      labelled('Tél', patient.phone),
    ]),
    laboratory: card('Laboratoire', laboratory.name, [
      labelled('Contact', nameOf(laboratory.contact)),
      ...addressOf(laboratory),
      labelled('Tél', laboratory.phone),
      laboratory.email,
      laboratory.contact.function,
    ]),
    doctor: card('Médecin', doctorName, [
      nameOf(doctor) !== doctorName && nameOf(doctor),
      ...addressOf(doctor),
    ]),
    examination: card('Examen', undefined, [
      labelled('Date', printedLabDate(report.examinationDate)),
      labelled('Prélèvement', printedLabDate(report.specimenDate)),
      labelled('Prescription', printedLabDate(report.prescriptionDate)),
      labelled('Référence', report.referenceNumber),
    ]),
  };
}

/**
 * The order here is the order of the columns. Each field must be a key of a result row, since
 * layOutSections looks it up there.
 */
const optionalColumns = [
  { field: 'value', title: 'Résultat' },
  { field: 'unit', title: 'Unité' },
  { field: 'referenceValue', title: 'Référence' },
  { field: 'precedingValue', title: 'Précédent' },
] as const;
export type LabColumn = (typeof optionalColumns)[number];

export interface LaidOutSection extends LabResultSection {
  /** The group titles that differ from the previous section's. */
  hierarchyToShow: string[];
  /** The columns after "Analyse" for which a row has something to show. */
  columns: LabColumn[];
}

export const layOutSections = (sections: readonly LabResultSection[]): LaidOutSection[] =>
  sections.map((section, index) => {
    const before = sections[index - 1]?.titleHierarchy ?? [];
    // After ["Sang", "Chimie"], the titles ["Sang", "Hématologie"] first differ at 1, so only
    // "Hématologie" is shown. From the first difference on, all titles are repeated, even one
    // equal to its predecessor, because it now stands under another parent. With no difference the
    // result is -1 and nothing is shown.
    const firstNew = section.titleHierarchy.findIndex((title, level) => title !== before[level]);
    return {
      ...section,
      hierarchyToShow: firstNew < 0 ? [] : section.titleHierarchy.slice(firstNew),
      // The alarm's mark stands in the value's column.
      columns: optionalColumns.filter(({ field }) =>
        section.results.some((row) => row[field] || (field === 'value' && row.isOutOfRange)),
      ),
    };
  });

/** "05/03/2026", or "05/03/2026 07:30". */
export function printedLabDate(date = ''): string {
  // A date without a time has no "T", so the time is undefined and words leaves it out.
  const [day, time] = date.split('T');
  return words(printedDay(day), time);
}

const card = (title: string, name: string | undefined, lines: (string | false | undefined)[]): LabCard => ({
  title,
  name,
  lines: lines.filter((line): line is string => Boolean(line)),
});
const words = (...texts: (string | undefined)[]) => texts.filter(Boolean).join(' ');
const nameOf = ({ lastName, firstName }: LabPerson) => words(lastName, firstName);
const addressOf = ({ street, zipCode, town }: LabAddress) => [street, words(zipCode, town)];
/**
 * A missing text is returned as it is, without its label, so that card can drop the line.
 */
const labelled = (label: string, text: string | undefined) => text && `${label}: ${text}`;
