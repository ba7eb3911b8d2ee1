import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import type { SourceProblem } from './source.ts';
import { createOwnView, type StagedTable, unknownColumns } from './staged-rows.ts';

/** What a program's layout says of one of its tables. Names have blanks between them. */
export interface TableLayout {
  /** Columns by which rows are found. An import refuses a table that has rows, but lacks one. */
  keys: string;
  /** The other columns that the import reads. */
  columns: string;
}

export const wordsOf = (text: string): string[] => text.split(/\s+/).filter(Boolean);

const namesIn = ({ columns }: StagedTable) => columns.map((column) => column.toLowerCase());

/** The columns without which nobody could tell to what the table's rows belong. */
export function missingKeys(table: StagedTable | undefined, layout: TableLayout | undefined): string[] {
  if (!table?.rows || !layout) return [];
  const there = namesIn(table);
  return wordsOf(layout.keys)
    .filter((key) => !there.includes(key.toLowerCase()))
    .map((key) => `${table.name}.${key}`);
}

export function refuseIncomplete(missing: readonly string[]): void {
  if (missing.length) refuse('import_incomplete', { missing: missing.join(', ') });
}

/** Gives each table of a layout its view "own_NAME". */
export function* createOwnViews(
  db: Database,
  layouts: Readonly<Record<string, TableLayout>>,
  find: (name: string) => StagedTable | undefined,
): Generator<undefined> {
  for (const [name, { keys, columns }] of Object.entries(layouts)) {
    createOwnView(db, name, find(name), { keys: wordsOf(keys), columns: wordsOf(columns) });
    yield;
  }
}

/** What of a table no layout knows. One without rows has nothing to lose. */
export function unknownParts(
  db: Database,
  table: StagedTable,
  layout: TableLayout | undefined,
): SourceProblem[] {
  const { name, rows } = table;
  if (!rows) return [];
  if (!layout) return [{ kind: 'unknown-table', table: name, rows }];
  const known = wordsOf(`${layout.keys} ${layout.columns}`.toLowerCase());
  return unknownColumns(db, table, (column) => known.includes(column.toLowerCase()));
}
