import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The folder of shipped templates, tables and texts. It is found from the sources and from the built bundle. */
export const resourcesFolder = findAbove(import.meta.dirname, 'resources');

/** Returns a shipped text file unchanged. Throws if it is missing. */
export function readResource(name: string): string {
  return readFileSync(join(resourcesFolder, name), 'utf8');
}

function findAbove(start: string, name: string): string {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, name))) return join(folder, name);
    if (folder === dirname(folder)) throw new Error(`no folder "${name}" above ${start}`);
  }
}
