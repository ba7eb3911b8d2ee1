import { dirname } from 'node:path';
import { Database, Sql, sql } from '../../core/database.ts';
import { Refusal } from '../../core/refusal.ts';
import { listNamedFiles } from '../named-files.ts';
import type {
  FoundExport,
  ImportChoices,
  ImportSource,
  SourceProblem,
  SourceTable,
  Staged,
} from '../source.ts';
import { requireRoom } from './room.ts';

const ROWS_BETWEEN_CHECKS = 50_000;
const everybody: ImportChoices = {
  ...{ ownerIds: [], practice: null, from: null, until: null, withInvoices: true, documentsFolder: null },
  own: { foreignRecords: true },
};
/** How many lines a problem names. */
const MOST_LINES = 10;

/** Of what a run reads beside the export's tables, such as `own_documents`. Raise it with each change of that. */
export const STAGED_FORMAT = 1;

type Report = (table: string, rows: number) => void;

/** Writes every table of an export into a new staging file. `report` gets the table and its rows so far. */
export const writeStagingFile = (
  file: string,
  source: ImportSource,
  found: FoundExport,
  report?: Report,
): Promise<void> => writeStagedTables(file, source, found, source.tables(found), report);

/** The same for tables that come from elsewhere. */
export async function writeStagedTables(
  file: string,
  source: ImportSource,
  found: Staged['found'],
  tables: AsyncIterable<SourceTable>,
  report: Report = () => {},
): Promise<void> {
  // A file that is cut off is thrown away whole, so it needs no journal.
  const db = new Database(file, { create: true, unsafe: true });
  try {
    db.script(`PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA cache_size = -64000;
      CREATE TABLE staged_export (source TEXT, found TEXT, owners TEXT, problems TEXT, format INTEGER);
      CREATE TABLE staged_tables (name TEXT PRIMARY KEY, columns TEXT, rows INTEGER)`);
    const unreadable: SourceProblem[] = [];
    for await (const table of tables) unreadable.push(...(await writeStagedTable(db, table, report)));
    const staged = { db, found };
    for await (const _ of source.prepare?.(staged) ?? []) report('', 0);
    listNamedFiles(db, source.namedFiles(staged), () => source.people(staged, everybody));
    report('', 0);
    const lists = [source.owners(staged), [...unreadable, ...source.problems(staged)]];
    const [owners, problems] = lists.map((list) => JSON.stringify(list));
    db.run`INSERT INTO staged_export VALUES (${source.key}, ${JSON.stringify(found)}, ${owners}, ${problems},
      ${STAGED_FORMAT})`;
  } finally {
    db.close();
  }
}

/** Returns what of the table can't be read. */
export async function writeStagedTable(
  db: Database,
  table: SourceTable,
  report: Report = () => {},
): Promise<SourceProblem[]> {
  // An empty file has no columns. It counts as missing, so that the user is told of a copy that failed.
  if (!table.columns.length) return [];
  const name = freeName(db, table.name);
  const columns = distinct(table.columns);
  const list = sql.join(columns.map(quoted), ', ');
  db.run`CREATE TABLE ${quoted(name)} (row_number INTEGER PRIMARY KEY, ${list})`;
  const insert = db.connection.prepare(
    `INSERT INTO ${quoted(name).text} (${list.text}) VALUES (${columns.map(() => '?').join()})`,
  );
  let rows = 0;
  db.script('BEGIN');
  const problem = { kind: 'unreadable-file' as const, table: table.name };
  try {
    for await (const row of table.rows) {
      // A row that is cut short ends in empty cells.
      insert.run(...columns.map((_, index) => storable(row[index] ?? null)));
      if (++rows % ROWS_BETWEEN_CHECKS) continue;
      requireRoom(dirname(db.file));
      report(name, rows);
    }
  } catch (error) {
    if (!table.isOptional || !isDamage(error)) throw error;
    db.script(`DROP TABLE ${quoted(name).text}; COMMIT`);
    return [{ ...problem, rows: 0 }];
  }
  db.run`INSERT INTO staged_tables VALUES (${name}, ${JSON.stringify(columns)}, ${rows})`;
  db.script('COMMIT');
  report(name, rows);
  const { lostCells = [], strayQuotes = [] } = table;
  const problems = Array.from(
    lostCells,
    ([column, lost]): SourceProblem => ({ ...problem, column, rows: lost }),
  );
  if (strayQuotes.length)
    problems.push({
      ...{ kind: 'stray-quote', table: table.name, rows: strayQuotes.length },
      lines: strayQuotes.slice(0, MOST_LINES),
    });
  return problems;
}

/** A drive that was pulled out is no damage: the next file couldn't be read either. */
const isDamage = (error: unknown): boolean =>
  error instanceof Refusal && ['import_damaged', 'import_memo_missing'].includes(error.code);

/** Quotes a name that stands in an export, and may be anything. */
export const quoted = (name: string): Sql => new Sql(`"${name.replaceAll('"', '""')}"`, []);

/** SQLite, and the copies that the journal keeps, end a text at its first NUL character. */
const storable = <Value>(value: Value): Value | string =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '') : value;

function freeName(db: Database, wanted: string): string {
  const clean = wanted.replaceAll('\0', '') || 'table';
  const name = /^(sqlite_|staged_|plan_|own_)/i.test(clean) ? `export_${clean}` : clean;
  const isTaken = db.value`SELECT 1 FROM sqlite_master WHERE name = ${name} COLLATE NOCASE`;
  return isTaken ? freeName(db, `${name}_2`) : name;
}

/** SQLite tells columns apart by their names, whatever their case. */
function distinct(names: readonly string[]): string[] {
  const taken = new Set(['row_number']);
  return names.map((given) => {
    let name = given.replaceAll('\0', '') || 'column';
    while (taken.has(name.toLowerCase())) name += '_2';
    taken.add(name.toLowerCase());
    return name;
  });
}
