import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import {
  getIsClient,
  getIsDuty,
  getIsMulti,
  getSingleDbPath,
  setDbPath,
  setDoctorName,
  setIsDuty,
  setIsMulti,
  userDataFile,
} from '#backend/core/data/installation.ts';
import { writeFileAtomic } from '#backend/core/files/files.ts';
import { refuse } from '#backend/core/refusal.ts';
import { closeDatabase, getDatabase } from './doctor-databases.ts';

/** A file with the time at which this copy of the data became active, to find the newest of several copies. */
const ACTIVE_DRIVE = 'active-drive';

/** Marks the folder's database as the copy in use from now on. */
export function markAsActive(folder: string): void {
  writeFileAtomic(join(folder, ACTIVE_DRIVE), String(Math.floor(Date.now() / 1000)));
}

/**
 * Switches to the data folder of a removable drive if it holds a newer copy than the active one. Returns the folder
 * to use.
 */
export function detectAndSetDbUsbDrive(current: string, mountPoints: readonly string[] | null): string {
  if (getIsMulti()) return current;
  const { maxUnixtime, selectedDrivePath } = findNewestFlashDriveBackup(mountPoints);
  if (selectedDrivePath === null || maxUnixtime! <= (activeSince(current) ?? 0)) return current;
  return setDbPath(join(selectedDrivePath, 'corvan-tide'));
}

export const isDutyDriveMissing = (): boolean =>
  getIsDuty() === true && !getIsClient() && !getIsMulti() && !existsSync(join(getSingleDbPath(), 'db.db'));

export function findNewestFlashDriveBackup(mountPoints: readonly string[] | null) {
  let maxUnixtime: number | null = null;
  let selectedDrivePath: string | null = null;
  for (const mountPoint of mountPoints ?? []) {
    const since = activeSince(join(mountPoint, 'corvan-tide'));
    if (since === null || (maxUnixtime !== null && since <= maxUnixtime)) continue;
    maxUnixtime = since;
    selectedDrivePath = mountPoint;
  }
  return { maxUnixtime, selectedDrivePath };
}

function activeSince(folder: string): number | null {
  const mark = join(folder, ACTIVE_DRIVE);
  try {
    accessSync(mark, constants.R_OK | constants.W_OK);
    const seconds = Number.parseInt(readFileSync(mark, 'utf8').trim(), 10);
    return Number.isNaN(seconds) ? null : seconds;
  } catch (error) {
    console.log(`no access ${mark}: ${(error as Error).message}`);
    return null;
  }
}

/** Converts a single-doctor installation to a multi-doctor one. The old database file stays where it is, unused. */
export function convertToSeveralDoctors(doctor: DoctorCode): void {
  if (getIsMulti()) refuse('Already Multi');
  const db = getDatabase(doctor) ?? refuse('Database connection not found');
  const row = db.get<Record<'title' | 'name' | 'surname' | 'code_prestataire', string>>`
    SELECT title, name, surname, code_prestataire FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
  const code = DoctorCode.parse(row?.code_prestataire);
  if (!row || !code) refuse('No doctor found or code_prestataire missing');

  const folder = userDataFile('multi-corvan-tide', code);
  // Not awaited: a write to the old database after the copy would be lost.
  writeFileAtomic(join(folder, 'db.db'), db.connection.serialize());
  markAsActive(folder);
  setDoctorName(`${row.title} ${row.name} ${row.surname}`.trim(), code);
  setIsMulti(true);
  setIsDuty(false);
  setDbPath(userDataFile('corvan-tide'));
  closeDatabase(doctor);
}
