import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream, existsSync, rmSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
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
import type { DoctorCode } from '../core/doctor-code.ts';
import { extensionsOf } from '../core/feature.ts';
import { userDataFile } from '../core/installation.ts';
import { normalizeUuidHex } from '../core/uuid.ts';
import { legacyStoredFilePath } from '../db/migration-context.ts';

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

export const filesRootOfDoctor = (doctor: DoctorCode): string => userDataFile('files', doctor);
const incomingFolder = (doctor: DoctorCode) => join(filesRootOfDoctor(doctor), 'incoming');

/** Only hexadecimal digits and a checked extension become part of the path. Null for a row without a uuid. */
export function storedFilePath(doctor: DoctorCode, { uuid, type }: StoredFileRef): string | null {
  const hex = normalizeUuidHex(uuid);
  if (hex?.length !== 32) return null;
  return join(filesRootOfDoctor(doctor), 'documents', hex.slice(0, 2), `${hex}.${normalizeExtension(type)}`);
}

/** Puts a missing document's bytes at their path, for example from a backup. Returns whether it did. */
export const missingFileSources =
  extensionPoint<(doctor: DoctorCode, file: StoredFileRef, path: string) => Promise<boolean>>();

/** Returns a readable path, or null if the bytes are missing. With `onDiskOnly`, no backup is asked for them. */
export async function resolveStoredFile(
  doctor: DoctorCode,
  file: StoredFileRef & { id?: number; patient_id?: number | null },
  { onDiskOnly = false } = {},
): Promise<string | null> {
  const path = storedFilePath(doctor, file);
  if (!path || existsSync(path)) return path;
  // The migration to uuid paths leaves behind a file that it can't move, for example one that is open.
  const earlier =
    file.id &&
    file.patient_id &&
    legacyStoredFilePath(doctor, file.patient_id, file.id, normalizeExtension(file.type));
  if (earlier && existsSync(earlier)) {
    await mkdir(dirname(path), { recursive: true });
    return rename(earlier, path).then(
      () => path,
      () => earlier,
    );
  }
  if (onDiskOnly) return null;
  for (const fetch of extensionsOf(missingFileSources)) if (await fetch(doctor, file, path)) return path;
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

/** Streams bytes to disk under a new uuid. They appear at their path whole and flushed, or not at all. */
export async function writeBytes(
  doctor: DoctorCode,
  { type: given, bytes, withDigest }: { type: string; bytes: Uint8Array | Readable; withDigest?: boolean },
): Promise<WrittenBytes> {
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
    // The stream may still be opening its file, which would then appear after the removal.
    if (!target.closed) await new Promise<void>((resolve) => target.once('close', resolve));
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

export function removeStoredFile(doctor: DoctorCode, file: StoredFileRef): void {
  const path = storedFilePath(doctor, file);
  if (path) rmSync(path, { force: true });
}

/** For bytes that no row names any more. A failure only wastes space, so it is logged. */
export function deleteStoredFiles(doctor: DoctorCode, files: readonly StoredFileRef[]): void {
  for (const file of files) {
    try {
      removeStoredFile(doctor, file);
    } catch (error) {
      console.error('[files] stored file not deleted:', error);
    }
  }
}

/** Removes what an interrupted upload left behind. */
export const removePartialFiles = (doctor: DoctorCode): Promise<void> =>
  rm(incomingFolder(doctor), { recursive: true, force: true });
