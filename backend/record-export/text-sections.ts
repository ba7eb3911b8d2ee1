/*
 * Composes the text of the dossier as blocks, from which both the Word file and the PDF's HTML are
 * made. The functions get data that is already loaded and only select, order and format it. Empty
 * values are dropped on the way, and where nothing remains of personal data, fixed data,
 * consultations or files, a short note says so. The headings made here are of the second level, as
 * the section's own title is put above them by the caller.
 */
import { localDay, printedDay } from '#shared/dates.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { dateText } from '#shared/documents/pages/values.ts';
import { addressLines, doctorName, fullName, joined, type PrintedPatient } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import type { PatientAggregateFixedData, PatientFile } from '#shared/records/aggregate.ts';
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import {
  type Consultation,
  type ConsultationDataType,
  parseConsultationData,
} from '#shared/records/consultations.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { type MeasureKey, measures, measureWithUnit, parseMeasurements } from '#shared/records/measures.ts';
import type { DocumentText } from '../record/record.ts';
import { type DocxBlock, labelLine, note, paragraph } from './blocks.ts';

/* The bodies of the sections that are text. They are in French, like every printed document. */

const orNoData = (blocks: DocxBlock[]) => (blocks.length ? blocks : [note('Aucune donnée.')]);
/**
 * `||` also replaces an empty text, where `??` would leave a blank heading.
 */
const dateHeading = (date: string | null) => paragraph(dateText(date) || 'Sans date', { style: 'Heading2' });
/**
 * The flag wins over whatever number is stored. The empty text then makes the cover and the
 * personal table drop the line.
 */
const matriculeOf = (patient: PrintedPatient) =>
  patient.no_matricule ? '' : formatMatricule(patient.matricule);

export function coverBlocks({ patient, doctor }: PageContext): DocxBlock[] {
  const identity = [
    ['Matricule', matriculeOf(patient)],
    ['Date de naissance', printedDay(patient.birth_date)],
    ['Médecin', doctorName(doctor)],
    ['Exporté le', printedDay(localDay())],
  ].filter(([, value]) => value);
  return [
    paragraph(
      { text: 'Dossier médical', caps: true, letterSpacing: 3, size: 9, color: '555555' },
      { spaceBefore: 113, spaceAfter: 34 },
    ),
    paragraph(fullName(patient), { style: 'Title' }),
    ...identity.map((line) =>
      paragraph({ text: line.join(' : '), size: 10, color: '333333' }, { spaceAfter: 0, lineSpacing: 1.7 }),
    ),
  ];
}

/**
 * Any other value, or none, finds nothing here, and the row is left out of the table.
 */
const sexes: Record<string, string> = { male: 'Masculin', female: 'Féminin' };

export function personalBlocks(patient: PrintedPatient & { email?: string | null }): DocxBlock[] {
  // The rows appear in the order of these keys.
  const rows = Object.entries({
    Nom: patient.surname,
    'Nom de naissance': patient.maiden_name,
    Prénom: patient.name,
    Matricule: matriculeOf(patient),
    'Date de naissance': printedDay(patient.birth_date),
    Sexe: sexes[patient.sex ?? ''],
    Adresse: joined('\n', ...addressLines(patient).slice(1)),
    Téléphone: joined(', ', patient.phone, patient.additional_phone),
    'E-mail': patient.email,
    Profession: patient.profession,
    Assurance: patient.insurance,
  }).flatMap(([label, value]) => (value ? [[label, value]] : []));
  // Word refuses a table without rows.
  return orNoData(rows.length ? [{ type: 'table', variant: 'keyValue', columns: [42, 58], rows }] : []);
}

/** The record leaves the practice, so no colleague is named. */
export function fixedDataBlocks(
  { fixedData, chronicTreatmentLists, notesElsewhere = [] }: PatientAggregateFixedData,
  typeId: number,
): DocxBlock[] {
  const bullet = (text: string) => paragraph(text, { bullet: true });
  // A row of another type gives false and a blank one an empty text; both become [], which flatMap
  // removes. For type 4, the rows (4, " Asthme "), (4, " ") and (5, "Tabac") give just "Asthme".
  const texts = fixedData.flatMap((row) => (row.fixed_data_type_id === typeId && row.text?.trim()) || []);
  const lists = typeId === CHRONIC_TREATMENT_TYPE ? chronicTreatmentLists : [];
  // Notes about a colleague's data count as blocks, so "Aucune donnée." doesn't appear beside
  // them. An entry without `typeIds` couldn't be read and might concern any type, so its note is
  // shown under each.
  return orNoData([
    ...texts.map(bullet),
    ...lists.flatMap(({ name, lines }) => [
      ...(name?.trim()
        ? [paragraph({ text: name.trim(), bold: true }, { spaceBefore: 6, spaceAfter: 2 })]
        : []),
      ...chronicLineTexts(lines).map(bullet),
    ]),
    ...(notesElsewhere.some(({ typeIds }) => typeIds?.includes(typeId))
      ? [note('D’autres données sont notées chez un confrère du cabinet.')]
      : []),
    ...(notesElsewhere.some(({ typeIds }) => !typeIds)
      ? [note('Les données d’un confrère du cabinet n’ont pas pu être lues.')]
      : []),
  ]);
}

