import { readdir } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { SourceTable } from '../source.ts';
import { asSourceTable, openRecordTable, type RecordTableOptions } from './record-table.ts';

/** The files of a folder with one of these endings, by their names in lower case and without the ending. */
export async function listTableFiles(folder: string, ending: '.dbf' | '.db'): Promise<Map<string, string>> {
  const entries = await readdir(folder, { withFileTypes: true });
  const files = new Map<string, string>();
  for (const { name } of entries.filter((entry) => entry.isFile())) {
    if (extname(name).toLowerCase() !== ending) continue;
    const table = name.slice(0, -ending.length).toLowerCase();
    // The first of two files whose names differ only in their case counts.
    if (!files.has(table)) files.set(table, join(folder, name));
  }
  return new Map([...files].sort(([one], [other]) => (one < other ? -1 : 1)));
}

/**
 * Reads every table of a folder for the staging file. One that can't be read is listed with the export's problems, unless
 * it is among the `required`, given in lower case. Of those in `withDeleted`, deleted records come too, with their mark.
 */
export async function* readTableFolder(
  folder: string,
  ending: '.dbf' | '.db',
  required: readonly string[],
  { withDeleted = [], ...options }: RecordTableOptions & { withDeleted?: readonly string[] } = {},
): AsyncGenerator<SourceTable> {
  for (const [name, file] of await listTableFiles(folder, ending)) {
    const isOptional = !required.includes(name);
    try {
      const table = await openRecordTable(file, options);
      yield { ...asSourceTable(table, withDeleted.includes(name)), name, isOptional };
    } catch (error) {
      if (!isOptional) throw error;
      yield { name, columns: ['unreadable'], isOptional, rows: failWith(error) };
    }
  }
}

// biome-ignore lint/correctness/useYield: it fails instead of the first row.
async function* failWith(error: unknown): AsyncGenerator<never> {
  throw error;
}
