import { setServiceMode } from '../core/processes/service-mode.ts';
import { isHandedOver, windowProfileOf } from '../windows-service/profile/profiles.ts';
import { acquireInstanceLock, type InstanceLock, waitForInstanceLock } from './one-instance.ts';
import { withStartNotice } from './start-notice.ts';

const HOLD_MS = 20_000;

/** The server's folder or, while the service has that one, the folder of this computer's windows. */
export const dueDataFolder = (server: string): string =>
  isHandedOver(server) ? windowProfileOf(server) : server;

/** Opens the data folder that is due. Returns null if the application already runs on it. */
export async function openDataFolder(server: string, show: () => string): Promise<InstanceLock | null> {
  for (;;) {
    const only = await acquireInstanceLock(() => dueDataFolder(server), show);
    if (!only) return null;
    // Most installations never hand over, and start without it.
    const { endHandOver, isServedByService } = await import('../windows-service/start/who-serves.ts');
    if (only.folder === server) {
      try {
        endHandOver(server);
      } catch (error) {
        // Such as on a full disk. The practice must be served all the same, and the next start tries again.
        console.error('[vuzo] the hand-over that was under way could not be ended:', error);
      }
      return only;
    }
    const hold = () => {
      const end = Date.now() + HOLD_MS;
      return waitForInstanceLock(server, () => (Date.now() < end ? 'now' : 'never'));
    };
    if (await withStartNotice(isServedByService(server, hold), 'service')) {
      setServiceMode({ runsAs: 'client', serverFolder: server });
      return only;
    }
    only.leave();
    only.release();
  }
}
