import { importDay, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import type { NamedFile, SourceProblem, Staged } from '../source.ts';
import { ownRows, recordsOfNobody, type StagedRow, stagedTables } from '../staged-rows.ts';
import { quoted } from '../staging/staging-file.ts';
import { createOwnViews, missingKeys, refuseIncomplete, unknownParts, wordsOf } from '../table-layout.ts';
import { type GecamedTable, gecamedLayout, gecamedTables, labValueTables, requiredTables } from './layout.ts';
import type { PatientFile } from './tables.ts';

/** Gives every table of the layout a view or table of its own, and counts what each physician wrote for whom. */
export async function* prepareGecamed(staged: Staged): AsyncGenerator<void> {
  if (staged.found.form === 'xml') yield* takeApartFiles(staged.db);
  else yield* createViews(staged.db);
  countActivity(staged.db);
}

/** A dump names the schema before the table. */
const tableName = (name: string) => name.toLowerCase().split('.').at(-1)!;

/** The export's tables, by the names of the layout, without those of the lab values that lack a key. */
function tablesOf(db: Database) {
  const staged = new Map(stagedTables(db).map((table) => [tableName(table.name), table]));
  for (const name of labValueTables)
    if (missingKeys(staged.get(name), gecamedLayout[name]).length) staged.delete(name);
  return staged;
}

function* createViews(db: Database): Generator<void> {
  const staged = tablesOf(db);
  refuseIncomplete([
    ...requiredTables.filter((name) => !staged.has(name)),
    ...gecamedTables.flatMap((name) => missingKeys(staged.get(name), gecamedLayout[name])),
  ]);
  yield* createOwnViews(db, gecamedLayout, (name) => staged.get(name));
}

async function* takeApartFiles(db: Database): AsyncGenerator<void> {
  const { takeApart } = await import('./tables.ts');
  db.script('DROP TABLE IF EXISTS own_unreadable_files; CREATE TABLE own_unreadable_files (name TEXT)');
  for (const table of gecamedTables) {
    const { keys, columns } = gecamedLayout[table];
    const names = wordsOf(`${keys} ${columns} xml_file`);
    db.script(`DROP TABLE IF EXISTS ${quoted(`own_${table}`).text};
      CREATE TABLE ${quoted(`own_${table}`).text} (row_number INTEGER PRIMARY KEY, ${names.map((name) => quoted(name).text).join()})`);
    for (const key of wordsOf(keys)) db.script(`CREATE INDEX own_${table}_${key} ON own_${table} (${key})`);
  }
  const physicians = new Set<string>();
  let after = 0;
  for (;;) {
    const files = db.all<{ row_number: number; name: string; xml: string }>`
      SELECT row_number, name, xml FROM xml_files WHERE row_number > ${after} ORDER BY row_number LIMIT 50`;
    if (!files.length) return;
    db.transaction(() => {
      for (const { name, xml } of files) addRows(db, name, () => takeApart(xml), physicians);
    });
    after = files.at(-1)!.row_number;
    yield;
  }
}

function addRows(db: Database, name: string, read: () => PatientFile, physicians: Set<string>): void {
  let tables: PatientFile;
  try {
    tables = read();
  } catch {
    db.run`INSERT INTO own_unreadable_files VALUES (${name})`;
    return;
  }
  for (const table of gecamedTables) {
    const { keys, columns } = gecamedLayout[table];
    const known = wordsOf(`${keys} ${columns}`);
    for (const row of tables[table]) {
      // Every file repeats the practice's physicians.
      if (table === 'physician' && (!row.id || physicians.has(row.id))) continue;
      if (table === 'physician') physicians.add(row.id!);
      const values = known.filter((column) => row[column]).map((column) => [column, row[column]!] as const);
      db.run`INSERT INTO ${sql.named(`own_${table}`)}
        (${sql.join([...values.map(([column]) => sql.named(column)), sql`xml_file`], ', ')})
        VALUES (${sql.join([...values.map(([, value]) => sql`${value}`), sql`${name}`], ', ')})`;
    }
  }
}

function countActivity(db: Database): void {
  db.connection.function('import_day', (value) => importDay(value as string), { deterministic: true });
  db.script(`DROP TABLE IF EXISTS own_activity;
    CREATE TABLE own_activity (patient TEXT, owner TEXT, source TEXT, kind TEXT, count INTEGER, first TEXT, last TEXT);
    INSERT INTO own_activity SELECT patient_id, physician_id, 'incident', 'record', count(*),
      min(import_day(incident_date)), max(import_day(incident_date)) FROM own_incident GROUP BY patient_id, physician_id;
    INSERT INTO own_activity SELECT patient_id, coalesce(prescription.physician_id, incident.physician_id), 'prescription',
      'record', count(*), min(import_day(prescription_date)), max(import_day(prescription_date))
      FROM own_prescription AS prescription JOIN own_incident AS incident ON incident.id = incident_id GROUP BY 1, 2;
    INSERT INTO own_activity SELECT patient_id, physician_id, 'incident_entry', 'document', count(*), min(import_day(created)),
      max(import_day(created)) FROM own_incident_entry AS entry JOIN own_incident AS incident ON incident.id = incident_id
      WHERE file_name <> '' GROUP BY 1, 2;
    INSERT INTO own_activity SELECT patient_id, physician_id, 'laboratory_result', 'document', count(*),
      min(import_day(downloaded)), max(import_day(downloaded)) FROM own_laboratory_result GROUP BY 1, 2;
    INSERT INTO own_activity SELECT patient_id, physician_id, 'invoice', 'invoice', count(*), min(import_day(created)),
      max(import_day(created)) FROM own_invoice GROUP BY 1, 2;
    CREATE INDEX own_activity_patient ON own_activity (patient)`);
}

/** The documents of a patient's XML file lie in the ZIP file beside it. */
export function* gecamedFiles({ db, found }: Staged): Generator<NamedFile> {
  if (found.form === 'xml') {
    const patients = new Map(
      db.all<StagedRow>`SELECT xml_file, id FROM own_patient`.map(({ xml_file, id }) => [xml_file, id]),
    );
    for (const { name } of db.all<{ name: string }>`SELECT name FROM xml_files`)
      yield { patient: patients.get(name) ?? null, names: [], archive: name.replace(/\.xml$/i, '') };
  }
  const named = db.all<Record<'patient' | 'stored' | 'original', string | null>>`
    SELECT patient_id AS patient, file_name AS stored, original_name AS original
    FROM own_incident_entry JOIN own_incident AS incident ON incident.id = incident_id WHERE file_name <> ''
    UNION ALL SELECT patient_id, file_name, NULL FROM own_laboratory_result WHERE file_name <> ''`;
  for (const { patient, stored, original } of named)
    yield { patient, names: [valueText(stored), valueText(original)] };
}

export const rowsOf: (db: Database, table: GecamedTable, key: string, value: string | null) => StagedRow[] =
  ownRows;

/** What the layout doesn't know, files that can't be read, and the records of people whom the export lacks. */
export function gecamedProblems({ db, found }: Staged): SourceProblem[] {
  const known = tablesOf(db);
  const layoutOf = (name: string) => (known.has(name) ? gecamedLayout[name as GecamedTable] : undefined);
  const unknown =
    found.form === 'xml'
      ? []
      : stagedTables(db).flatMap((table) => unknownParts(db, table, layoutOf(tableName(table.name))));
  const unreadable =
    found.form === 'xml'
      ? db.all<{ name: string }>`SELECT name FROM own_unreadable_files`.map(({ name }) => ({
          kind: 'unreadable-file' as const,
          table: name,
          rows: 1,
        }))
      : [];
  return [...unknown, ...unreadable, ...recordsOfNobody(db, 'patient', 'id')];
}
