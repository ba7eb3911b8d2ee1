import { programNames } from '#shared/imports/programs.ts';
import { valueText } from '#shared/imports/values.ts';
import type { Database } from '../core/database.ts';
import { stagedTables } from './staged-rows.ts';
import type { StagedExport } from './staging/staging.ts';
import { quoted } from './staging/staging-file.ts';

const SAMPLES = 3;
const LONGEST_SAMPLE = 500;
/** A column is worth listing by its values if the table has so many rows, and each value stands in so many. */
const [FEW_ROWS, FEW_TIMES, MOST_VALUES] = [50, 5, 12];

const formats: Record<string, string> = {
  csv: 'CSV archive',
  xml: 'XML export',
  xlsx: 'Excel tables',
  dump: 'Database dump',
  database: 'Running database',
  dbf: 'dBase tables',
  paradox: 'Paradox tables',
};

/** What an export has that its layout doesn't know, for support. Empty if there is nothing. */
export function structureReport({ db, found, source, problems }: StagedExport): string {
  const tables = stagedTables(db);
  const unknownTables = problems.filter(({ kind }) => kind === 'unknown-table' || kind === 'missing-heading');
  const byTable = Map.groupBy(
    problems.filter(({ kind }) => kind === 'unknown-column'),
    ({ table }) => table,
  );
  if (!unknownTables.length && !byTable.size) return '';
  const lines = [
    `${programNames[source.key]} export structure check (Vuzo)`,
    `Format: ${formats[found.form] ?? found.form}, ${tables.length} files`,
    `Sample rows are as in the export (a line break inside a value is written \\n, values longer than ${LONGEST_SAMPLE} characters are cut). "few values" lists the values of a column that has only a few frequent ones, with the number of rows of each.`,
  ];
  if (unknownTables.length) {
    lines.push('', '== New files with data (not in the known exports)');
    for (const { table, rows } of unknownTables) {
      const { columns } = tables.find(({ name }) => name === table)!;
      lines.push(`-- ${table} — ${rows} rows`, `columns (${columns.length}): ${columns.join('; ')}`);
      lines.push(...samplesOf(db, table, columns, rows));
    }
  }
  if (byTable.size) {
    lines.push('', '== Tables the import reads, with other columns');
    for (const [table, added] of byTable) {
      const { rows } = tables.find(({ name }) => name === table)!;
      const columns = added.map(({ column }) => column!);
      const filled = added.map(({ column, rows }) => `${column} (filled in ${rows} rows)`);
      lines.push(`-- ${table} — ${rows} rows`, `new columns: ${filled.join(', ')}`);
      lines.push(...samplesOf(db, table, columns, rows));
    }
  }
  const empty = tables.filter(({ rows }) => !rows).map(({ name }) => name);
  if (empty.length) lines.push('', `empty files: ${empty.join(', ')}`);
  return `${lines.join('\n')}\n`;
}

function samplesOf(db: Database, table: string, columns: readonly string[], rows: number): string[] {
  const samples = db.all<
    Record<string, string | null>
  >`SELECT * FROM ${quoted(table)} ORDER BY row_number LIMIT ${SAMPLES}`;
  const written = (cell: string | null | undefined) =>
    String(cell ?? '')
      .replace(/\r\n?|\n/g, '\\n')
      .slice(0, LONGEST_SAMPLE);
  const few =
    rows < FEW_ROWS
      ? []
      : columns.flatMap((column) => {
          const values = db.all<{ value: string | null; count: number }>`
            SELECT ${quoted(column)} AS value, count(*) AS count FROM ${quoted(table)} WHERE ${quoted(column)} <> ''
            GROUP BY 1 ORDER BY 2 DESC LIMIT ${MOST_VALUES + 1}`;
          const isFew = values.length > 0 && values.length <= MOST_VALUES;
          return isFew && values.every(({ count }) => count >= FEW_TIMES)
            ? `${column}: ${values.map(({ value, count }) => `${valueText(value)} ×${count}`).join(', ')}`
            : [];
        });
  return [
    'rows:',
    ...samples.map((row) => `  ${columns.map((column) => written(row[column])).join(' | ')}`),
    ...(few.length ? [`few values: ${few.join('; ')}`] : []),
  ];
}
