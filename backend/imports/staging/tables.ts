import { type Database, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { quoted } from './staging-file.ts';

export const listStagedTables = (db: Database) =>
  db.all<{ name: string; rows: number }>`SELECT name, rows FROM staged_tables ORDER BY name COLLATE NOCASE`;

interface Page {
  table: string;
  offset: number;
  count: number;
  sortBy: string | null;
  isDescending: boolean;
  /** The texts that the cells of these columns must contain. */
  filters: Readonly<Record<string, string>>;
}

/** Reads a page of a table as the export has it. */
export function readStagedTable(db: Database, { table, offset, count, sortBy, isDescending, filters }: Page) {
  const stored = db.get<{ columns: string }>`SELECT columns FROM staged_tables WHERE name = ${table}`;
  const columns = JSON.parse((stored ?? refuse('not_found')).columns) as string[];
  if (sortBy !== null && !columns.includes(sortBy)) refuse('invalid_input', { field: 'sortBy' });
  const conditions = Object.entries(filters).map(([name, text]) => {
    if (!columns.includes(name)) refuse('invalid_input', { field: 'filters' });
    return sql`instr(lower(CAST(${quoted(name)} AS TEXT)), lower(${text}))`;
  });
  const isFound = conditions.length ? sql.join(conditions, ' AND ') : sql`1`;
  const direction = isDescending ? sql`DESC` : sql`ASC`;
  // Most exports write numbers as texts.
  const order =
    sortBy === null
      ? sql`row_number`
      : sql`CAST(${quoted(sortBy)} AS REAL) ${direction}, ${quoted(sortBy)} ${direction}, row_number`;
  const rows = db.all<Record<string, unknown>>`SELECT * FROM ${quoted(table)} WHERE ${isFound}
    ORDER BY ${order} LIMIT ${count} OFFSET ${offset}`;
  return {
    columns,
    rows: rows.map((row) => columns.map((name) => shown(row[name]))),
    total: db.value<number>`SELECT count(*) FROM ${quoted(table)} WHERE ${isFound}`!,
  };
}

/** Letters with pictures in them are longer. Nobody reads these as they are, and a page has many. */
const LONGEST_CELL = 100_000;

const shown = (value: unknown): string => {
  if (value instanceof Uint8Array) return `(${value.length} B)`;
  return String(value ?? '').slice(0, LONGEST_CELL);
};
