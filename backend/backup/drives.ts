import { accessSync, constants, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { desktop } from '../core/desktop.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath } from '../core/installation.ts';

/** Returns the mount points of the removable drives. */
export async function listSystemDrives(): Promise<string[]> {
  try {
    const paths: unknown[] =
      process.env.IS_TEST === '1'
        ? JSON.parse(process.env.E2E_REMOVABLE_DRIVES ?? '[]')
        : await desktop().system.removableDrives();
    return [...new Set(paths)].filter(
      (path): path is string =>
        typeof path === 'string' && !!statSync(path, { throwIfNoEntry: false })?.isDirectory(),
    );
  } catch (error) {
    console.error('Error listing drives:', (error as Error).message);
    return [];
  }
}

/** Returns the writable ones, or null. With a doctor, the drive that holds that doctor's database is left out. */
export async function listBackupDrives(doctor: DoctorCode | null): Promise<string[] | null> {
  const drives = (await listSystemDrives()).filter(
    (path) =>
      isWritable(path) && (!doctor || resolve(getDbPath(doctor)) !== resolve(join(path, 'corvan-tide'))),
  );
  return drives.length ? drives : null;
}

function isWritable(path: string): boolean {
  try {
    accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
