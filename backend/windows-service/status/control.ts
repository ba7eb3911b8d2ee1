import { z } from 'zod';
import { askCompanion, HELPER_MISSING } from './companion.ts';
import { codeOf, filled } from './fields.ts';

export interface ServiceControlResult {
  success: boolean;
  /** Set on failure. */
  errorCode?: string;
  message?: string;
  otherAccount?: string;
  otherBinaryPath?: string;
  /** Windows' number of the error. */
  logonError?: number;
  /** The service's account couldn't log on. */
  logon: boolean;
  /** Windows' number of the service's state. */
  serviceState?: number;
  wasRunning: boolean;
}

/** Stopping waits until long work, such as a backup, has ended. */
const TIMEOUTS_MS = { start: 90_000, stop: 17 * 60_000 };

/** Starts the service, or stops it and waits until it has ended. Asks for no administrator rights, and never throws. */
export async function controlService(command: 'start' | 'stop'): Promise<ServiceControlResult> {
  const { answer, problem, code } = await askCompanion(['service-control', command], TIMEOUTS_MS[command]);
  const none = { success: false, logon: false, wasRunning: false };
  if (problem === HELPER_MISSING) return { ...none, errorCode: 'helper_missing', message: problem };
  const result = answer
    ? controlResult.parse(answer)
    : {
        ...none,
        errorCode: 'unknown',
        message: `zuv-winhelper did not report a result (exit ${code ?? '?'})`,
      };
  console.log('[vuzo-service] service-control', command, JSON.stringify(result));
  return result;
}

const controlResult = z
  .object({
    success: z.boolean().catch(false),
    errorCode: filled,
    message: filled,
    otherAccount: filled,
    otherBinaryPath: filled,
    error: z.number().optional().catch(undefined),
    logon: z.boolean().catch(false),
    state: z.number().optional().catch(undefined),
    wasRunning: z.boolean().catch(false),
  })
  .transform(
    ({ error, state, ...result }): ServiceControlResult => ({
      ...result,
      errorCode: codeOf(result),
      logonError: error,
      serviceState: state,
    }),
  );
