import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { AWAKE_MS, requireAnswer } from '../../core/files/disk-answers.ts';
import { readJson, writeJson } from '../../core/files/files.ts';

/*
 * A package is written beside its place, and moved there once it is whole. What a killed export leaves is named here, to
 * be removed at the next start, or once the drive is back.
 */

const noteOf = (doctor: DoctorCode) => userDataFile('exchange', `unfinished-${doctor}.json`);

export function noteUnfinished(doctor: DoctorCode, path: string): void {
  mkdirSync(dirname(noteOf(doctor)), { recursive: true, mode: 0o700 });
  writeJson(noteOf(doctor), { path });
}

/** Removes what is left of the doctor's last export, if that didn't end. */
export async function removeUnfinished(doctor: DoctorCode, longestMs?: number): Promise<void> {
  const note = noteOf(doctor);
  if (!existsSync(note)) return;
  try {
    const { path } = readJson(note) as { path: string };
    await requireAnswer(dirname(path), longestMs);
    const isPart = (name: string) =>
      name.startsWith(`${basename(path)}.`) && /\.[\da-f]{12}\.part$/.test(name);
    for (const name of readdirSync(dirname(path)).filter(isPart)) rmSync(join(dirname(path), name));
    rmSync(note);
  } catch (error) {
    // The drive may be gone for now.
    console.warn('data-exchange: an unfinished package could not be removed', error);
  }
}

/** The application's start waits for it. */
export async function removeAllUnfinished(): Promise<void> {
  await Promise.all(heldDoctors().map((doctor) => removeUnfinished(doctor, AWAKE_MS)));
}
