import { importDay, valueText } from '#shared/imports/values.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { ownerOfReport } from '../lab-owner.ts';
import type { NamedFile, SourceProblem, Staged } from '../source.ts';
import { ownRows, recordsOfNobody, type StagedRow, stagedTables } from '../staged-rows.ts';
import { createOwnViews, missingKeys, refuseIncomplete, unknownParts } from '../table-layout.ts';
import { praxisCard } from './card.ts';
import { blobText, labXmlOf } from './contents.ts';
import { referencedFile, referencedPath } from './document-files.ts';
import { type PraxisTable, praxisLayout, praxisTables } from './layout.ts';

/** Gives every table of the layout a view, finds which rows share a file, and counts what each physician wrote for whom. */
export async function* preparePraxis({ db }: Staged): AsyncGenerator<void> {
  const staged = new Map(stagedTables(db).map((table) => [table.name.toLowerCase(), table]));
  const find = (name: string) => staged.get(name.toLowerCase());
  refuseIncomplete(praxisTables.flatMap((name) => missingKeys(find(name), praxisLayout[name])));
  yield* createOwnViews(db, praxisLayout, find);
  const register = (name: string, run: (value: unknown) => string | number | null) =>
    db.connection.function(name, (value) => run(value), { deterministic: true });
  register('import_day', (value) => importDay(value as string));
  register('digits_of', (value) =>
    valueText(value as string)
      .replace(/\D/g, '')
      .replace(/^0+$/, ''),
  );
  register('file_in', (value) => referencedFile(blobText(value as Uint8Array)));
  register('path_in', (value) => referencedPath(blobText(value as Uint8Array)));
  register('is_lab', (value) => Number(labXmlOf(value as Uint8Array) !== null));
  yield* placeLabReports(db);
  placeDocuments(db);
  yield;
  countCnsPayments(db);
  yield;
  yield* countActivity(db);
}

/** A report without a patient belongs to the one who has its number, unless it names somebody else. */
async function* placeLabReports(db: Database): AsyncGenerator<void> {
  db.script(`DROP TABLE IF EXISTS own_numbers; DROP TABLE IF EXISTS own_lab_patients;
    CREATE TABLE own_numbers AS SELECT digits_of(MATRICULE) AS number, min(row_number) AS card FROM own_Patients
      WHERE digits_of(MATRICULE) <> '' AND PATCODE IS NOT NULL GROUP BY 1, PATCODE;
    CREATE INDEX own_numbers_number ON own_numbers (number);
    CREATE TABLE own_lab_patients (row INTEGER PRIMARY KEY, patient TEXT);
    INSERT INTO own_lab_patients SELECT row_number, REFPAT FROM own_Labo;
    CREATE INDEX own_lab_patients_patient ON own_lab_patients (patient)`);
  const reports = db.all<{ row: number; number: string }>`
    SELECT row_number AS row, digits_of(MATRICULE) AS number FROM own_Labo WHERE REFPAT IS NULL`;
  for (const [index, { row, number }] of reports.entries()) {
    if (index % REPORTS_AT_ONCE === 0) yield;
    const cards = db.all<StagedRow>`SELECT patient.* FROM own_numbers
      JOIN own_Patients AS patient ON row_number = card WHERE number = ${number}`;
    if (!cards.length) continue;
    const people = cards.map((card) => ({ reference: card.PATCODE!, card: praxisCard(card) }));
    const xml = labXmlOf(db.value<Uint8Array>`SELECT XML FROM own_Labo WHERE row_number = ${row}`);
    db.run`UPDATE own_lab_patients SET patient = ${await ownerOfReport(xml, people)} WHERE row = ${row}`;
  }
  yield;
}

const REPORTS_AT_ONCE = 100;

/**
 * A file belongs to the first row that names it; under the same name in another folder lies another one. The PDF of a
 * laboratory's report stands in a row of its own, beside the one with the XML.
 */
