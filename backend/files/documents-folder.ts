import { readFileSync } from 'node:fs';
import { readdir, stat, statfs } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { z } from 'zod';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { userDataFile } from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { AWAKE_MS, askDisk, isThere, requireAnswer } from '../core/files/disk-answers.ts';
import { documentsDiskId } from '../core/files/documents-disk.ts';
import { readJsonIfWhole, writeJson } from '../core/files/files.ts';
import { desktop } from '../core/processes/desktop.ts';
import { refuse } from '../core/refusal.ts';

const registration = z.object({ folder: z.string(), diskId: z.string() });
type Registration = z.output<typeof registration>;

const fileOf = (doctor: DoctorCode) => userDataFile('doctors', doctor, 'documentsDisk.json');
const held = new Map<string, Registration | null>();

/** The disk that was chosen for a doctor's documents, or null if they are beside the databases. */
function registeredDisk(doctor: DoctorCode): Registration | null {
  const file = fileOf(doctor);
  if (!held.has(file))
    held.set(
      file,
      registration
        .nullable()
        .catch(null)
        .parse(readJsonIfWhole(file) ?? null),
    );
  return held.get(file)!;
}

/** The folder in which "files" stands. */
export const filesBaseFolder = (doctor: DoctorCode): string =>
  registeredDisk(doctor)?.folder ?? userDataFile();

export const filesRootOfDoctor = (doctor: DoctorCode): string =>
  join(filesBaseFolder(doctor), 'files', doctor);

/** Refuses while another disk, or none that answers, is where the doctor's documents are kept. */
export async function requireDocumentsDisk(doctor: DoctorCode): Promise<void> {
  await requireAnswer(filesRootOfDoctor(doctor));
  const disk = registeredDisk(doctor);
  if (disk) await documentsDiskId(join(disk.folder, 'files'), disk.diskId);
}

/** The same for a deletion, which would otherwise leave the bytes on a disk that comes back. */
export async function requireDiskForDeletion(doctor: DoctorCode): Promise<void> {
  try {
    await requireDocumentsDisk(doctor);
  } catch {
    refuse('FILES_DISK_UNAVAILABLE', { folder: filesRootOfDoctor(doctor) });
  }
}

export const hasDocuments = ({ db }: Pick<DoctorData, 'db'>): boolean =>
  !!db.value`SELECT 1 FROM files LIMIT 1`;

/** Chooses the disk for the documents of a doctor who has none yet; null for the one of the databases. */
export async function setFilesBaseFolder({ db, doctor }: DoctorData, folder: string | null): Promise<void> {
  if (folder) await requireAnswer(folder);
  if (hasDocuments({ db })) refuse('documents_disk_fixed');
  const chosen = folder && { folder, diskId: await documentsDiskId(join(folder, 'files'), null) };
  writeJson(fileOf(doctor), chosen || null);
  held.set(fileOf(doctor), chosen || null);
}

export interface DocumentsDisk {
  /** The folder in which "files" stands. */
  folder: string;
  freeBytes: number | null;
  isCurrent: boolean;
}

/** The disks on which a doctor's documents can be kept: that of the databases, then the others that stay in place. */
export async function listDocumentsDisks(doctor: DoctorCode | null): Promise<DocumentsDisk[]> {
  const own = userDataFile();
  const current = doctor ? filesBaseFolder(doctor) : own;
  const removable = await desktop()
    .system.removableDrives()
    .catch(() => []);
  const device = (await stat(own)).dev;
  const others = await Promise.all(
    (await mountedDisks()).map(async (folder) => {
      const isUsable =
        !removable.some((drive) => parse(drive).root === folder || drive === folder) &&
        (await askDisk(folder, AWAKE_MS)) === 'writable' &&
        (await stat(folder)).dev !== device;
      return isUsable ? [folder] : [];
    }),
  );
  return Promise.all(
    [...new Set([own, ...others.flat(), current])].map(async (folder) => ({
      folder,
      freeBytes: await freeBytesIn(folder),
      isCurrent: folder === current,
    })),
  );
}

/** Returns null where that can't be told. */
export async function freeBytesIn(folder: string): Promise<number | null> {
  if (!(await isThere(folder, AWAKE_MS))) return null;
  return statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => null,
  );
}

async function mountedDisks(): Promise<string[]> {
  if (process.platform === 'win32')
    return Array.from({ length: 24 }, (_, index) => `${String.fromCharCode(67 + index)}:\\`);
  if (process.platform === 'darwin')
    return (await readdir('/Volumes').catch(() => [])).map((name) => join('/Volumes', name));
  return readFileSync('/proc/mounts', 'utf8')
    .split('\n')
    .flatMap((line) => {
      const [source = '', folder = ''] = line.split(' ');
      const isDisk = source.startsWith('/dev/') && !/^\/dev\/(loop|sr)/.test(source);
      return isDisk && !/^\/(boot|etc|snap)\b/.test(folder) ? folder.replaceAll('\\040', ' ') : [];
    });
}