/**
 * Visits are sorted by the text of their date. One without a date counts as '' and comes last,
 * under "Sans date".
 */
export const consultationBlocks = (
  consultations: Consultation[],
  types: ConsultationDataType[],
): DocxBlock[] =>
  orNoData(
    buildConsultationDataRows(consultations, types).flatMap(({ date, rows }) => [
      dateHeading(date),
      ...rows.map(({ label, value }) => labelLine(`${label}:`, value)),
    ]),
  );

/** The visits that have a text of these types, newest first. */
const buildConsultationDataRows = (consultations: Consultation[], types: ConsultationDataType[]) =>
  [...consultations]
    .sort((one, other) => (other.created_at ?? '').localeCompare(one.created_at ?? ''))
    .map(({ created_at, data }) => ({
      date: created_at,
      rows: Object.entries(parseConsultationData(data)).flatMap(([typeId, text]) => {
        // The keys of the parsed data are type ids as text, hence `Number`. JavaScript lists such
        // keys in ascending order, so "3" comes before "12" whatever the types' positions. A type
        // that wasn't chosen isn't found, and its text is dropped below.
        const type = types.find(({ id }) => id === Number(typeId));
        // Health parameters are stored as one text of measurements, which must be parsed to be
        // readable. If it holds no known measure, the result is empty and the row disappears.
        const value = type?.is_health_parameters ? healthParametersText(text) : text.trim();
        return type && value ? [{ label: type.name, value }] : [];
      }),
    }))
    .filter(({ rows }) => rows.length);

/**
 * Gives only the names. The order in print is that of `measures`.
 */
const measureNames: Record<MeasureKey, string> = {
  sys: 'Tension systolique',
  dia: 'Tension diastolique',
  pou: 'Pouls',
  temp: 'Température',
  spo2: 'SpO2',
  waist: 'Tour de taille',
  tai: 'Taille',
  head: 'Périmètre crânien',
  poi: 'Poids',
  imc: 'IMC',
};

/**
 * Measures without a value are skipped, so a visit with only a pulse gives one entry and no comma.
 */
function healthParametersText(text: string): string {
  const values = parseMeasurements(text);
  return measures
    .flatMap(({ key, unit }) =>
      values[key] ? [`${measureNames[key]} ${measureWithUnit(values[key], unit)}`] : [],
    )
    .join(', ');
}

/** A text prescription or a letter, for Word. The PDF has it as it was printed. */
export const textBlocks = (date: string | null, { body, notes }: DocumentText): DocxBlock[] => [
  dateHeading(date),
  ...body.split(/\n{2,}/).map((each) => paragraph(each)),
  ...notes.flatMap(([label, value]) => (value ? [labelLine(label, value, { spaceBefore: 6 })] : [])),
];

/**
 * The early return avoids a table without rows, and also the closing note about an archive.
 */
export function fileBlocks(files: readonly PatientFile[]): DocxBlock[] {
  if (!files.length) return [note('Aucun fichier.')];
  // Each row needs four cells to match the header, so a missing name or type becomes an empty
  // text. A replaced file stays in the list, marked as such.
  const rows = files.map(({ name, type, title, description, created_at, is_replaced }) => [
    name ?? '',
    type?.toUpperCase() ?? '',
    joined('\n', is_replaced ? 'Remplacé' : '', title, description),
    dateText(created_at),
  ]);
  return [
    {
      type: 'table',
      variant: 'grid',
      columns: [35, 12, 33, 20],
      header: ['Nom', 'Type', 'Description', 'Date'],
      rows,
    },
    note("Les fichiers sont fournis dans l'archive ZIP associée.", { spaceBefore: 12 }),
  ];
}
