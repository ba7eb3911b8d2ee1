import { setTimeout as wait } from 'node:timers/promises';
import { applyPathChanges } from '../hand-over/path-changes.ts';
import { changeHandOver, type HandOverFailure, readHandOver } from '../hand-over/record.ts';
import { takeBackFromWindows } from '../profile/person.ts';
import { controlService } from '../status/control.ts';
import { readServiceStatus, type ServiceState } from '../status/status.ts';

/** How long the service may take to serve after a hand-over, before the application takes the practice back. */
const SERVICE_MS = 45_000;
const STOP_MS = 30_000;
const REMOVAL_MS = 10_000;

/** Holds the server's folder, so that nobody else can serve meanwhile. Null if somebody does. */
type HoldServer = () => Promise<{ release(): void } | null>;

/**
 * Run by the windows' back end while the service is said to serve: ends a hand-over or a return that was under way.
 * Returns false if the server is the application's own again.
 */
export async function isServedByService(server: string, hold: HoldServer): Promise<boolean> {
  const { phase } = readHandOver(server);
  // Windows may go on listing a service that it has removed.
  const isLeaving = phase === 'removed' || (phase === 'returning' && (await isServiceGone(server)));
  if (isLeaving) return !(await takeBack(server, hold, null));
  if (phase !== 'staged' || (await comesToServe(server))) return true;
  console.error('[vuzo] the service does not serve: the application takes the practice back');
  await Promise.race([controlService('stop'), wait(STOP_MS, null, { ref: false })]);
  return !(await takeBack(server, hold, { step: 'start', errorCode: 'service_silent' }));
}

/** Waits for the service, unless Windows says that it has ended: until then, the user sees no window. */
async function comesToServe(server: string): Promise<boolean> {
  const over = new AbortController();
  const serves = untilItServes(server, over.signal);
  const isDown = untilItIsDown(over.signal).then(() => false);
  return Promise.race([serves, isDown]).finally(() => over.abort());
}

async function untilItServes(server: string, over: AbortSignal): Promise<boolean> {
  for (const end = Date.now() + SERVICE_MS; !over.aborted && Date.now() < end; await wait(50))
    if (readHandOver(server).phase === 'complete') return true;
  return false;
}

/** One reading isn't enough: it may fall between the computer's start and the service's. */
async function untilItIsDown(over: AbortSignal): Promise<void> {
  for (let readings = 0; !over.aborted && readings < 5; await wait(1000)) {
    const { state } = await readServiceStatus('serviceClient');
    readings = state && downStates.includes(state) ? readings + 1 : 0;
  }
}

/** In these, the service doesn't come up by itself. */
const downStates: ServiceState[] = ['off', 'stopped', 'logonFailed', 'startFailed', 'updateInterrupted'];

/** Its removal may still be under way: the companion goes on when the window's process is killed. */
async function isServiceGone(server: string): Promise<boolean> {
  for (const end = Date.now() + REMOVAL_MS; Date.now() < end; await wait(250))
    if ((await readServiceStatus('serviceClient')).state === 'off') return true;
  changeHandOver({ phase: 'complete' }, server);
  return false;
}

async function takeBack(server: string, hold: HoldServer, failure: HandOverFailure | null): Promise<boolean> {
  const held = await hold();
  try {
    if (!held) throw Object.assign(new Error('the service still runs'), { code: 'service_still_there' });
    takeBackFromWindows(server);
    if (failure) changeHandOver({ failure }, server);
    return true;
  } catch (error) {
    console.error('[vuzo] the person did not go back to the server profile', error);
    const errorCode =
      Object(error).code === 'service_still_there' ? 'service_still_there' : 'person_not_carried';
    const { message } = error as Error;
    changeHandOver(
      { phase: 'complete', failure: { step: 'remove', errorCode, message, undone: false } },
      server,
    );
    return false;
  } finally {
    held?.release();
  }
}

/** Run by the application when the server is its own: nothing of a hand-over is left under way. */
export function endHandOver(server: string): void {
  const { phase, paths, failure } = readHandOver(server);
  if (!phase) return;
  applyPathChanges(server, paths, 'back');
  const interrupted = { step: 'profile', errorCode: 'interrupted' } as const;
  changeHandOver(
    { phase: null, paths: [], check: null, failure: failure ?? (phase === 'staged' ? interrupted : null) },
    server,
  );
}
