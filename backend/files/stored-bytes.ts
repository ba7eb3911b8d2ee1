import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream, existsSync, rmSync } from 'node:fs';
import { access, copyFile, link, mkdir, open, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { extensionPoint } from '#shared/extension-point.ts';
import {
  extensionOfBytes,
  isKnownExtension,
  normalizeExtension,
  SIGNATURE_BYTES,
} from '#shared/files/file-types.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { normalizeUuidHex } from '../core/data/uuid.ts';
import type { DoctorData } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { AWAKE_MS, requireAnswer } from '../core/files/disk-answers.ts';
import { closed } from '../core/files/files.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { legacyStoredFilePath } from '../db/migration-context.ts';
import { filesRootOfDoctor, requireDocumentsDisk } from './documents-folder.ts';

/** What names a document's bytes on disk. */
export interface StoredFileRef {
  uuid: Uint8Array | string | null;
  type: string | null;
}

export interface WrittenBytes extends StoredFileRef {
  uuid: Buffer;
  type: string;
  path: string;
  size: number;
  /** In hexadecimal, if it was asked for. */
  sha256: string | null;
}

const incomingFolder = (doctor: DoctorCode) => join(filesRootOfDoctor(doctor), 'incoming');

/** Only hexadecimal digits and a checked extension become part of the path. Null for a row without a uuid. */
export function storedFilePath(doctor: DoctorCode, { uuid, type }: StoredFileRef): string | null {
  const hex = normalizeUuidHex(uuid);
  if (hex?.length !== 32) return null;
  return join(filesRootOfDoctor(doctor), 'documents', hex.slice(0, 2), `${hex}.${normalizeExtension(type)}`);
}

export interface Purpose {
  /** It can wait for the documents that somebody opens. */
  isThumbnail?: boolean;
}

/** Puts a missing document's bytes at their path, for example from a backup. Returns whether it did. */
export const missingFileSources =
  extensionPoint<
    (doctor: DoctorCode, file: StoredFileRef, path: string, purpose: Purpose) => Promise<boolean>
  >();

interface FiledRef extends StoredFileRef {
  id?: number;
  patient_id?: number | null;
}

/** The migration to uuid paths leaves behind a file that it can't move, for example one that is open. */
function earlierPath(doctor: DoctorCode, { id, patient_id, type }: FiledRef): string | null {
  const path = id && patient_id && legacyStoredFilePath(doctor, patient_id, id, normalizeExtension(type));
  return path && existsSync(path) ? path : null;
}

/**
 * Returns where the bytes are, or null if they are missing. It blocks while their disk hangs: for other processes, or
 * after `requireDocumentsDisk`.
 */
export function findStoredFile(doctor: DoctorCode, file: FiledRef): string | null {
  const path = storedFilePath(doctor, file);
  return path && existsSync(path) ? path : earlierPath(doctor, file);
}

/** Returns a readable path, or null if the bytes are missing and can't be fetched. Refuses if their disk doesn't answer. */
export async function resolveStoredFile(
  doctor: DoctorCode,
  file: FiledRef,
  purpose: Purpose = {},
): Promise<string | null> {
  const path = storedFilePath(doctor, file);
  if (!path) return null;
  await requireAnswer(filesRootOfDoctor(doctor));
  const isStored = await access(path).then(
    () => true,
    () => false,
  );
  if (isStored) return path;
  const earlier = earlierPath(doctor, file);
  if (earlier) {
    await mkdir(dirname(path), { recursive: true });
    return rename(earlier, path).then(
      () => path,
      () => earlier,
    );
  }
  for (const fetch of extensionsOf(missingFileSources))
    if (await fetch(doctor, file, path, purpose)) return path;
  return null;
}

/** The extension that says how to open the file at this path: the given one, unless that isn't one. */
export async function recognizeType(given: string | null, path: string): Promise<string> {
  const type = normalizeExtension(given);
  if (isKnownExtension(type)) return type;
  const handle = await open(path);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(SIGNATURE_BYTES));
    return extensionOfBytes(buffer.subarray(0, bytesRead)) ?? type;
  } finally {
    await handle.close();
  }
}

/** An empty file that names a document's bytes until its row is committed. */
const uploadNote = (doctor: DoctorCode, { uuid, type }: StoredFileRef) =>
  join(incomingFolder(doctor), `${normalizeUuidHex(uuid)}.${type}.note`);

/**
 * Streams bytes to disk under a new uuid. They appear at their path whole and flushed, or not at all. Call
 * `settleUploads` once their rows are committed, or won't be.
 */
