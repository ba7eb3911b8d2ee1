/*
 * Recognises a Medicus data folder and streams its DBF tables. recogniseMedicus settles the folder
 * that holds "comm", and readMedicusTables then walks the folders in it, skipping those that are
 * neither "comm" nor a doctor's. The prefix it puts before a doctor's table is what later tells
 * whose invoices these are.
 */
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { findFolder } from '../readers/find-folder.ts';
import { listTableFiles, readTableFolder } from '../readers/table-folder.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { commonLayout, doctorFolder, doctorLayout, type MedicusTable } from './layout.ts';

/** Finds the data folder: the one with "comm" and the doctors' folders. The user may have chosen "comm" itself. */
export async function recogniseMedicus(path: string): Promise<FoundExport | null> {
  if (!(await stat(path)).isDirectory()) return null;
  // The name alone isn't enough: the folder must hold the patient table. Otherwise the search
  // starts from the chosen path itself.
  const isCommon = basename(path).toLowerCase() === 'comm' && (await hasPatients(path));
  const folder = isCommon
    ? dirname(path)
    : await findFolder(path, async (each, entries) => {
        // The name matches in any case, but the path is built from the name as it is on disk, for
        // file systems that tell the cases apart.
        const common = entries.find((entry) => entry.isDirectory() && entry.name.toLowerCase() === 'comm');
        return common && (await hasPatients(join(each, common.name))) ? each : null;
      });
  return folder ? { path: folder, form: 'dbf', missing: [], hasDocuments: true } : null;
}

const hasPatients = async (folder: string) => (await listTableFiles(folder, '.dbf')).has('patient');

/** The common tables by their names, and those of each doctor as "doc01/facture". */
export async function* readMedicusTables({ path, codePage }: FoundExport): AsyncGenerator<SourceTable> {
  for (const [name, folder] of await foldersIn(path)) {
    const isOfDoctor = doctorFolder.test(name);
    if (!isOfDoctor && name !== 'comm') continue;
    const layout: Record<string, MedicusTable> = isOfDoctor ? doctorLayout : commonLayout;
    // The names of the layout's tables that carry this flag, so the layout alone decides which are
    // required and which are read with their deleted rows.
    const those = (key: 'isRequired' | 'withDeleted') =>
      Object.keys(layout).filter((table) => layout[table]![key]);
    const options = { withDeleted: those('withDeleted'), ...(codePage && { codePage }) };
    for await (const table of readTableFolder(folder, '.dbf', those('isRequired'), options))
      yield isOfDoctor ? { ...table, name: `${name}/${table.name}` } : table;
  }
}

/** By their names in lower case, in the order of these. */
async function foldersIn(folder: string): Promise<Map<string, string>> {
  const entries = await readdir(folder, { withFileTypes: true });
  return new Map(
    entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }): [string, string] => [name.toLowerCase(), join(folder, name)])
      .sort(([one], [other]) => one.localeCompare(other)),
  );
}
