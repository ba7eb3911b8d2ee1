import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The folder of templates, tables and texts shipped with the application: beside the sources, and beside the built bundle. */
export const resourcesFolder = findAbove(import.meta.dirname, 'resources');

/** A shipped text, exactly as it stands in the file. A missing file throws. */
export function readResource(name: string): string {
  return readFileSync(join(resourcesFolder, name), 'utf8');
}

function findAbove(start: string, name: string): string {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, name))) return join(folder, name);
    if (folder === dirname(folder)) throw new Error(`no folder "${name}" above ${start}`);
  }
}
