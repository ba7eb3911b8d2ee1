import type { Call } from '../../core/operation.ts';
import { isServiceClient } from '../../core/processes/service-mode.ts';
import { workstationOperations } from '../../workstation/operations.ts';
import { restartApplication, saveAllWindows } from '../../workstation/workstation.ts';
import type { ServiceResult } from '../results.ts';
import { controlService } from '../status/control.ts';
import { runElevatedStep } from '../status/elevated-step.ts';
import { readServiceStatus } from '../status/status.ts';
import { changeHandOver } from './record.ts';

/**
 * Makes this application the practice's server again. Its next start brings the person's things back, since the browser
 * has closed by then.
 */
export async function returnToServer(ask: Call['ask']): Promise<ServiceResult> {
  if (!isServiceClient()) return { success: false, step: 'remove', errorCode: 'unsupported' };
  // A service that doesn't answer can still be removed.
  const isWorking = await ask(workstationOperations['is-computer-working'], {}).catch(() => false);
  if (isWorking) return { success: false, errorCode: 'busy' };
  const before = await readServiceStatus('serviceClient');
  changeHandOver({ phase: 'returning', failure: null });
  const removed = before.state === 'off' ? { success: true } : await removeService();
  if (!removed.success) {
    changeHandOver({ phase: 'complete' });
    return before.state === 'running' ? keepServing(removed) : removed;
  }
  changeHandOver({ phase: 'removed', createdService: false });
  // The windows save what they are sending, which includes this call.
  setImmediate(async () => {
    // Nobody can stay: the service is gone.
    await saveAllWindows();
    console.log('[vuzo] the service is gone: the window restarts as the server');
    restartApplication();
  });
  return removed;
}

/** Asks for administrator rights first, so a declined prompt leaves the service running. */
export async function removeService(): Promise<ServiceResult> {
  const result = await runElevatedStep('remove');
  const isConfirmed = result.success && (result.removed !== undefined || result.markedForDelete);
  if (!result.success && !result.indeterminate) return { ...result, step: 'remove' };
  const { state, error } = await readServiceStatus('serviceClient');
  if (state === 'off' || (isConfirmed && result.markedForDelete)) return { ...result, success: true };
  if (!result.success) return { ...result, step: 'remove', indeterminate: false };
  const message = error ?? `The service is ${state}`;
  return { success: false, step: 'remove', errorCode: 'service_still_there', message, state };
}

/** A failed removal may have stopped it. */
async function keepServing(failure: ServiceResult): Promise<ServiceResult> {
  if ((await readServiceStatus('serviceClient')).state === 'running') return failure;
  const started = await controlService('start');
  return started.success ? failure : { ...started, step: 'start' };
}
