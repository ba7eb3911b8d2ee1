import { openDesktop } from '#desktop/open.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { setServiceMode } from '../core/processes/service-mode.ts';
import { proveFolders } from '../windows-service/hand-over/folder-check.ts';
import { applyPathChanges } from '../windows-service/hand-over/path-changes.ts';
import { readHandOver } from '../windows-service/hand-over/record.ts';
import { forgetRememberedPasswords } from '../windows-service/profile/person.ts';
import { isHandedOver } from '../windows-service/profile/profiles.ts';
import { watchServiceInput } from '../windows-service/start/service-input.ts';
import { decideServiceServing, turnOfService } from '../windows-service/start/turn.ts';
import { startLog } from './log.ts';
import { type InstanceLock, waitForInstanceLock } from './one-instance.ts';

/** Starts the practice server as a service, without a window, once it is its turn. */
export async function startService(server: string, screens: string): Promise<void> {
  setUserDataFolder(server);
  setServiceMode({ runsAs: 'service', serverFolder: server });
  watchServiceInput((reason) => {
    console.log('[service] quitting:', reason);
    // Until the application runs, there is nothing to end in good order.
    if (!process.emit('SIGTERM')) process.exit(0);
  });

  const decision = decideServiceServing(server);
  console.log('[service] the practice:', decision);
  // The host tries again later.
  if (decision === 'unreadable') process.exit(1);
  if (decision === 'notServer' || turnOfService(server) === 'never') process.exit(0);
  // The practice waits: the features load while the application still serves.
  const loading = import('./app.ts');
  const only = await waitForTurn(server);
  if (!only) process.exit(0);

  forgetRememberedPasswords(server);
  applyPathChanges(server, readHandOver(server).paths, 'forward');
  // Forgets what was read before.
  setUserDataFolder(server);
  startLog();
  const app = await loading;
  const desktop = await openDesktop({
    screens,
    dataFolder: server,
    headless: true,
    answer: (...call) => app.answerWindow(...call),
  });
  setDesktop(desktop);
  await app.run(desktop, only, false);
}

/** Proves that it can serve, again for each attempt to hand the practice over. Returns null if nothing came of them. */
async function waitForTurn(server: string): Promise<InstanceLock | null> {
  for (;;) {
    const id = readHandOver(server).check?.id;
    await proveFolders(server);
    const isSameAttempt = () => isHandedOver(server) || readHandOver(server).check?.id === id;
    const turn = () => (isSameAttempt() ? turnOfService(server) : 'never');
    const only = await waitForInstanceLock(server, turn);
    if (only || turnOfService(server) === 'never') return only;
  }
}
