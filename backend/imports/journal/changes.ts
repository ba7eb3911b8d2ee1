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

/** What a run has changed for a person, or between two entries. The row that was written last is the last. */
export function changesOf(db: Database, which: Sql): RowChange[] {
  const tables = journalledTables(db);
  const entries = db.all<Pick<RowChange, 'key' | 'before' | 'after' | 'entry'> & { tableId: number }>`
    SELECT id AS entry, table_id AS tableId, row_key AS key, before, after FROM import_journal
    WHERE ${which} ORDER BY id`;
  const changes = new Map<string, RowChange>();
  for (const { entry, tableId, key, before, after } of entries) {
    const table = tables.get(tableId)!;
    const row = `${table.name} ${key}`;
    const first = changes.get(row) ?? { before, columnsBefore: table.columns };
    changes.delete(row);
    changes.set(row, {
      table,
      key,
      after,
      entry,
      before: first.before,
      columnsBefore: first.columnsBefore,
    });
  }
  return [...changes.values()].filter(({ before, after }) => before !== after);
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
