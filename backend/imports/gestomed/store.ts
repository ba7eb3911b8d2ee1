import { importDay, recordId } from '#shared/imports/values.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { SourceProblem, Staged } from '../source.ts';
import {
  createOwnView,
  ownRows,
  recordsOfNobody,
  type StagedRow,
  stagedTables,
  unknownColumns,
} from '../staged-rows.ts';
import { type GestomedTable, gestomedLayout, gestomedTables, SETTINGS_FILE } from './layout.ts';

const words = (text: string) => text.split(/\s+/).filter(Boolean);

/** Gives every table of the layout a view of its own, and counts what there is of whom. */
export async function* prepareGestomed({ db }: Staged): AsyncGenerator<void> {
  const staged = new Map(stagedTables(db).map((table) => [table.name, table]));
  const missing = gestomedTables.flatMap((name) => {
    const columns = staged.get(name)?.columns.map((column) => column.toUpperCase());
    return columns ? words(gestomedLayout[name].keys).filter((key) => !columns.includes(key)) : [];
  });
  if (missing.length) refuse('import_incomplete', { missing: missing.join(', ') });
  for (const name of gestomedTables) {
    const { keys, columns } = gestomedLayout[name];
    createOwnView(db, name, staged.get(name), { keys: words(keys), columns: words(columns) });
    yield;
  }
  db.connection.function('import_day', (value) => importDay(value as string), { deterministic: true });
  countActivity(db);
}

function countActivity(db: Database): void {
  const count = (table: GestomedTable, kind: string, day = 'NULL') => `INSERT INTO own_activity
    SELECT CLT_NO, NULL, '${table}', '${kind}', count(*), max(import_day(${day})) FROM own_${table} GROUP BY CLT_NO`;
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

/** The latest day on which anything is known to have been noted about a patient. */
export const lastKnownDay = (db: Database, patient: string): string | null =>
  db.value<string | null>`SELECT max(last) FROM own_activity WHERE patient = ${patient}` ?? null;

/** A patient's rows of a table, in the order of the export. */
export const rowsOf = (db: Database, table: GestomedTable, patient: string): StagedRow[] =>
  ownRows(db, table, 'CLT_NO', patient);

export const isPatient = ({ CLT_NO, NOM, PRENOM }: StagedRow): boolean =>
  recordId(CLT_NO) !== null && !!(NOM || PRENOM);

/** What the doctor calls a register, if he has named it. */
export const registerName = (db: Database, table: GestomedTable): string =>
  db.value<string>`SELECT value FROM "med.ini" WHERE setting = ${table} COLLATE NOCASE` ?? '';

/** What the layout doesn't know, and the records of nobody. */
export function gestomedProblems({ db }: Staged): SourceProblem[] {
  const unknown = stagedTables(db).flatMap((table): SourceProblem[] => {
    if (!table.rows || table.name === SETTINGS_FILE) return [];
    const layout = gestomedLayout[table.name as GestomedTable];
    if (!layout) return [{ kind: 'unknown-table', table: table.name, rows: table.rows }];
    const known = words(`${layout.keys} ${layout.columns}`);
    return unknownColumns(db, table, (column) => known.includes(column.toUpperCase()));
  });
  return [...unknown, ...recordsOfNobody(db, 'clients', 'CLT_NO')];
}
