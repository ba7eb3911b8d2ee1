import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import { DECLINED, startCompanion } from '../../core/processes/companion.ts';
import { serverFolder } from '../../core/processes/service-mode.ts';
import { applicationOption, HELPER_MISSING, objectIn } from './companion.ts';
import { codeOf, filled } from './fields.ts';

export type ElevatedStep = 'register' | 'remove' | 'allow-workstations';

/** Windows itself withdraws an administrator prompt after two minutes. */
const PROMPT_MS = 150_000;

/**
 * Runs a step for which Windows asks for administrator rights. The password reaches the companion through its input
 * only. `more` are further options of the companion. Never throws.
 */
export async function runElevatedStep(
  step: ElevatedStep,
  password: string | null = null,
  more: readonly string[] = [],
  promptMs: number = PROMPT_MS,
): Promise<ElevatedStepResult> {
  const result = join(tmpdir(), `zuv-vuzo-service-${randomUUID()}.json`);
  const status = `${result}.status`;
  console.log('[vuzo-service] launching elevated step:', step);
  const files = ['--result', result, '--status', status, ...more];
  const child = startCompanion([step, ...files, ...applicationOption(), '--data', serverFolder()]);
  if (!child) return failure('helper_missing', HELPER_MISSING);

  let isGivenUp = false;
  const timer = setTimeout(() => {
    // The companion creates the same file when the prompt is answered, and does nothing if it comes too late.
    isGivenUp = createFile(status);
    if (isGivenUp) child.kill('SIGKILL');
    else console.log('[vuzo-service] the elevated step runs on: waited for to its end');
  }, promptMs);
  let errors = '';
  child.stderr?.on('data', (piece) => (errors += piece));
  child.stdout?.resume();
  child.stdin?.on('error', () => undefined);
  const input = Buffer.from(password ?? '');
  child.stdin?.end(input, () => input.fill(0));
  const code = await new Promise<number | null>((resolve) => {
    child.once('error', ({ message }) => {
      console.error('[vuzo-service] helper did not start:', message);
      resolve(null);
    });
    child.once('close', resolve);
  });
  clearTimeout(timer);
  if (errors) console.error('[vuzo-service] helper:', errors.slice(0, 500));

  const outcome = isGivenUp
    ? failure('uac_timeout', 'Administrator permission was not given in time')
    : code === DECLINED
      ? failure('uac_declined', 'Administrator permission was declined')
      : readResult(result, code);
  for (const file of [result, status]) rmSync(file, { force: true });
  console.log('[vuzo-service] step outcome', step, JSON.stringify(outcome));
  return outcome;
}

/** False if it exists already. */
function createFile(path: string): boolean {
  try {
    writeFileSync(path, '', { flag: 'wx' });
    return true;
  } catch {
    return false;
  }
}

function readResult(file: string, code: number | null): ElevatedStepResult {
  try {
    return elevatedResult.parse(objectIn(readFileSync(file, 'utf8')));
  } catch {
    const message = `zuv-winhelper did not report a result (exit ${code ?? '?'})`;
    return { ...failure('unknown', message), indeterminate: true };
  }
}

const failure = (errorCode: string, message: string): ElevatedStepResult =>
  elevatedResult.parse({ success: false, errorCode, message });

const flag = z.boolean().catch(false);
const names = z.array(z.string()).catch([]);

const elevatedResult = z
  .object({
    success: z.boolean(),
    /** No result was reported: the step may have been done. */
    indeterminate: flag,
    errorCode: filled,
    message: filled,
    account: filled,
    otherAccount: filled,
    otherBinaryPath: filled,
    gpo: filled,
    gpoErrors: names,
    path: filled,
    logonError: z.number().optional().catch(undefined),
    seconds: z.number().optional().catch(undefined),
    rightGranted: flag,
    rightRevoked: flag,
    /** The other services of this account, for which it keeps the right, or may need it. */
    rightKeptFor: names,
    rightUncertain: names,
    removed: z.boolean().optional().catch(undefined),
    markedForDelete: flag,
    created: flag,
  })
  .transform((result) => ({ ...result, errorCode: codeOf(result) }));

export type ElevatedStepResult = z.infer<typeof elevatedResult>;
