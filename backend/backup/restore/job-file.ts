import { randomUUID } from 'node:crypto';
import { existsSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { z } from 'zod';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { seal, unseal } from '../../core/data/sealed.ts';
import { readJson, writeJson } from '../../core/files/files.ts';
import type { BackupKeys } from '../keys.ts';

const hexKey = /^[\da-f]{64}$/;
const count = z.number().int().min(0).catch(0);
const now = () => new Date().toISOString();

const jobSchema = z.object({
  version: z.literal(1),
  jobId: z
    .string()
    .min(1)
    .catch(() => randomUUID()),
  doctorCode: z.string(),
  secretPublicKey: z.string().regex(hexKey),
  encryptionKey: z.string(),
  /** The folder or drive to read from, or null for the remote service. */
  root: z.string().nullable().catch(null),
  createdAt: z.string().catch(now),
  updatedAt: z.string().catch(now),
  state: z.enum(['pending', 'running', 'failed', 'done']).catch('pending'),
  total: count,
  restored: count,
  failed: count,
  missing: count,
  /** By uuid, the number of passes in which a document failed. */
  failures: z.record(z.string(), count).catch({}),
  /** The documents that will never come. */
  skipped: z.array(z.string()).catch([]),
  revision: count,
  lastError: z.string().nullable().catch(null),
});
export type FilesRestoreJob = z.output<typeof jobSchema>;

export const jobFileOf = (doctor: DoctorCode): string =>
  userDataFile('doctors', doctor, 'files-restore.json');
const versionsOf = (doctor: DoctorCode) => [jobFileOf(doctor), `${jobFileOf(doctor)}.bak`] as const;

export const newJob = (doctorCode: DoctorCode, keys: BackupKeys, root: string | null): FilesRestoreJob =>
  structuredClone(jobSchema.parse({ version: 1, doctorCode, ...keys, root }));

export const storedFormOf = (job: FilesRestoreJob): FilesRestoreJob => ({
  ...job,
  encryptionKey: seal(job.encryptionKey),
});

/** Falls back on the previous version. A damaged one is put aside; one that can't be read just now stays. */
export function loadFilesRestoreJob(doctor: DoctorCode): FilesRestoreJob | null {
  for (const file of versionsOf(doctor).filter((each) => existsSync(each))) {
    try {
      const job = structuredClone(jobSchema.extend({ doctorCode: z.literal(doctor) }).parse(readJson(file)));
      const encryptionKey = hexKey.test(job.encryptionKey) ? job.encryptionKey : unseal(job.encryptionKey);
      const state = job.state === 'running' ? 'pending' : job.state;
      // Saves are throttled, so the stored revision may lag behind those that windows have seen.
      return { ...job, encryptionKey, state, revision: job.revision + 1_000_000 };
    } catch (error) {
      console.error(`[files-restore] ${file} is not usable:`, (error as Error).name);
      if (error instanceof SyntaxError || error instanceof z.ZodError) renameSync(file, `${file}.invalid`);
    }
  }
  return null;
}

/** Returns false if the doctor was removed. A failed write doesn't stop the job. */
export function saveFilesRestoreJob(doctor: DoctorCode, job: FilesRestoreJob): boolean {
  const [file, previous] = versionsOf(doctor);
  if (!existsSync(dirname(file))) return false;
  try {
    if (existsSync(file)) renameSync(file, previous);
    writeJson(file, storedFormOf(job));
  } catch (error) {
    console.error('[files-restore] job file write failed', error);
  }
  return true;
}

export function deleteFilesRestoreJob(doctor: DoctorCode): void {
  for (const file of versionsOf(doctor).toReversed()) rmSync(file, { force: true });
}
