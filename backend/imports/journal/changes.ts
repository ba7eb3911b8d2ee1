import type { Database, Sql } from '../../core/database.ts';
import { type JournalledTable, type RowKey, tablesOf } from './tables.ts';

/** What a run has made of one row, from the first to the last time that it wrote it. */
export interface RowChange {
  table: JournalledTable;
  key: RowKey;
  /** The values as SQL text, or null for a row that didn't exist. */
  before: string | null;
  after: string | null;
  /** The columns of `before`: an update of the application between two parts of a run may add some. */
  columnsBefore: readonly string[];
  /** The entry of the last time. */
  entry: number;
}

const PAGE = 500;

/** What a run has changed for a person, or between two entries. The row that was written last is the last. */
export function* readChanges(db: Database, which: Sql): Generator<undefined, RowChange[]> {
  const tables = journalledTables(db);
  const changes = new Map<string, RowChange>();
  for (let last = 0; ; yield) {
    const entries = db.all<Pick<RowChange, 'key' | 'before' | 'after' | 'entry'> & { tableId: number }>`
      SELECT id AS entry, table_id AS tableId, row_key AS key, before, after FROM import_journal
      WHERE ${which} AND id > ${last} ORDER BY id LIMIT ${PAGE}`;
    for (const { entry, tableId, key, before, after } of entries) {
      const table = tables.get(tableId)!;
      const row = `${table.name} ${key}`;
      const { before: first, columnsBefore } = changes.get(row) ?? { before, columnsBefore: table.columns };
      changes.delete(row);
      changes.set(row, { table, key, after, entry, before: first, columnsBefore });
    }
    if (entries.length < PAGE) break;
    last = entries.at(-1)!.entry;
  }
  return [...changes.values()].filter(({ before, after }) => before !== after);
}

/** The same at once, for a few rows. */
export const changesOf = (db: Database, which: Sql): RowChange[] => atOnce(readChanges(db, which));

export function atOnce<Result>(pieces: Generator<undefined, Result>): Result {
  for (;;) {
    const { done, value } = pieces.next();
    if (done) return value;
  }
}

const cache = new WeakMap<Database, Map<number, JournalledTable>>();

function journalledTables(db: Database): Map<number, JournalledTable> {
  const known = cache.get(db);
  const count = db.value<number>`SELECT count(*) FROM import_journal_tables`;
  if (known?.size === count) return known!;
  const keys = new Map(tablesOf(db).map(({ name, key }) => [name, key]));
  const tables = db.all<{ id: number; name: string; columns: string }>`SELECT * FROM import_journal_tables`;
  const read = new Map(
    tables.map(({ id, name, columns }) => [
      id,
      { name, columns: JSON.parse(columns) as string[], key: keys.get(name) ?? ['rowid'] },
    ]),
  );
  cache.set(db, read);
  return read;
}
