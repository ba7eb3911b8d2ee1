import { type Database, sql } from '../../core/database.ts';
import { atOnce } from './changes.ts';
import { type JournalledTable, keyText, tablesOf, valuesText } from './tables.ts';

/** For whom a database's writes are being recorded, while its triggers exist. */
interface Recording {
  personId: number | null;
}
const recording = new WeakMap<Database, Recording>();

/**
 * Runs a transaction and records every row that it changes, as it was and as it is now, under a person of an import. No
 * data function has to know. A function adds the person in the same transaction. What hooks and callbacks write after the commit isn't recorded.
 */
export function journalled<Result>(
  db: Database,
  personId: number | (() => number),
  write: () => Result,
): Result {
  const recorded = recording.get(db) ?? atOnce(prepareJournal(db));
  return db.transaction(() => {
    recorded.personId = typeof personId === 'number' ? personId : personId();
    try {
      return write();
    } finally {
      recorded.personId = null;
    }
  });
}

/** Belongs to the end of a run: until then, everybody's writes pay for the triggers. */
export function removeTriggers(db: Database): void {
  if (!recording.delete(db)) return;
  const triggers = db.all<{ name: string }>`
    SELECT name FROM temp.sqlite_master WHERE type = 'trigger' AND name GLOB 'import_journal_*'`;
  for (const { name } of triggers) db.script(`DROP TRIGGER temp.${name}`);
  db.script('PRAGMA recursive_triggers = OFF');
}

/** Can run before the first transaction of a run, so that nobody waits for all the triggers at once. */
export function* prepareJournal(db: Database): Generator<undefined, Recording> {
  const known = recording.get(db);
  if (known) return known;
  const recorded: Recording = { personId: null };
  db.connection.function('journal_person', () => recorded.personId);
  // Without it, the row that an INSERT OR REPLACE displaces isn't recorded.
  db.script('PRAGMA recursive_triggers = ON');
  const tables = db.transaction(() => tablesOf(db).map((table) => [table, idOf(db, table)] as const));
  for (const [table, id] of tables) {
    db.script(triggersOf(table, id));
    yield;
  }
  recording.set(db, recorded);
  return recorded;
}

function idOf(db: Database, { name, columns }: JournalledTable): number {
  const text = JSON.stringify(columns);
  db.run`INSERT OR IGNORE INTO import_journal_tables (name, columns) VALUES (${name}, ${text})`;
  return db.value<number>`SELECT id FROM import_journal_tables WHERE name = ${name} AND columns = ${text}`!;
}

/** The names come from the schema and are quoted. */
function triggersOf(table: JournalledTable, id: number): string {
  const trigger = (event: string, row: string, before: string, after: string) => `
    CREATE TEMP TRIGGER import_journal_${event}_${id} AFTER ${event} ON main.${sql.named(table.name).text}
    WHEN journal_person() IS NOT NULL
    BEGIN
      INSERT INTO import_journal (person_id, table_id, row_key, before, after)
      VALUES (journal_person(), ${id}, ${keyText(table, row)}, ${before}, ${after});
    END;`;
  const [before, after] = [valuesText(table.columns, 'OLD'), valuesText(table.columns, 'NEW')];
  return [
    trigger('INSERT', 'NEW', 'NULL', after),
    trigger('UPDATE', 'OLD', before, after),
    trigger('DELETE', 'OLD', before, 'NULL'),
  ].join('');
}
