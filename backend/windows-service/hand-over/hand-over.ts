/*
 * Moves the practice from this application to the service in stages that can be taken back.
 * Obstacles are looked for first, then the service is registered or found stopped, a check is
 * recorded, and the service is started to prove its folders while this application still serves.
 * Only after that proof do the windows save and the application restart, and the files that
 * complete the hand-over are written as its process ends. From the moment the check is recorded, a
 * failure goes through the same roll-back, which clears the record before it stops the service.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { userDataFile } from '../../core/data/installation.ts';
import { seal } from '../../core/data/sealed.ts';
import { announce } from '../../core/events.ts';
import { isServiceClient } from '../../core/processes/service-mode.ts';
import { isWorkRunning } from '../../core/processes/work.ts';
import { getMultiPorts, getMultiPortsConfigPath } from '../../network/ports.ts';
import { isUpdateSettled } from '../../updates/updates.ts';
import { restartApplication, saveAllWindows } from '../../workstation/workstation.ts';
import { openPorts } from '../firewall.ts';
import { isOurs, windowProfileOf } from '../profile/profiles.ts';
import type { ServiceResult } from '../results.ts';
import { controlService } from '../status/control.ts';
import { runElevatedStep } from '../status/elevated-step.ts';
import { readServiceStatus } from '../status/status.ts';
import { awaitFolderCheck } from './folder-check.ts';
import { leaveToServiceAtEnd } from './leave.ts';
import { planHandOver, UntranslatedPathsError } from './plan.ts';
import { changeHandOver, type HandOverFailure, readHandOver } from './record.ts';

/**
 * Hands the practice over to the service. The service first proves that it can serve, while this application still
 * does. With a password the service is registered before.
 */
export async function handOverToService(password: string | null): Promise<ServiceResult> {
  if (isServiceClient()) return { success: false, step: 'register', errorCode: 'unsupported' };
  if (isWorkRunning()) return { success: false, errorCode: 'busy' };
  const problem = findObstacle();
  if (problem) return { success: false, step: 'profile', errorCode: 'profile_failed', ...problem };
  if (!(await isUpdateSettled())) return { success: false, step: 'register', errorCode: 'busy' };
  // A rejection becomes a value here, so that a plan which failed is answered as a result with its
  // path and not thrown at the caller.
  const plan = await planHandOver().catch((error: unknown) => error as Error);
  if (plan instanceof Error) return unplanned(plan);
  const { folders, paths } = plan;

  // Nothing is staged yet, so a failure here returns without a roll-back. Without a password the
  // service must already be registered and stopped.
  const registered = await (password === null ? requireStopped() : register(password));
  if (!registered.success) return registered;
  const check = { id: randomBytes(16).toString('hex'), folders, sealed: seal('Vuzo') };
  // Must be recorded before the start: the service proves nothing unless it finds the phase
  // 'staged' and a check. The fresh id lets the waiting side skip progress left by an earlier
  // attempt.
  changeHandOver({ phase: 'staged', paths, check, failure: null });
  const started = await controlService('start');
  if (!started.success) return { ...started, ...(await rollBack()), step: 'start' };
  // Asked at every 40th turn of 50 ms, so about every two seconds, to notice a service that
  // stopped without reporting.
  const isGone = async () => (await readServiceStatus('server')).state === 'stopped';
  const failure = await awaitFolderCheck(userDataFile(), isGone);
  if (failure) return { success: false, ...failure, ...(await rollBack()) };
  // The windows save what they are sending, which includes this call.
  setImmediate(() => void leave());
  return { success: true };
}

async function leave(): Promise<void> {
  if (await saveAllWindows()) {
    console.log('[vuzo] the service takes the practice over: the window restarts as its client');
    // Has to come before the restart, because the hand-over at the end of the process does nothing
    // unless it was asked for.
    leaveToServiceAtEnd();
    restartApplication();
    return;
  }
  // The caller has already been told of success, so a window that stays can only be reported
  // through the record and the announcement.
  const failure: HandOverFailure = { step: 'profile', errorCode: 'windows_stay', ...(await rollBack()) };
  changeHandOver({ failure });
  announce('service', null);
}

function findObstacle(): Pick<ServiceResult, 'reason' | 'path' | 'message'> | null {
  try {
    getMultiPorts();
  } catch {
    const path = getMultiPortsConfigPath();
    return { reason: 'ports_unreadable', path, message: `${path} cannot be read` };
  }
  // A folder that exists without being ours stops the hand-over now, while nothing has been
  // changed. One that doesn't exist is no obstacle.
  const profile = windowProfileOf(userDataFile());
  return existsSync(profile) && !isOurs(profile) ? { reason: 'window_folder_foreign', path: profile } : null;
}

function unplanned(error: Error): ServiceResult {
  const failure = {
    success: false,
    step: 'profile',
    errorCode: 'profile_failed',
    message: error.message,
  } as const;
  return error instanceof UntranslatedPathsError
    ? { ...failure, reason: 'paths_untranslated', path: error.path }
    : failure;
}

async function requireStopped(): Promise<ServiceResult> {
  const { state, error } = await readServiceStatus('server');
  if (state === 'stopped') return { success: true };
  const message = error ?? `The service is ${state}`;
  return { success: false, step: 'register', errorCode: 'service_not_ready', message, state };
}

async function register(password: string): Promise<ServiceResult> {
  const wasThere = (await readServiceStatus('server')).state !== 'off';
  const result = await runElevatedStep('register', password, ['--ports', openPorts()]);
  // When the outcome is unclear, the state before decides. 'off' before and 'stopped' after counts
  // as created here; 'stopped' both times leaves the record as it was, so that a roll-back doesn't
  // take this attempt for the origin of an older service.
  const isCreated = result.created || (result.indeterminate && !wasThere);
  if (isCreated && (await readServiceStatus('server')).state !== 'off')
    changeHandOver({ createdService: true });
  return result.success ? result : { ...result, step: 'register' };
}

/** Ends a hand-over that this application still serves through. The service never had the practice. */
async function rollBack(): Promise<{ undone: boolean }> {
  changeHandOver({ phase: null, paths: [], check: null });
  const stopped = await controlService('stop');
  // A missing service is as good as a stopped one. After any other failure to stop, it is not
  // removed either.
  if (!stopped.success && stopped.errorCode !== 'service_missing') return { undone: false };
  // A service that the application didn't register stays registered; stopping it is enough.
  if (!readHandOver().createdService) return { undone: true };
  const { success } = await runElevatedStep('remove');
  // If the removal fails the mark stays, so a later roll-back tries again.
  if (success) changeHandOver({ createdService: false });
  return { undone: success };
}