export async function writeBytes(
  doctor: DoctorCode,
  { type: given, bytes, withDigest }: { type: string; bytes: Uint8Array | Readable; withDigest?: boolean },
): Promise<WrittenBytes> {
  await requireDocumentsDisk(doctor);
  const hex = randomUUID().replaceAll('-', '');
  const partial = join(incomingFolder(doctor), `${hex}.part`);
  await mkdir(dirname(partial), { recursive: true });
  const hash = withDigest ? createHash('sha256') : null;
  const source = bytes instanceof Uint8Array ? Readable.from([bytes]) : bytes;
  const target = createWriteStream(partial, { mode: 0o600, flush: true, highWaterMark: 2 ** 20 });
  try {
    const written = pipeline(source, target);
    if (hash) source.on('data', (chunk) => hash.update(chunk));
    await written;
    const type = await recognizeType(given, partial);
    const path = storedFilePath(doctor, { uuid: hex, type })!;
    await mkdir(dirname(path), { recursive: true });
    await writeFile(uploadNote(doctor, { uuid: hex, type }), '');
    await rename(partial, path);
    await flushFolder(dirname(path));
    return {
      uuid: Buffer.from(hex, 'hex'),
      type,
      path,
      size: target.bytesWritten,
      sha256: hash?.digest('hex') ?? null,
    };
  } catch (error) {
    await closed(target);
    await rm(partial, { force: true });
    throw error;
  }
}

/**
 * Gives a document that comes from elsewhere its bytes, under the uuid that it has there. Call `settleUploads` once its
 * row is committed, or won't be.
 */
export async function adoptBytes(
  doctor: DoctorCode,
  file: { uuid: string; type: string },
  source: string,
): Promise<void> {
  await requireDocumentsDisk(doctor);
  const path = storedFilePath(doctor, file)!;
  const partial = join(incomingFolder(doctor), `${file.uuid}.part`);
  await mkdir(dirname(partial), { recursive: true });
  await mkdir(dirname(path), { recursive: true });
  await writeFile(uploadNote(doctor, file), '');
  try {
    // The same bytes under a second name need no room. Other disks and some file systems can't do that.
    await link(source, partial).catch(() => copyFile(source, partial));
    const handle = await open(partial, 'r+');
    await handle.sync().finally(() => handle.close());
    await rename(partial, path);
    await flushFolder(dirname(path));
  } catch (error) {
    await rm(partial, { force: true });
    throw error;
  }
}

/** A rename survives a power cut only once its folder is flushed. Windows and some network drives can't do that. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

/** Call `requireDiskForDeletion` before: this blocks while the disk hangs. */
export function removeStoredFile(doctor: DoctorCode, file: StoredFileRef): void {
  const path = storedFilePath(doctor, file);
  if (path) rmSync(path, { force: true });
}

/** Removes those bytes that no row names any more. */
export const deleteStoredFiles = (doctor: DoctorCode, files: readonly StoredFileRef[]): Promise<void> =>
  removeUnnamed({ doctor, db: databaseOf(doctor) }, files);

/** Removes the bytes that got no row. */
export const settleUploads = (data: DoctorData, files: readonly StoredFileRef[]): Promise<void> =>
  removeUnnamed(data, files, (file) => rm(uploadNote(data.doctor, file), { force: true }));

/** Never fails, since what stays only wastes space. */
async function removeUnnamed(
  { db, doctor }: DoctorData,
  files: readonly StoredFileRef[],
  removeNote?: (file: StoredFileRef) => Promise<void>,
): Promise<void> {
  if (!files.length) return;
  try {
    await requireDocumentsDisk(doctor);
  } catch (error) {
    return console.error('[files] stored files not deleted:', error);
  }
  for (const file of files) {
    try {
      const path = storedFilePath(doctor, file);
      // Asked only now: while the disk started, an exchange may have brought the same document again.
      const isNamed = () =>
        db.value`SELECT 1 FROM files WHERE uuid = ${Buffer.from(normalizeUuidHex(file.uuid)!, 'hex')}`;
      if (path && !isNamed()) await rm(path, { force: true });
      await removeNote?.(file);
    } catch (error) {
      console.error('[files] stored file not deleted:', error);
    }
  }
}

/**
 * Removes what killed uploads left behind. Other bytes without a row stay: after a restore or an undo they may be wanted
 * again. The application's start waits for it, so a disk that sleeps or hangs is left for the next one.
 */
export async function removeKilledUploads(doctor: DoctorCode): Promise<void> {
  await requireAnswer(filesRootOfDoctor(doctor), AWAKE_MS);
  const folder = incomingFolder(doctor);
  const names = existsSync(folder) ? await readdir(folder) : [];
  const noted = names.flatMap((name) => {
    const [, uuid, type] = /^([\da-f]{32})\.(.+)\.note$/.exec(name) ?? [];
    return uuid && type ? { uuid, type } : [];
  });
  await settleUploads({ doctor, db: databaseOf(doctor) }, noted);
  await rm(folder, { recursive: true, force: true });
}
