import { type Database, Sql, sql } from '../../core/database.ts';

/** A table of a doctor's database, as the journal records its rows. */
export interface JournalledTable {
  name: string;
  columns: readonly string[];
  /** What identifies a row. Without a primary key, its rowid. */
  key: readonly string[];
}

/** No content: what waits to be sent, copies of the online agenda, and the journal itself. */
const leftOut =
  /^(sqlite_|import_(runs|people|journal)|outbox$|calendar_copy_|created_once$|migrations$|version_history$)/;

/** The schema stays the same as long as a database is open. */
const known = new WeakMap<Database, JournalledTable[]>();

export function tablesOf(db: Database): JournalledTable[] {
  const tables = known.get(db) ?? readTables(db);
  known.set(db, tables);
  return tables;
}

function readTables(db: Database): JournalledTable[] {
  const columns = db.all<{ table: string; column: string; pk: number }>`
    SELECT tables.name AS "table", columns.name AS "column", columns.pk
    FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`;
  return [...Map.groupBy(columns, ({ table }) => table)]
    .filter(([name]) => !leftOut.test(name))
    .map(([name, its]) => {
      const key = its.filter(({ pk }) => pk).sort((one, other) => one.pk - other.pk);
      return {
        name,
        columns: its.map(({ column }) => column),
        key: key.length ? key.map(({ column }) => column) : ['rowid'],
      };
    });
}

const quoted = (name: string): string => sql.named(name).text;

/** A row's primary key: the value itself, or for several columns their values as SQL text. */
export type RowKey = string | number;

/** An expression for a row's values as SQL text: `12,'Anna',NULL`. */
export const valuesText = (columns: readonly string[], row: string): string =>
  columns.map((column) => `quote(${row}.${quoted(column)})`).join("||','||");

/** An expression for a row's `RowKey`. */
export const keyText = ({ key }: Pick<JournalledTable, 'key'>, row: string): string =>
  key.length === 1 ? `${row}.${quoted(key[0]!)}` : valuesText(key, row);

/** A condition on a row's key, as part of a statement's text: rows are written back as they stand in the journal. */
export function keyIs({ key: columns }: Pick<JournalledTable, 'key'>, key: RowKey): string {
  if (columns.length > 1) return `(${columns.map(quoted)}) = (${key})`;
  return `${quoted(columns[0]!)} = ${typeof key === 'number' ? key : `'${key.replaceAll("'", "''")}'`}`;
}

/** Returns the present values of the rows that still exist, as SQL text. */
export function readRows(db: Database, table: JournalledTable, keys: readonly RowKey[]): Map<RowKey, string> {
  const [name, text, key] = [
    sql.named(table.name),
    new Sql(valuesText(table.columns, 'stored'), []),
    new Sql(keyText(table, 'stored'), []),
  ];
  const rows =
    table.key.length > 1
      ? keys.flatMap(
          (each) => db.all<{ key: RowKey; text: string }>`
        SELECT ${key} AS key, ${text} AS text FROM ${name} AS stored WHERE ${new Sql(keyIs(table, each), [])}`,
        )
      : db.all<{ key: RowKey; text: string }>`
        SELECT ${key} AS key, ${text} AS text FROM ${name} AS stored WHERE ${key} IN ${sql.list(keys)}`;
  return new Map(rows.map((row) => [row.key, row.text]));
}
