import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { listTableFiles, readTableFolder } from '../readers/table-folder.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { codeColumns, optionalTables, praxisTables, requiredTables } from './layout.ts';

/** The folder with the tables, or the one around it. The documents lie somewhere below, or in a folder beside the tables. */
export async function recognisePraxis(path: string): Promise<FoundExport | null> {
  const folder = await findDataFolder(path);
  if (!folder) return null;
  const tables = await listTableFiles(folder, '.db');
  const missing = requiredTables
    .filter((table) => !tables.has(table.toLowerCase()))
    .map((table) => `${table}.DB`);
  const documentsFolder = folder === path ? await findDocumentsFolder(path) : null;
  return { path, form: 'paradox', missing, ...(documentsFolder && { documentsFolder }) };
}

async function findDataFolder(path: string): Promise<string | null> {
  if (!(await stat(path)).isDirectory()) return null;
  const below = await listFolders(path);
  for (const folder of [path, ...below]) {
    const tables = await listTableFiles(folder, '.db').catch(() => new Map<string, string>());
    if (tables.has('patients')) return folder;
  }
  return null;
}

async function findDocumentsFolder(dataFolder: string): Promise<string | null> {
  const beside = await listFolders(dirname(dataFolder));
  return beside.find((folder) => /^(docs?|documents?|dsf)$/i.test(basename(folder))) ?? null;
}

const listFolders = async (path: string): Promise<string[]> =>
  (await readdir(path, { withFileTypes: true }).catch(() => []))
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(path, name));

/** Every table of the folder, the program's own lists too: nobody knows yet which of them hold something of a patient. */
export async function* readPraxisTables({ path, codePage }: FoundExport): AsyncGenerator<SourceTable> {
  const folder = (await findDataFolder(path)) ?? path;
  const required = praxisTables
    .filter((table) => !optionalTables.has(table))
    .map((table) => table.toLowerCase());
  for await (const table of readTableFolder(folder, '.db', required, { codePage })) yield withCodes(table);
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
