import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { desktop } from '../core/desktop.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath } from '../core/installation.ts';

/** Returns the mount points of the removable drives. A drive that doesn't answer is left out. */
export const listSystemDrives = async (): Promise<string[]> =>
  (await drivesWithin(STARTING_MS)).flatMap(({ path, state }) => (state === 'silent' ? [] : path));

/**
 * Returns the writable ones, or null. With a doctor, the drive that holds that doctor's database is left out. A drive
 * that doesn't answer counts as well: its backup then says so.
 */
export async function listBackupDrives(doctor: DoctorCode | null): Promise<string[] | null> {
  const drives = (await drivesWithin(AWAKE_MS)).filter(
    ({ path, state }) =>
      state !== 'readOnly' && (!doctor || resolve(getDbPath(doctor)) !== resolve(join(path, 'corvan-tide'))),
  );
  return drives.length ? drives.map(({ path }) => path) : null;
}

/** What a drive that is awake needs at most, and one that must start first. */
const [AWAKE_MS, STARTING_MS] = [3000, 20_000];

interface Drive {
  path: string;
  state: 'writable' | 'readOnly' | 'silent';
}

async function drivesWithin(limitMs: number): Promise<Drive[]> {
  try {
    const paths: unknown[] =
      process.env.IS_TEST === '1'
        ? JSON.parse(process.env.E2E_REMOVABLE_DRIVES ?? '[]')
        : await desktop().system.removableDrives();
    const asked = [...new Set(paths)].filter((path) => typeof path === 'string');
    const drives = asked.map(async (path) => ({ path, state: await stateOf(path, limitMs) }));
    return (await Promise.all(drives)).filter((drive): drive is Drive => drive.state !== 'absent');
  } catch (error) {
    console.error('Error listing drives:', (error as Error).message);
    return [];
  }
}

type State = Drive['state'] | 'absent';

/** A drive that hangs is asked once: each question keeps a thread, and there are few. */
const questions = new Map<string, Promise<State>>();

function stateOf(path: string, limitMs: number): Promise<State> {
  const question = questions.get(path) ?? askDrive(path).finally(() => questions.delete(path));
  questions.set(path, question);
  const silence = new Promise<State>((resolve) => setTimeout(resolve, limitMs, 'silent').unref());
  return Promise.race([question, silence]);
}

async function askDrive(path: string): Promise<State> {
  const stats = await stat(path).catch(() => null);
  if (!stats?.isDirectory()) return 'absent';
  return access(path, constants.W_OK).then(
    () => 'writable',
    () => 'readOnly',
  );
}
