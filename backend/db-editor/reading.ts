/*
 * Reads tables for the editor, both in the reader process and, for single rows, on a call's own
 * connection. `columnsOf` comes first in `rowsOf` and `rowOf`: its result decides the key, the
 * list of cells and which names may be used for filters and sorting. `select` then builds the one
 * query that both share, with its own limit for long texts, and turns each result into an
 * `EditorRow`. `readTyped` stands apart and runs a text as it was typed.
 */
import { type Database, type Sql, sql } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { named } from './names.ts';

export interface EditorColumn {
  name: string;
  type: string;
  notnull: number;
  dflt_value: string | null;
  pk: number;
}

export type Cell = string | number | null;

export interface EditorRow {
  /** The values of the key columns, in full. */
  key: Record<string, Cell>;
  /**
   * Bytes come as a text of the form `x'…'` with at most the first 20, so they can't be written
   * back from here.
   */
  values: Record<string, Cell>;
  /** The columns of which only the beginning is given. */
  cut: string[];
}

export interface RowsWanted {
  table: string;
  page: number;
  pageSize: number;
  sortColumn: string | null;
  sortDirection: string | null;
  filters: readonly { id: string; value?: unknown }[];
}

export interface TypedAnswer {
  rows: Record<string, Cell>[];
  /** There may be more than are given. */
  count: number;
}

/** In characters, in a list and in a single row. */
const LISTED = 200;
const SHOWN = 100_000;
/**
 * For a typed query only, which has no pages.
 */
const MOST_ROWS = 5000;

export const tablesOf = (db: Database): string[] =>
  db.all<{ name: string }>`
    SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY name`.map(
    ({ name }) => name,
  );

export const columnsOf = (db: Database, table: string): EditorColumn[] =>
  db.all<EditorColumn>`SELECT cid, name, type, "notnull", dflt_value, pk FROM pragma_table_info(${table})`;

/** A table without a primary key has its row numbers. */
export function keyColumnsOf(columns: readonly EditorColumn[]): string[] {
  // `pk` is 0 outside the primary key and otherwise the place in it, counted from 1. Columns a
  // (`pk` 2) and b (`pk` 1) give ['b', 'a'].
  const keys = columns.filter(({ pk }) => pk).sort((a, b) => a.pk - b.pk);
  return keys.length ? keys.map(({ name }) => name) : ['rowid'];
}

export function rowsOf(db: Database, wanted: RowsWanted) {
  const { table, page, pageSize, sortColumn, sortDirection, filters } = wanted;
  const columns = columnsOf(db, table);
  const isColumn = (name: string | null) => columns.some((column) => column.name === name);
  // A filter on an unknown column or with a blank value is dropped, not refused. The filter ' Web
  // ' on `name` becomes `CAST("name" AS TEXT) LIKE '%Web%'`.
  const conditions = filters.flatMap(({ id, value }) => {
    const text = String(value ?? '').trim();
    return isColumn(id) && text ? sql`CAST(${named(id)} AS TEXT) LIKE ${`%${text}%`}` : [];
  });
  const where = conditions.length ? sql`WHERE ${sql.join(conditions, ' AND ')}` : sql.none;
  // Anything but 'desc' sorts upwards. An unknown column leaves the rows unsorted.
  const order =
    sortColumn !== null && isColumn(sortColumn)
      ? sql`ORDER BY ${named(sortColumn)} ${sortDirection === 'desc' ? sql`DESC` : sql`ASC`}`
      : sql.none;
  const limit = sql`LIMIT ${pageSize} OFFSET ${page * pageSize}`;
  return {
    rows: select(db, table, columns, LISTED, sql`${where} ${order} ${limit}`),
    columns,
    totalCount: db.value<number>`SELECT count(*) FROM ${named(table)} ${where}`!,
  };
}

/** Returns the row with nearly all of its contents, or null if the key doesn't name exactly one. */
export function rowOf(db: Database, table: string, key: Record<string, Cell>): EditorRow | null {
  // Two rows are enough to tell a unique key from an ambiguous one, without reading all that
  // match.
  const rows = select(db, table, columnsOf(db, table), SHOWN, sql`WHERE ${isRow(key)} LIMIT 2`);
  return rows.length === 1 ? rows[0]! : null;
}

/** A key column may hold NULL, which only `IS` finds. */
export const isRow = (key: Record<string, Cell>): Sql =>
  sql.join(
    Object.entries(key).map(([column, value]) => sql`${named(column)} IS ${value}`),
    ' AND ',
  );

function select(
  db: Database,
  table: string,
  columns: readonly EditorColumn[],
  most: number,
  rest: Sql,
): EditorRow[] {
  const keys = keyColumnsOf(columns);
  // Each column gives two cells: its value `v0` and a flag `c0` that tells whether it was cut. The
  // type is asked of each value, since SQLite lets one column hold several. A text of 350
  // characters gives 200 and the flag 1 in a list, but all of it and 0 in a single row. Bytes are
  // flagged even if they are few, because their hex text isn't the value itself.
  const cells = columns.map(({ name }, index) => {
    const column = named(name);
    const isBytes = sql`typeof(${column}) = 'blob'`;
    return sql`iif(${isBytes}, 'x''' || hex(substr(${column}, 1, 20)) || '''',
        iif(typeof(${column}) = 'text', substr(${column}, 1, ${most}), ${column})) AS ${named(`v${index}`)},
      (${isBytes} OR (typeof(${column}) = 'text' AND length(${column}) > ${most})) AS ${named(`c${index}`)}`;
  });
  // Never shortened, as `isRow` compares whole values. Numbered aliases keep a key apart from the
  // same column among the cells, whatever the columns are called.
  const keyCells = keys.map((name, index) => sql`${named(name)} AS ${named(`k${index}`)}`);
  return db.all<Record<string, Cell>>`
    SELECT ${sql.join([...keyCells, ...cells], ', ')} FROM ${named(table)} ${rest}`.map((row) => ({
    key: Object.fromEntries(keys.map((name, index) => [name, row[`k${index}`]!])),
    values: Object.fromEntries(columns.map(({ name }, index) => [name, row[`v${index}`]!])),
    cut: columns.flatMap(({ name }, index) => (row[`c${index}`] ? name : [])),
  }));
}

/** Runs one typed statement. A database that is open to read refuses what would write. */
export function readTyped({ connection }: Database, text: string): TypedAnswer {
  const answers: TypedAnswer[] = [];
  // Goes on after the first statement just to learn whether another follows, which refuses the
  // whole text.
  for (const statement of connection.typed(text)) {
    if (answers.length) refuse('sql_several_statements');
    // All rows are fetched before the cut, so 7000 rows answer with 5000 of them and a `count` of
    // 7000.
    const rows = statement.all() as Record<string, unknown>[];
    answers.push({ rows: rows.slice(0, MOST_ROWS).map(shown), count: rows.length });
  }
  // A text that yields no statement answers with no rows.
  return answers[0] ?? { rows: [], count: 0 };
}

const shown = (row: Record<string, unknown>): Record<string, Cell> =>
  Object.fromEntries(
    Object.entries(row).map(([name, value]) => {
      if (Buffer.isBuffer(value)) return [name, `x'${value.subarray(0, 20).toString('hex')}'`];
      return [name, typeof value === 'string' ? value.slice(0, SHOWN) : (value as Cell)];
    }),
  );
