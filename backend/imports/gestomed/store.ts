/*
 * Prepares the staged tables for reading and answers the questions that the other steps ask of
 * them. Preparation checks the keys, creates a view "own_…" for each table and then fills
 * own_activity with a count and a last day per patient and table. The lookups of rows, files and
 * last days read only these, so they work only after prepareGestomed has run to its end.
 */
import { importDay, recordId, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import { DELETED_COLUMN } from '../readers/record-table.ts';
import type { NamedFile, SourceProblem, Staged } from '../source.ts';
import { createOwnView, ownRows, recordsOfNobody, type StagedRow, stagedTables } from '../staged-rows.ts';
import { createOwnViews, missingKeys, refuseIncomplete, unknownParts, wordsOf } from '../table-layout.ts';
import {
  type DocumentTable,
  documentTables,
  type GestomedTable,
  gestomedLayout,
  gestomedTables,
  SETTINGS_FILE,
} from './layout.ts';

/** Gives every table of the layout a view of its own, and counts what there is of whom. */
export async function* prepareGestomed({ db }: Staged): AsyncGenerator<void> {
  const staged = new Map(stagedTables(db).map((table) => [table.name, table]));
  // The missing keys of all tables are gathered first, so an incomplete export is refused before
  // any view is made.
  refuseIncomplete(gestomedTables.flatMap((name) => missingKeys(staged.get(name), gestomedLayout[name])));
  yield* createOwnViews(db, gestomedLayout, (name) => staged.get(name));
  for (const [name, { file, day, title }] of Object.entries(documentTables)) {
    const table = staged.get(name);
    const isDeleted = sql.named(DELETED_COLUMN);
    // Only a table staged with the deletion mark gets its view replaced by one without deleted
    // rows, and a second view with just those. The others keep the view that createOwnViews made,
    // and have no "own_deleted_…" at all.
    if (!table?.columns.includes(DELETED_COLUMN)) continue;
    const { keys, columns } = gestomedLayout[name as DocumentTable];
    const shown = { keys: wordsOf(keys), columns: wordsOf(columns) };
    createOwnView(db, name, table, shown, sql`WHERE ${isDeleted} <> '1'`);
    createOwnView(
      db,
      `deleted_${name}`,
      table,
      { keys: shown.keys, columns: [file, day, title] },
      sql`WHERE ${isDeleted} = '1'`,
    );
  }
  // The statements of countActivity call this function by name, so it has to be registered on the
  // connection first.
  db.connection.function('import_day', (value) => importDay(value as string), { deterministic: true });
  countActivity(db);
}

function countActivity(db: Database): void {
  // Three rows of "ordonn" for patient 17 become one row with the count 3 and the latest ORD_DT.
  // Without a day column, as for the registers, the table adds nothing to the last known day:
  // dates inside the notes don't count. The names go into the SQL as plain text, so they must come
  // from the code and not from the data.
  const count = (table: GestomedTable, kind: string, day = 'NULL') => `INSERT INTO own_activity
    SELECT CLT_NO, NULL, '${table}', '${kind}', count(*), max(import_day(${day})) FROM own_${table} GROUP BY CLT_NO`;
  // Dropped and built anew, so that preparing twice doesn't count everything twice. The index
  // serves lastKnownDay, which asks for one patient at a time.
  db.script(`DROP TABLE IF EXISTS own_activity;
    CREATE TABLE own_activity (patient TEXT, owner TEXT, source TEXT, kind TEXT, count INTEGER, last TEXT);
    ${count('cltsuppl', 'fixed', 'LASTUPDT')};
    ${count('medicam', 'fixed')};
    ${count('rtfnotes', 'record')}; ${count('rtfn2', 'record')}; ${count('rtfn3', 'record')};
    ${count('ordonn', 'record', 'ORD_DT')};
    ${count('cltimage', 'document', 'IMG_DT')};
    ${count('document', 'document', 'DOC_DT')};
    ${count('patdoc', 'document', 'DDATE')};
    CREATE INDEX own_activity_patient ON own_activity (patient)`);
}

export function* gestomedFiles({ db }: Staged): Generator<NamedFile> {
  for (const [table, { file, day, title }] of Object.entries(documentTables))
    for (const isDeleted of [false, true]) {
      const view = isDeleted ? `own_deleted_${table}` : `own_${table}`;
      // The view of deleted rows exists only for tables with the mark; selecting from a missing
      // one would fail.
      if (!db.value`SELECT 1 FROM sqlite_master WHERE name = ${view}`) continue;
      const rows = db.all<
        Record<'patient' | 'name' | 'day' | 'title', string | null>
      >`SELECT CLT_NO AS patient,
        ${sql.named(file)} AS name, ${sql.named(day)} AS day, ${sql.named(title)} AS title FROM ${sql.named(view)}`;
      // The day and the title are passed on as they were staged; only the name goes through
      // valueText.
      for (const { patient, name, ...about } of rows)
        yield { patient, names: [valueText(name)], ...about, isDeleted };
    }
}

/** The latest day on which anything is known to have been noted about a patient. */
export const lastKnownDay = (db: Database, patient: string): string | null =>
  db.value<string | null>`SELECT max(last) FROM own_activity WHERE patient = ${patient}` ?? null;

/** A patient's rows of a table, in the order of the export. */
export const rowsOf = (db: Database, table: GestomedTable, patient: string): StagedRow[] =>
  ownRows(db, table, 'CLT_NO', patient);

/**
 * One of the two names is enough. A row with a valid number but neither name isn't listed as a
 * person.
 */
export const isPatient = ({ CLT_NO, NOM, PRENOM }: StagedRow): boolean =>
  recordId(CLT_NO) !== null && !!(NOM || PRENOM);

/** What the doctor calls a register, if he has named it. */
export const registerName = (db: Database, table: GestomedTable): string =>
  db.value<string>`SELECT value FROM "med.ini" WHERE setting = ${table} COLLATE NOCASE` ?? '';

/** What the layout doesn't know, and the records of nobody. */
export function gestomedProblems({ db }: Staged): SourceProblem[] {
  // The settings are staged as a table too, but have no entry in the layout to be compared with.
  const unknown = stagedTables(db)
    .filter(({ name }) => name !== SETTINGS_FILE)
    .flatMap((table) => unknownParts(db, table, gestomedLayout[table.name as GestomedTable]));
  return [
    ...unknown.filter(({ column }) => column !== DELETED_COLUMN),
    ...recordsOfNobody(db, 'clients', 'CLT_NO'),
  ];
}
