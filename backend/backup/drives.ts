import { join, resolve } from 'node:path';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath } from '../core/data/installation.ts';
import { AWAKE_MS, askDisk } from '../core/files/disk-answers.ts';
import { desktop } from '../core/processes/desktop.ts';

/** Returns the mount points of the removable drives. A drive that doesn't answer is left out. */
export const listSystemDrives = async (): Promise<string[]> =>
  (await drivesWithin()).flatMap(({ path, state }) => (state === 'silent' ? [] : path));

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

interface Drive {
  path: string;
  state: 'writable' | 'readOnly' | 'silent';
}

async function drivesWithin(limitMs?: number): Promise<Drive[]> {
  try {
    const paths: unknown[] =
      process.env.IS_TEST === '1'
        ? JSON.parse(process.env.E2E_REMOVABLE_DRIVES ?? '[]')
        : await desktop().system.removableDrives();
    const asked = [...new Set(paths)].filter((path) => typeof path === 'string');
    const drives = asked.map(async (path) => ({ path, state: await askDisk(path, limitMs) }));
    return (await Promise.all(drives)).filter((drive): drive is Drive =>
      ['writable', 'readOnly', 'silent'].includes(drive.state),
    );
  } catch (error) {
    console.error('Error listing drives:', (error as Error).message);
    return [];
  }
}
