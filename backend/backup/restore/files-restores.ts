/*
 * Keeps one document restore per doctor in memory and pairs it with a job file on disk. Starting
 * and resuming meet in the same step, which registers the restore and then runs it unawaited. Jobs
 * that an earlier process left behind are picked up by resuming, so stopping all restores deletes
 * no job file here, while cancelling one does.
 */
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors, knownDoctors } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import type { BackupKeys } from '../keys.ts';
import { FilesRestore } from './files-restore.ts';
import { deleteFilesRestoreJob, type FilesRestoreJob, loadFilesRestoreJob, newJob } from './job-file.ts';

/** At most one per doctor. A finished one stays, so that windows can still show its outcome. */
export const filesRestores = new Map<DoctorCode, FilesRestore>();

/** Whether missing documents can be had before their turn. */
export const isRestoringFiles = (doctor: DoctorCode): boolean => filesRestores.get(doctor)?.isActive ?? false;

function begin(doctor: DoctorCode, job: FilesRestoreJob): FilesRestore {
  const restore = new FilesRestore(doctor, job);
  filesRestores.set(doctor, restore);
  void restore.run();
  return restore;
}

export function startFilesRestore(doctor: DoctorCode, keys: BackupKeys, root: string | null): FilesRestore {
  if (!heldDoctors().includes(doctor) || !knownDoctors().includes(doctor)) refuse('doctor_not_found');
  if (filesRestores.get(doctor)?.isActive) refuse('files_restore_in_progress');
  // An inactive job goes together with its .bak, which loading would otherwise fall back on.
  deleteFilesRestoreJob(doctor);
  return begin(doctor, newJob(doctor, keys, root));
}

export function resumeFilesRestores(): void {
  for (const doctor of heldDoctors()) {
    const job = loadFilesRestoreJob(doctor);
    // A finished outcome can be shown until the next start only.
    if (job?.state === 'done') deleteFilesRestoreJob(doctor);
    else if (job) begin(doctor, job);
  }
}

export async function stopFilesRestores(): Promise<void> {
  await Promise.all([...filesRestores.values()].map((restore) => restore.stop()));
  filesRestores.clear();
}

export async function cancelFilesRestore(doctor: DoctorCode): Promise<void> {
  // Stopping begins first but is awaited last, so windows hear of the cancellation without waiting
  // for the restore to wind down.
  const stopped = filesRestores.get(doctor)?.stop();
  filesRestores.delete(doctor);
  deleteFilesRestoreJob(doctor);
  announce('filesRestore', doctor);
  await stopped;
}
