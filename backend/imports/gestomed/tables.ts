import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { listTableFiles, readTableFolder } from '../readers/table-folder.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { REGISTERS_SECTION, requiredTables, SETTINGS_FILE } from './layout.ts';

/** An unpacked archive often lies in a folder of its own. */
const DEEPEST = 3;

/** Finds the program's folder, the one with the table "clients". */
export async function recogniseGestomed(path: string, depth = 0): Promise<FoundExport | null> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  if ((await listTableFiles(path, '.dbf').catch(() => new Map())).has('clients'))
    return { path, form: 'dbf', missing: [], hasDocuments: true };
  if (depth === DEEPEST) return null;
  for (const entry of entries) {
    const found = entry.isDirectory() && (await recogniseGestomed(join(path, entry.name), depth + 1));
    if (found) return found;
  }
  return null;
}

export async function* readGestomedTables({ path, codePage }: FoundExport): AsyncGenerator<SourceTable> {
  yield* readTableFolder(path, '.dbf', requiredTables, codePage ? { codePage } : {});
  const registers = await readRegisterNames(path);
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
  const section = text
    .split(/^\s*\[/m)
    .find((part) => part.toLowerCase().startsWith(`${REGISTERS_SECTION}]`));
  return Array.from(section?.matchAll(/^([^=\r\n]+)=(.*)$/gm) ?? [], ([, setting, value]) => [
    setting!.trim(),
    value!.trim(),
  ]);
}
