import { importDay, recordId, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import { DELETED_COLUMN } from '../readers/record-table.ts';
import type { SourceProblem, Staged } from '../source.ts';
import { ownRows, recordsOfNobody, type StagedRow, type StagedTable, stagedTables } from '../staged-rows.ts';
import { quoted } from '../staging/staging-file.ts';
import { missingKeys, refuseIncomplete, type TableLayout, unknownParts, wordsOf } from '../table-layout.ts';
import { type CommonTable, commonLayout, type DoctorTable, doctorLayout, expectedTables } from './layout.ts';
import { medicusTime } from './values.ts';

const commonTables = Object.keys(commonLayout) as CommonTable[];
const doctorTables = Object.keys(doctorLayout) as DoctorTable[];

/** "doc01/FACTURE" belongs to the folder "doc01"; the common tables have no folder in their names. */
const placeOf = ({ name }: StagedTable) => {
  const [table, folder = ''] = name.toLowerCase().split('/').toReversed();
  return { table: table!, folder };
};

/** Gives every table of the layout one of its own, over all doctors' folders, and counts what there is for whom. */
export async function* prepareMedicus({ db }: Staged): AsyncGenerator<void> {
  const staged = stagedTables(db).map((table) => ({ ...table, ...placeOf(table) }));
  const missing = staged.flatMap((table) => missingKeys(table, layoutOf(table)));
  // Without the cases, nobody could tell whose consultations these are.
  const rowsIn = (name: string) =>
    staged.some(({ table, folder, rows }) => table === name && !folder && rows);
  if ((rowsIn('dosm') || rowsIn('dosl')) && !rowsIn('dosierh')) missing.push('comm/dosierh');
  // Without their acts, invoices would look cancelled.
  for (const { table, folder, rows } of staged)
    if (
      table === 'facture' &&
      rows &&
      !staged.some((other) => other.table === 'visite' && other.folder === folder)
    )
      missing.push(`${folder}/visite`);
  refuseIncomplete(missing);

  // The same key is a number in one table and "000123" in another.
  db.connection.function('record_key', (value) => keyText(value as string), { deterministic: true });
  db.connection.function('import_day', (value) => importDay(value as string), { deterministic: true });
  db.connection.function('import_time', (value) => medicusTime(value as string), { deterministic: true });
  for (const name of [...commonTables, ...doctorTables]) {
    const isCommon = name in commonLayout;
    createOwnTable(
      db,
      name,
      staged.filter(({ table, folder }) => table === name && !folder === isCommon),
    );
    yield;
  }
  findVisits(db);
  yield;
  countActivity(db);
}

const layoutOf = ({ table, folder }: { table: string; folder: string }): TableLayout | undefined =>
  folder ? doctorLayout[table as DoctorTable] : commonLayout[table as CommonTable];

const keyText = (value: string | null): string | null => {
  const text = valueText(value);
  return /^0*$/.test(text) ? null : (recordId(text) ?? text);
};

function createOwnTable(
  db: Database,
  name: CommonTable | DoctorTable,
  parts: readonly (StagedTable & { folder: string })[],
): void {
  const layout: TableLayout = { ...commonLayout, ...doctorLayout }[name];
  const [keys, columns] = [wordsOf(layout.keys), wordsOf(layout.columns)];
  const own = quoted(`own_${name}`);
  const list = sql.join([...keys, ...columns].map(quoted), ', ');
  db.script(`DROP TABLE IF EXISTS ${own.text};
    CREATE TABLE ${own.text} (row_number INTEGER PRIMARY KEY, folder TEXT, is_deleted INTEGER, ${list.text})`);
  for (const part of parts) {
    const find = (column: string) =>
      part.columns.find((found) => found.toLowerCase() === column.toLowerCase());
    const cells = [...keys, ...columns].map((column) => {
      const found = find(column);
      if (!found) return sql`NULL`;
      return /_CLE$/.test(column) ? sql`record_key(${quoted(found)})` : sql`CAST(${quoted(found)} AS TEXT)`;
    });
    const isDeleted = find(DELETED_COLUMN) ? quoted(DELETED_COLUMN) : sql`0`;
    db.run`INSERT INTO ${own} (folder, is_deleted, ${list})
      SELECT ${part.folder}, ${isDeleted}, ${sql.join(cells, ', ')} FROM ${quoted(part.name)} ORDER BY row_number`;
  }
  for (const key of keys)
    db.script(`CREATE INDEX ${quoted(`own_${name}_${key}`).text} ON ${own.text} (${quoted(key).text})`);
}

/** So many listed cases may have the key of a patient who isn't theirs, while keys still tell whose a case is: 1 in 100. */
const STRANGE_KEYS = 0.01;

/**
 * A consultation is what a case has of one day and time. A case that is listed nowhere is the patient's of its key, unless
 * this practice numbers its cases on their own: then it is nobody's.
 */
function findVisits(db: Database): void {
  // A key may have been given again after its case was deleted.
  db.script(`DROP TABLE IF EXISTS own_cases;
    CREATE TABLE own_cases (dossier TEXT PRIMARY KEY, patient TEXT, title TEXT, is_deleted INTEGER);
    INSERT OR IGNORE INTO own_cases SELECT DOS_CLE, PAT_CLE, DOS_TXT, is_deleted FROM own_dosierh
      WHERE DOS_CLE IS NOT NULL ORDER BY is_deleted, row_number`);
  const { listed, strange } = db.get<Record<'listed' | 'strange', number>>`SELECT count(*) AS listed,
    total(patient IS NOT dossier AND dossier IN (SELECT PAT_CLE FROM own_patient)) AS strange FROM own_cases`!;
  const ofUnlisted = strange > listed * STRANGE_KEYS ? 'NULL' : 'DOS_CLE';
  db.script(`DROP TABLE IF EXISTS own_visits;
    CREATE TABLE own_visits (patient TEXT, dossier TEXT, day TEXT, time TEXT, is_deleted INTEGER);
    INSERT INTO own_visits SELECT iif(dossier IS NULL, ${ofUnlisted}, patient), DOS_CLE, import_day(DOS_DCRE) AS day,
        import_time(DOS_HCRE) AS time, coalesce(is_deleted, 0)
      FROM (SELECT DOS_CLE, DOS_DCRE, DOS_HCRE FROM own_dosm UNION SELECT DOS_CLE, DOS_DCRE, DOS_HCRE FROM own_dosl)
      LEFT JOIN own_cases ON dossier = DOS_CLE WHERE DOS_CLE IS NOT NULL GROUP BY DOS_CLE, day, time;
    CREATE INDEX own_visits_patient ON own_visits (patient)`);
}

function countActivity(db: Database): void {
  const record = (table: string, kind: string, day: string) => `INSERT INTO own_activity
    SELECT PAT_CLE, nullif(folder, ''), '${table}', '${kind}', count(*), max(import_day(${day}))
    FROM own_${table} WHERE NOT is_deleted GROUP BY PAT_CLE, folder`;
  db.script(`DROP TABLE IF EXISTS own_activity;
    CREATE TABLE own_activity (patient TEXT, owner TEXT, source TEXT, kind TEXT, count INTEGER, last TEXT);
    INSERT INTO own_activity SELECT patient, NULL, 'dosl', 'record', count(*), max(day) FROM own_visits
      WHERE NOT is_deleted GROUP BY patient;
    ${record('mvtordh', 'record', 'coalesce(ACC_DAT, DOS_DCRE)')};
    ${record('cerh', 'record', 'ACC_DAT')};
    ${record('docext', 'document', 'DOC_DCRE')};
    ${record('facture', 'invoice', 'FAC_DAT')};
    CREATE INDEX own_activity_patient ON own_activity (patient)`);
}

/** The rows that have this value in one of the table's keys, in the order of the export. */
export const rowsOf: (
  db: Database,
  table: CommonTable | DoctorTable,
  key: string,
  value: string | null,
) => StagedRow[] = ownRows;

/** What the layout doesn't know, what every practice has and this folder lacks, and the records of nobody. */
export function medicusProblems({ db }: Staged): SourceProblem[] {
  const staged = stagedTables(db).map((table) => ({ ...table, ...placeOf(table) }));
  const unknown = staged
    .flatMap((table) => unknownParts(db, table, layoutOf(table)))
    .filter(({ column }) => column !== DELETED_COLUMN);
  const missing = expectedTables
    .filter((name) => !staged.some(({ table, folder }) => table === name && !folder))
    .map((table): SourceProblem => ({ kind: 'missing-table', table, rows: 0 }));
  return [...missing, ...unknown, ...recordsOfNobody(db, 'patient', 'PAT_CLE')];
}
