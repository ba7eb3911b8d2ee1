import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileNamesOf, findFolder } from '../readers/find-folder.ts';
import { listTableFiles, readTableFolder } from '../readers/table-folder.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { codeColumns, optionalTables, praxisTables, requiredTables } from './layout.ts';

/** The folder with the tables, or one around it. The documents lie somewhere below, or in a folder beside the tables. */
export async function recognisePraxis(path: string): Promise<FoundExport | null> {
  const folder = await findFolder(path, (each, entries) =>
    fileNamesOf(entries).has('patients.db') ? each : null,
  );
  if (!folder) return null;
  const tables = await listTableFiles(folder, '.db');
  const missing = requiredTables
    .filter((table) => !tables.has(table.toLowerCase()))
    .map((table) => `${table}.DB`);
  const documentsFolder = folder === path ? await findDocumentsFolder(path) : null;
  return {
    ...{ path, form: 'paradox', missing, tablesFolder: folder },
    ...(documentsFolder && { documentsFolder }),
  };
}

async function findDocumentsFolder(dataFolder: string): Promise<string | null> {
  const parent = dirname(dataFolder);
  const beside = await readdir(parent, { withFileTypes: true }).catch(() => []);
  const found = beside.find((entry) => entry.isDirectory() && /^(docs?|documents?|dsf)$/i.test(entry.name));
  return found ? join(parent, found.name) : null;
}

/** Every table of the folder, the program's own lists too: nobody knows yet which of them hold something of a patient. */
export async function* readPraxisTables({
  path,
  tablesFolder = path,
  codePage,
}: FoundExport): AsyncGenerator<SourceTable> {
  const required = praxisTables
    .filter((table) => !optionalTables.has(table))
    .map((table) => table.toLowerCase());
  for await (const table of readTableFolder(tablesFolder, '.db', required, { codePage }))
    yield withCodes(table);
}

/** One table keeps a code as a number, and another as a text with blanks. */
function withCodes(table: SourceTable): SourceTable {
  const isCode = table.columns.map((column) => codeColumns.has(column.toUpperCase()));
  async function* rows() {
    for await (const row of table.rows)
      yield row.map((cell, index) =>
        isCode[index] && typeof cell === 'string' ? cell.trim() || null : cell,
      );
  }
  return { ...table, rows: rows() };
}
