import { existsSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { flushFolder, foldersIn, writeFileAtomic } from '../../core/files/files.ts';

/**
 * While the service serves, the practice server's data folder is its own. The windows of that computer then keep their
 * things in a folder beside it, whichever folder the application was started with.
 */
export const windowProfileOf = (server: string): string => `${server}-windows`;

/** The file alone says who serves: with it the service, without it the application itself. */
export const handOverMarker = (server: string): string => join(server, 'served-by-service');

/** Throws if the folder can't be reached: a second server would be worse than none. */
export const isHandedOver = (server: string): boolean =>
  statSync(handOverMarker(server), { throwIfNoEntry: false }) !== undefined;

export function setHandedOver(server: string, isWanted: boolean): void {
  if (isWanted) writeFileAtomic(handOverMarker(server), '');
  else rmSync(handOverMarker(server), { force: true });
  flushFolder(server);
}

/** Lies in each folder that this application made, since no other may be deleted. */
const OWN = 'made-by-vuzo';
export const isOurs = (profile: string): boolean => existsSync(join(profile, OWN));
export const markAsOurs = (profile: string): void => writeFileAtomic(join(profile, OWN), '');

/** Removes what the windows no longer need, once the server is the application's own again. */
export function removeStaleWindowProfiles(server: string): void {
  const name = basename(windowProfileOf(server));
  for (const found of foldersIn(dirname(server))) {
    if (found !== name && !found.startsWith(`${name}.new-`)) continue;
    const folder = join(dirname(server), found);
    if (!isOurs(folder)) {
      console.log('[vuzo] left as it is, not a window profile Vuzo made:', found);
      continue;
    }
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
      console.log('[vuzo] removed the window profile left from the service:', found);
    } catch (error) {
      console.error('[vuzo] the window profile left from the service was not removed', error);
    }
  }
}