function placeDocuments(db: Database): void {
  db.script(`DROP TABLE IF EXISTS own_file_rows; DROP TABLE IF EXISTS own_files; DROP TABLE IF EXISTS own_lab_files;
    CREATE TABLE own_file_rows AS SELECT row_number AS row, REFPAT AS patient, file_in(DSFDATA) AS file,
      path_in(DSFDATA) AS path, TITLE AS title, DSFDATE AS day FROM own_Dsf
      WHERE REFPAT IN (SELECT PATCODE FROM own_Patients) AND file_in(DSFDATA) IS NOT NULL;
    CREATE TABLE own_files AS SELECT file, path, min(row) AS row FROM own_file_rows GROUP BY 1, 2;
    CREATE INDEX own_files_file ON own_files (file);
    CREATE TABLE own_lab_files AS SELECT lab.row AS lab, pdf.row_number AS pdf, path_in(pdf.DSFDATA) AS file
      FROM (SELECT min(row_number) AS row, REFMDS, REFPAT FROM own_Dsf
        WHERE upper(CLASSDSF) = 'LAB' AND REFMDS <> '' AND is_lab(DSFDATA) GROUP BY REFMDS, REFPAT) AS lab
      JOIN own_Dsf AS pdf ON pdf.REFPAT = lab.REFPAT AND pdf.REFMDS = lab.REFMDS
      WHERE upper(pdf.CLASSDSF) = 'PDF' AND CAST(pdf.SERIAL AS INTEGER) = 1 AND file_in(pdf.DSFDATA) IS NOT NULL;
    CREATE INDEX own_lab_files_lab ON own_lab_files (lab); CREATE INDEX own_lab_files_pdf ON own_lab_files (pdf)`);
}

/** Only a folder tells documents of one name apart. */
export const praxisFiles = ({ db }: Staged): NamedFile[] =>
  db.all<
    Record<'patient' | 'path' | 'title' | 'day', string>
  >`SELECT patient, path, title, day FROM own_file_rows
    WHERE path <> file`.map(({ path, ...row }) => ({ ...row, names: [path] }));

/** Reading all payments during the run would hold up everybody. */
function countCnsPayments(db: Database): void {
  db.script(`DROP TABLE IF EXISTS own_cns_banks;
    CREATE TABLE own_cns_banks AS SELECT REFDOC AS physician, upper(trim(PAYBANK)) AS bank, count(*) AS payments
      FROM own_Payment AS payment JOIN own_Invoice AS invoice ON invoice.INVNUMBER = payment.INVNUMBER
      WHERE upper(trim(REL)) = 'PID' AND trim(PAYBANK) <> '' GROUP BY 1, 2`);
}

/** The tables whose rows belong to a patient and to a physician, with the columns of their day. */
const recordTables = {
  Mds: { kind: 'record', days: ['MDSDATEE'] },
  Dsf: { kind: 'document', days: ['DSFDATE'] },
  Labo: { kind: 'document', days: ['DATERECEIVED', 'DATECREATED'] },
  Scan: { kind: 'document', days: ['DATEDSF'] },
  Invoice: { kind: 'invoice', days: ['INVDATE'] },
} as const;

function* countActivity(db: Database): Generator<void> {
  db.script(`DROP TABLE IF EXISTS own_activity;
    CREATE TABLE own_activity (patient TEXT, owner TEXT, source TEXT, kind TEXT, count INTEGER, last TEXT)`);
  for (const [table, { kind, days }] of Object.entries(recordTables)) {
    const day = sql.join([...days.map((column) => sql`import_day(${sql.named(column)})`), sql`NULL`], ', ');
    const patient =
      table === 'Labo' ? sql`(SELECT patient FROM own_lab_patients WHERE row = row_number)` : sql`REFPAT`;
    db.run`INSERT INTO own_activity SELECT patient, ${ownerOf(kind === 'invoice')}, ${table}, ${kind}, count(*), max(day)
      FROM (SELECT ${patient} AS patient, REFDOC AS author, coalesce(${day}) AS day FROM ${sql.named(`own_${table}`)})
      GROUP BY 1, 2`;
    yield;
  }
  db.script('CREATE INDEX own_activity_patient ON own_activity (patient)');
}

/**
 * For whom a record counts: its author, else the patient's physician. What was written for somebody without a physician
 * belongs to him alone, but an invoice always to its issuer.
 */
function ownerOf(isInvoice: boolean): Sql {
  const physician = sql`(SELECT REFDOC FROM own_Patients WHERE PATCODE = patient)`;
  return isInvoice ? sql`author` : sql`iif(${physician} IS NULL, NULL, coalesce(author, ${physician}))`;
}

export const rowsOf: (db: Database, table: PraxisTable, key: string, value: string | null) => StagedRow[] =
  ownRows;

/** What the layout doesn't know, tables that are missing, and the records of people whom the export lacks. */
export function praxisProblems({ db }: Staged): SourceProblem[] {
  const tables = stagedTables(db);
  const unknown = tables.flatMap((staged) => {
    const table = tableCalled(staged.name);
    return unknownParts(db, staged, table && praxisLayout[table]);
  });
  const missing = praxisTables
    .filter((table) => !tables.some(({ name }) => tableCalled(name) === table))
    .map((table): SourceProblem => ({ kind: 'missing-table', table, rows: 0 }));
  return [...missing, ...unknown, ...recordsOfNobody(db, 'Patients', 'PATCODE')];
}

const tableCalled = (name: string): PraxisTable | undefined =>
  praxisTables.find((table) => table.toLowerCase() === name.toLowerCase());
