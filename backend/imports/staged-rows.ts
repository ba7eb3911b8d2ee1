import { type Database, Sql, sql } from '../core/database.ts';
import { quoted } from './staging/staging-file.ts';

/** A row as texts by column. */
export type StagedRow = Record<string, string | null>;

/** A text inside a view, which can't have bound values. */
export const literal = (text: string): Sql => new Sql(`'${text.replaceAll("'", "''")}'`, []);

export interface StagedTable {
  name: string;
  columns: string[];
  rows: number;
}

/** The export's tables, in the order in which they came. */
export const stagedTables = (db: Database): StagedTable[] =>
  db.all<{ name: string; columns: string; rows: number }>`
    SELECT name, columns, rows FROM staged_tables ORDER BY rowid`.map((table) => ({
    ...table,
    columns: JSON.parse(table.columns) as string[],
  }));

/**
 * Creates the view "own_NAME" with exactly these columns, whatever the export has of them. A name that ends in "*"
 * stands for all columns that begin so. The keys get an index.
 */
export function createOwnView(
  db: Database,
  name: string,
  table: StagedTable | undefined,
  { keys, columns }: { keys: readonly string[]; columns: readonly string[] },
  condition: Sql = sql.none,
): void {
  const find = (column: string) =>
    table?.columns.find((found) => found.toLowerCase() === column.toLowerCase());
  const selected = [...keys, ...columns].flatMap((column) => {
    if (!column.endsWith('*')) {
      const found = find(column);
      return [sql`${found ? quoted(found) : sql`NULL`} AS ${quoted(column)}`];
    }
    const start = column.slice(0, -1).toLowerCase();
    return (table?.columns ?? [])
      .filter((found) => found.toLowerCase().startsWith(start))
      .map((found) => sql`${quoted(found)} AS ${quoted(found.toLowerCase())}`);
  });
  const list = sql.join(selected, ', ');
  // Without the table, the view has no rows.
  const from = table ? sql`FROM ${quoted(table.name)} ${condition}` : sql`WHERE 0`;
  const number = table ? sql`row_number` : sql`0 AS row_number`;
  db.script(`DROP VIEW IF EXISTS ${quoted(`own_${name}`).text};
    CREATE VIEW ${quoted(`own_${name}`).text} AS SELECT ${number.text}, ${list.text} ${from.text}`);
  if (!table) return;
  for (const key of keys) {
    const found = find(key);
    if (found)
      db.script(
        `CREATE INDEX IF NOT EXISTS ${quoted(`index ${table.name} ${found}`).text}
          ON ${quoted(table.name).text} (${quoted(found).text})`,
      );
  }
}
