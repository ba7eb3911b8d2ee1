import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { DBFFile } from 'dbffile';
import { columnsOf, type SampleRow } from './write-tables.ts';

/** The column that marks a row as deleted, instead of being written. */
const DELETED = '*';

/** Writes a dBase table as DOS programs do. Days are written "YYYY-MM-DD". */
export async function writeDbf(path: string, rows: readonly SampleRow[]): Promise<void> {
  mkdirSync(dirname(path), { recursive: true });
  const fields = columnsOf(rows)
    .filter((name) => name !== DELETED)
    .map((name) =>
      fieldOf(
        name,
        rows.map((row) => row[name] ?? null),
      ),
    );
  const table = await DBFFile.create(path, fields, { encoding: 'cp850' });
  await table.appendRecords(
    rows.map((row) =>
      Object.fromEntries(
        fields.map(({ name, type }) => [
          name,
          type === 'D' && row[name] ? new Date(String(row[name])) : (row[name] ?? null),
        ]),
      ),
    ),
  );
  const bytes = readFileSync(path);
  for (const [index, row] of rows.entries())
    if (row[DELETED]) bytes.write('*', bytes.readUInt16LE(8) + index * bytes.readUInt16LE(10));
  writeFileSync(path, bytes);
}

function fieldOf(name: string, values: readonly SampleRow[string][]) {
  const filled = values.filter((value) => value !== null && value !== '');
  if (filled.length && filled.every((value) => typeof value === 'number'))
    return { name, type: 'N' as const, size: 12, decimalPlaces: filled.every(Number.isInteger) ? 0 : 2 };
  if (filled.length && filled.every((value) => /^\d{4}-\d\d-\d\d$/.test(String(value))))
    return { name, type: 'D' as const, size: 8 };
  const longest = Math.max(1, ...filled.map((value) => String(value).length));
  return { name, type: 'C' as const, size: Math.min(longest, 254) };
}
