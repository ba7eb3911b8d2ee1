/*
 * Streams everything the import takes over for one patient, dropping what lies outside the chosen
 * period. mediproRecords finds the patient's row, then runs three sources one after the other: the
 * record tables through their converters, the permanent records and the older archive. While the
 * first two pass through the filter, their texts are collected by day in a shared map, which the
 * third receives to recognise what is already there. That order must stay, since the generators
 * are lazy and the map fills only as records are drawn.
 */
import { importDay, printed, recordId } from '#shared/imports/values.ts';
import type { Database } from '../../core/database.ts';
import { isInPeriod } from '../selection.ts';
import type { ImportChoices, ImportRecord, LeftOut, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { attachments, documentRecord, patientAttachments } from './documents.ts';
import { labReports } from './labs.ts';
import { oldRecords } from './old-archive.ts';
import {
  certificate,
  formPrescription,
  letter,
  medication,
  operativeReport,
  servicePrescription,
} from './papers.ts';
import { permanentRecords } from './permanent.ts';
import { selectionOf } from './selection.ts';
import { idColumn, type RecordTable, recordTables, rowsOf } from './store.ts';
import type { TemplateContext } from './template.ts';
import { mediproVisit } from './visits.ts';

type Converted = Iterable<ImportRecord | LeftOut>;

/** How the rows of each table become records. What is missing here belongs to the patient as a whole. */
const converters: Partial<
  Record<
    RecordTable,
    (
      db: Database,
      row: StagedRow,
      reference: string,
      context: TemplateContext,
      choices: ImportChoices,
    ) => Converted
  >
> = {
  // The comparison with true makes a choice that was never set count as no.
  consultation: (_db, row, reference, _context, { own }) =>
    mediproVisit(row, reference, own.implausibleMeasures === true),
  certificats: (db, row, reference, context) => certificate(db, row, context, reference),
  lettres: (db, row, reference, context) => letter(db, row, context, reference),
  prescriptions: (db, row, reference, context) => servicePrescription(db, row, context, reference),
  ordonnances: (db, row, reference, { patient }) => medication(db, row, patient, reference),
  formulaires: (_db, row, reference) => formPrescription(row, reference),
  // The written report comes first, and its attachments follow only if scanned documents are
  // wanted.
  *comptes_rendus(db, row, reference, _context, { own }) {
    yield* operativeReport(row, reference);
    if (!own.scannedDocuments) return;
    yield* attachments(db, 'comptes_rendus', row, importDay(row.date_creation), {
      title: 'Compte rendu opératoire',
      isTyped: false,
      text: '',
    });
  },
  // Unlike radio and cr_specialiste below, which give nothing without the scanned documents, a
  // biologie row is converted in any case and the choice is passed on.
  biologie: (db, row, reference, _context, { own }) =>
    documentRecord(db, 'biologie', row, reference, own.scannedDocuments === true),
  radio: (db, row, reference, _context, { own }) =>
    own.scannedDocuments ? documentRecord(db, 'radio', row, reference) : [],
  cr_specialiste: (db, row, reference, _context, { own }) =>
    own.scannedDocuments ? documentRecord(db, 'cr_specialiste', row, reference) : [],
};

/** What a record without any content is called in the report. */
const emptyNames: Readonly<Record<string, string>> = {
  consultation: 'Consultation',
  certificats: 'Certificat',
  lettres: 'Lettre',
  prescriptions: 'Prescription',
  ordonnances: 'Ordonnance',
  formulaires: 'Prescription',
  comptes_rendus: 'Compte rendu',
  biologie: 'Résultat de laboratoire',
  radio: 'Imagerie',
  cr_specialiste: 'Rapport de spécialiste',
};

export function* mediproRecords(db: Database, person: SourcePerson, choices: ImportChoices): Converted {
  const [patient] = rowsOf(db, 'patient', 'id_patients', person.reference);
  if (!patient) return;
  /** By day, to know again what the program before MediPro had too. */
  const known = new Map<string, string[]>();
  // Notes each record under its day before testing the period, so that the older archive is also
  // compared with records that are not yielded themselves. Left-out entries have no day to test
  // and pass straight through.
  const filtered = function* (records: Converted): Converted {
    for (const record of records) {
      if (record.kind !== 'left-out') {
        const day = record.at.slice(0, 10);
        known.set(day, [...(known.get(day) ?? []), textOf(record)]);
        if (isUndated(record) || isInPeriod(day, choices)) yield record;
      } else yield record;
    }
  };
  yield* filtered(recordsOf(db, patient, person, choices));
  // For a patient who is not the importer's own, only the records of the accepted authors come
  // over; the fixed texts, memos, chronic list and older archive stay behind.
  if (!person.isOwn) return;
  yield* filtered(permanentRecords(db, patient));
  yield* filtered(oldRecords(db, patient, known, choices.own.implausibleMeasures === true));
}

/** What belongs to the patient for good comes whatever the period is. */
const isUndated = ({ kind }: ImportRecord) =>
  kind === 'fixed-text' || kind === 'memo' || kind === 'chronic-list';

/**
 * The first form that fits wins: several texts joined by line breaks, else the single text, else
 * the title. A record with both a text and a title is thus known by its text alone.
 */
const textOf = (record: ImportRecord): string =>
  'texts' in record
    ? record.texts.map(({ text }) => text).join('\n')
    : 'text' in record
      ? record.text
      : 'title' in record
        ? (record.title ?? '')
        : '';

function* recordsOf(
  db: Database,
  patient: StagedRow,
  person: SourcePerson,
  choices: ImportChoices,
): Converted {
  const selection = selectionOf(db, choices);
  const takes = (author: string | null) => selection.takes(author, person.isOwn);
  // The order of the keys in converters is the order in which the tables are yielded.
  for (const [name, convert] of Object.entries(converters)) {
    const table = name as RecordTable;
    for (const row of rowsOf(db, table, 'PATIENT_ID_', person.reference)) {
      const author = recordId(row.DA_OWNER);
      // Rows by an author who is not taken are skipped before conversion, so they are not reported
      // as empty either.
      if (!takes(author)) continue;
      const owner = selection.users.find(({ id_users }) => id_users === author);
      // A row with the number 42 gives "lettres:42"; one without a usable number falls back on its
      // place in the table, as in "lettres:row 7", so that it still has a reference.
      const reference = `${table}:${recordId(row[idColumn(table)]) ?? `row ${row.row_number}`}`;
      let isEmpty = true;
      // Whatever the converter yields, even a left-out entry of its own, clears isEmpty, so a row
      // is not reported a second time below.
      for (const record of convert(db, row, reference, { patient, owner }, choices)) {
        isEmpty = false;
        yield record;
      }
      // Without the scanned documents, many a record has nothing left to say.
      if (isEmpty && choices.own.scannedDocuments) {
        // The first of the table's day columns that prints to something, as recordTables lists the
        // best one first.
        const day = recordTables[table].days.map((column) => printed(row[column])).find(Boolean);
        yield { kind: 'left-out', because: 'empty', what: [emptyNames[name], day].filter(Boolean).join(' ') };
      }
    }
  }
  // Attachments of the patient and laboratory reports are not rows of the tables above, so they
  // get the same test of the author handed to them.
  if (choices.own.scannedDocuments) yield* patientAttachments(db, person.reference, takes);
  yield* labReports(db, patient, takes);
}
