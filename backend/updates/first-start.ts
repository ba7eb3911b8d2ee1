import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_HELD, ownEnvironment, programFolder, startAgain } from '#desktop/program.ts';
import { getDbPath, heldDoctors, setUserDataFolder } from '../core/data/installation.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { version as ownVersion } from '../core/processes/version.ts';
import { openToRead } from '../db/database-file.ts';
import { recordedStep } from '../db/migrations.ts';
import { LAST_STEP } from '../db/steps/steps.ts';
import { programOf } from './trial.ts';

/** What the new version tells the earlier one, which watches it. */
export type StartMessage = 'opens-data' | 'started';

const SHORTEST_PATIENCE_MS = 120_000;
const PATIENCE = 'first-start-ms';

/** Notes how long a version may be silent while it starts, from the time that its trial took. */
export function notePatience(folder: string, trialMs: number): void {
  writeFileSync(join(folder, PATIENCE), String(Math.max(SHORTEST_PATIENCE_MS, Math.round(5 * trialMs))));
}

function patienceFor(folder: string): number {
  try {
    return Number(readFileSync(join(folder, PATIENCE), 'utf8')) || SHORTEST_PATIENCE_MS;
  } catch {
    return SHORTEST_PATIENCE_MS;
  }
}

/**
 * Run by the start script in the earlier version after an update: starts the new one, and stays until that ends.
 * Returns why it failed, if this version must take over.
 */
export async function watchFirstStart(
  version: string,
  dataFolder: string,
  options: readonly string[],
): Promise<string> {
  const folder = versionFolder(version);
  const child = start(folder, options);
  const failure = await outcomeOf(child, patienceFor(folder));
  if (failure === null) return process.exit(child.exitCode ?? 0);
  console.error(`[updates] ${version} did not start: ${failure}`);
  setUserDataFolder(dataFolder);
  if (!knowsAllData()) {
    // Only the new version can open what it has migrated. Started without a watch, it says itself what is wrong.
    setCurrentVersion(version);
    // The service's host does it after any failure.
    if (!isForService(options)) startAgain();
    return process.exit(1);
  }
  setCurrentVersion(ownVersion);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return failure;
}

/**
 * For a window of the practice's service, which watches the update itself: a window that doesn't start must not take
 * back what the service runs on.
 */
export async function runVersion(version: string, options: readonly string[]): Promise<never> {
  const child = start(versionFolder(version), options, false);
  const [code] = await once(child, 'exit');
  return process.exit(code ?? 1);
}

export const versionFolder = (version: string) => join(programFolder!, 'versions', version);

/** Makes the next start run a version. With an earlier one it is watched by that. */
export function setCurrentVersion(version: string, earlier?: string): void {
  writeFileAtomic(
    join(programFolder!, 'current'),
    `${[version, earlier].filter(Boolean).join(' ')}\n`,
    0o644,
  );
}

/** The service's host asks the back end to quit through its standard input. */
const isForService = (options: readonly string[]) => options.includes('--service');

function start(folder: string, options: readonly string[], isWatched = true): ChildProcess {
  const [program, main] = programOf(folder);
  const child = spawn(program, [`--env-file=${join(folder, 'services.env')}`, main, ...options], {
    env: ownEnvironment(),
    stdio: [
      isForService(options) ? 'inherit' : 'ignore',
      'inherit',
      'inherit',
      ...(isWatched ? ['ipc' as const] : []),
    ],
    windowsHide: true,
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => child.kill(signal));
  return child;
}

/** Resolves when the process has ended: null after a good start or an orderly end, or else what went wrong. */
function outcomeOf(child: ChildProcess, silenceMs: number): Promise<string | null> {
  return new Promise((resolve) => {
    let hasStarted = false;
    const giveUp = () => {
      child.removeAllListeners('exit');
      child.on('exit', () => resolve('it does not answer'));
      child.kill('SIGKILL');
    };
    const silence = setTimeout(giveUp, silenceMs);
    child.on('message', (message: StartMessage) => {
      if (!hasStarted) silence.refresh();
      if (message !== 'started') return;
      hasStarted = true;
      clearTimeout(silence);
    });
    child.on('error', (error) => resolve(error.message));
    child.on('exit', (code, signal) => {
      clearTimeout(silence);
      // Somebody ended it, or the program was opened twice and the first one still migrates the data.
      const isOrderly =
        hasStarted ||
        code === 0 ||
        code === DATA_HELD ||
        ['SIGINT', 'SIGTERM', 'SIGHUP'].includes(signal ?? '');
      resolve(isOrderly ? null : `it ended (${signal ?? code})`);
    });
  });
}

/** Whether this version can still open every database, after a newer one may have migrated some. */
function knowsAllData(): boolean {
  return heldDoctors().every((doctor) => {
    try {
      const db = openToRead(join(getDbPath(doctor), 'db.db'));
      const step = recordedStep(db);
      db.close();
      return step <= LAST_STEP;
    } catch {
      // What is missing or damaged is so for both versions.
      return true;
    }
  });
}
