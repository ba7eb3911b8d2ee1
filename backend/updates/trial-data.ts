import { copyFileSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsMulti, heldDoctors, knownDoctors, userDataFile } from '../core/data/installation.ts';
import { freeBytesAt } from '../core/files/free-space.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { UpdateError } from './release.ts';

/** Larger files, such as downloaded directories, decide nothing at the start. */
const SMALL = 1_000_000;

/** The trial must find only the copies, and reach no other computer. */
const leadsOut = ['dataFolder.json', 'serverIpAndPort.json', 'clientToken.json', 'userPassword.json'];

/**
 * Copies this installation's settings and databases for the trial of a new version. They hold patients' data: call
 * `removeTrialData` afterwards, whatever happened.
 */
export async function copyTrialData(
  copyDatabase: (file: string, copy: string) => Promise<void>,
): Promise<string> {
  removeTrialData();
  const folder = trialFolder();
  mkdirSync(folder, { mode: 0o700 });
  const databases = heldDoctors().flatMap(databaseToTry);
  // The migration may write each page once more, and its log a third time.
  const needed = 3 * databases.reduce((sum, { file }) => sum + statSync(file).size, 0);
  if (freeBytesAt(folder) < needed) throw new UpdateError('disk_full', 'there is no room to try the update');
  for (const place of ['.', ...knownDoctors().map((doctor) => join('doctors', doctor))])
    copySmallFiles(userDataFile(place), join(folder, place));
  for (const { file, place } of databases) await copyDatabase(file, join(folder, place, 'db.db'));
  return folder;
}

const trialFolder = () => userDataFile('update-trial');

export function removeTrialData(): void {
  rmSync(trialFolder(), { recursive: true, force: true, maxRetries: 5 });
}

/** A database that this version can't open says nothing about the next one. */
function databaseToTry(doctor: DoctorCode): { file: string; place: string }[] {
  try {
    const { file } = databaseOf(doctor);
    return [{ file, place: getIsMulti() ? join('multi-corvan-tide', doctor) : 'corvan-tide' }];
  } catch (error) {
    console.warn(
      `[updates] the trial goes without the data of doctor ${doctor}: ${(error as Error).message}`,
    );
    return [];
  }
}

function copySmallFiles(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const { name } of readdirSync(from, { withFileTypes: true }).filter((entry) => entry.isFile())) {
    const file = join(from, name);
    const isSetting = name.endsWith('.json') || dirname(from) === userDataFile('doctors');
    if (isSetting && !leadsOut.includes(name) && statSync(file).size < SMALL)
      copyFileSync(file, join(to, name));
  }
}
