import { opendir, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { hasDriveLetter } from './logon-drives.ts';
import { type PathPlace, pathStringsAt } from './path-places.ts';

/** Returns the first path whose drive or network share this process can't reach. The folder itself may be missing. */
export async function firstUnavailableDisk(
  value: unknown,
  places: readonly PathPlace[],
): Promise<string | null> {
  const reachable = new Set<string>();
  for (const path of pathStringsAt(value, places))
    if ((hasDriveLetter(path) || isOnShare(path)) && !(await isDiskThere(path, reachable))) return path;
  return null;
}

const isOnShare = (path: string) => path.startsWith('\\\\');

/** Climbs from the path to the first folder that exists. */
async function isDiskThere(path: string, reachable: Set<string>): Promise<boolean> {
  for (let folder = win32.resolve(`${path}\\`); !reachable.has(folder.toLowerCase()); ) {
    const parent = win32.dirname(folder);
    const isRoot = parent === folder;
    const code = await problemOf(folder, isRoot && isOnShare(folder));
    if (!code) reachable.add(folder.toLowerCase());
    else if (code === 'ENOENT' || (code === 'UNKNOWN' && isOnShare(folder))) {
      if (isRoot) return false;
      folder = parent;
    } else return !['ENODEV', 'ENXIO', 'ENETUNREACH', 'EHOSTUNREACH'].includes(code);
  }
  return true;
}

async function problemOf(folder: string, isShare: boolean): Promise<string | null> {
  try {
    // Windows knows the status of a share only once it has been opened.
    if (isShare) await (await opendir(folder)).close();
    else await stat(folder);
    return null;
  } catch (error) {
    return String(Object(error).code);
  }
}
