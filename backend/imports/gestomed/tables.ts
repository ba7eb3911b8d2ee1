/*
 * Finds the folder of an export and streams its tables, followed by the register names from the
 * settings file as one more table of pairs. That last table is what registerName later queries,
 * under the name of the file.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileNamesOf, findFolder } from '../readers/find-folder.ts';
import { readTableFolder } from '../readers/table-folder.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { documentTables, REGISTERS_SECTION, requiredTables, SETTINGS_FILE } from './layout.ts';

/** Finds the program's folder, the one with the table "clients". */
export const recogniseGestomed = (folder: string): Promise<FoundExport | null> =>
  findFolder(folder, (path, entries) =>
    fileNamesOf(entries).has('clients.dbf') ? { path, form: 'dbf', missing: [], hasDocuments: true } : null,
  );

export async function* readGestomedTables({ path, codePage }: FoundExport): AsyncGenerator<SourceTable> {
  const withDeleted = Object.keys(documentTables);
  yield* readTableFolder(path, '.dbf', requiredTables, { withDeleted, ...(codePage && { codePage }) });
  const registers = await readRegisterNames(path);
  // Yielded even when the file or its section is missing, then without rows, so that the table
  // exists for registerName.
  yield {
    name: SETTINGS_FILE,
    columns: ['setting', 'value'],
    rows: (async function* () {
      yield* registers;
    })(),
  };
}

/** The doctor's own names for the registers, from the program's settings. */
async function readRegisterNames(folder: string): Promise<[setting: string, value: string][]> {
  const name = (await readdir(folder)).find((file) => file.toLowerCase() === SETTINGS_FILE);
  if (!name) return [];
  const text = new TextDecoder('windows-1252').decode(await readFile(join(folder, name)));
  // Splitting at each line that opens with "[" leaves parts such as "Registres]…". A line "rtfn2 =
  // Cardiologie" in it becomes the pair "rtfn2" and "Cardiologie"; lines without "=" are passed
  // over.
  const section = text
    .split(/^\s*\[/m)
    .find((part) => part.toLowerCase().startsWith(`${REGISTERS_SECTION}]`));
  return Array.from(section?.matchAll(/^([^=\r\n]+)=(.*)$/gm) ?? [], ([, setting, value]) => [
    setting!.trim(),
    value!.trim(),
  ]);
}
