import { type Database, Sql, sql } from '../core/database.ts';
import type { SourceProblem } from './source.ts';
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

/** The rows of an own view that have this value in one of its keys, in the order of the export. */
export const ownRows = (db: Database, view: string, key: string, value: string | null): StagedRow[] =>
  value === null
    ? []
    : db.all`SELECT * FROM ${sql.named(`own_${view}`)} WHERE ${sql.named(key)} = ${value} ORDER BY row_number`;

/** The filled columns of a table that no layout knows. */
export const unknownColumns = (
  db: Database,
  { name, columns }: StagedTable,
  isKnown: (column: string) => boolean,
): SourceProblem[] =>
  columns
    .filter((column) => !isKnown(column))
    .map((column) => ({
      kind: 'unknown-column' as const,
      table: name,
      column,
      rows: db.value<number>`SELECT count(*) FROM ${quoted(name)} WHERE ${quoted(column)} <> ''`!,
    }))
    .filter(({ rows }) => rows > 0);

/** Records in "own_activity" of people whom the export lacks. `people` is the view of the cards, `id` its key. */
export const recordsOfNobody = (db: Database, people: string, id: string): SourceProblem[] =>
  db.all<{ table: string; rows: number }>`
    SELECT source AS "table", sum(count) AS rows FROM own_activity WHERE patient IS NULL OR patient NOT IN
      (SELECT ${sql.named(id)} FROM ${sql.named(`own_${people}`)} WHERE ${sql.named(id)} IS NOT NULL)
    GROUP BY source ORDER BY source`.map((stray) => ({ kind: 'record-of-nobody' as const, ...stray }));
