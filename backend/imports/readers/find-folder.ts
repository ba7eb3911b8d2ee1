import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

/** An unpacked archive often lies in a folder of its own. */
const DEEPEST = 3;

/** Looks for an export in a folder, then in those below it. Returns what `look` finds first, or null. */
export async function findFolder<Found>(
  folder: string,
  look: (folder: string, entries: readonly Dirent[]) => Promise<Found | null> | Found | null,
  depth = 0,
): Promise<Found | null> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = await look(folder, entries);
  if (found || depth === DEEPEST) return found;
  for (const entry of entries) {
    if (!entry.isDirectory() || entry.name === '__MACOSX') continue;
    const below = await findFolder(join(folder, entry.name), look, depth + 1);
    if (below) return below;
  }
  return null;
}

/** The names of the files, in lower case. */
export const fileNamesOf = (entries: readonly Dirent[]): ReadonlySet<string> =>
  new Set(entries.filter((entry) => entry.isFile()).map(({ name }) => name.toLowerCase()));
