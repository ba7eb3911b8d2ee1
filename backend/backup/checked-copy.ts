import { existsSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getBackupsPath } from '../core/data/installation.ts';
import { requireAnswer } from '../core/files/disk-answers.ts';
import { foldersIn } from '../core/files/files.ts';
import { freeBytesAt } from '../core/files/free-space.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { backupProcess } from './process.ts';
import { stageCopy } from './restore/stage.ts';
import { refuseKnownError } from './writer.ts';

/** A complete copy of a doctor's database from before an import, to which he can go back. */
export interface CheckedCopy {
  /** The purpose and the time, such as "exchange-2026-12-27T15-30-00-000Z". */
  id: string;
  doctor: DoctorCode;
  file: string;
  bytes: number;
}

/** What must stay free on a disk, so that the practice can go on working. */
const RESERVE_BYTES = 200_000_000;

const copiesOf = (doctor: DoctorCode, ...names: string[]) => join(getBackupsPath(doctor), 'copies', ...names);

/** Copies and checks the whole database while work goes on. Refuses before it fills the disk. */
export async function makeCheckedCopy(doctor: DoctorCode, purpose: string): Promise<CheckedCopy> {
  const { file } = databaseOf(doctor);
  const id = `${purpose}-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  await requireAnswer(getBackupsPath(doctor));
  mkdirSync(copiesOf(doctor), { recursive: true, mode: 0o700 });
  try {
    requireRoomForCopy(file, copiesOf(doctor));
    await backupProcess().takeSnapshot(file, copiesOf(doctor, id));
  } catch (error) {
    removeCheckedCopy(doctor, id);
    refuseKnownError(error);
  }
  return copyOf(doctor, id);
}

/** The newest first. Refuses if their disk doesn't answer: some practices keep the folder on a network drive. */
export async function listCheckedCopies(doctor: DoctorCode, purpose: string): Promise<CheckedCopy[]> {
  await requireAnswer(getBackupsPath(doctor));
  return foldersIn(copiesOf(doctor))
    .filter((id) => id.startsWith(`${purpose}-`) && existsSync(copiesOf(doctor, id, 'db.db')))
    .sort()
    .reverse()
    .map((id) => copyOf(doctor, id));
}

export const removeCheckedCopy = (doctor: DoctorCode, id: string): void =>
  rmSync(copiesOf(doctor, id), { recursive: true, force: true });

/** The next start of the application puts the copy into the database's place. What was written since is set aside. */
export const stageCheckedCopy = ({ doctor, file }: CheckedCopy): Promise<void> => stageCopy(doctor, file);

/** Refuses to copy a database into a folder whose disk that would fill. */
export function requireRoomForCopy(file: string, folder: string): void {
  if (freeBytesAt(folder) < sizeOf(file) + sizeOf(`${file}-wal`) + RESERVE_BYTES) refuse('disk_full');
}

function copyOf(doctor: DoctorCode, id: string): CheckedCopy {
  const file = copiesOf(doctor, id, 'db.db');
  return { id, doctor, file, bytes: sizeOf(file) };
}

const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
