import { mkdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { normalizeUuidHex } from '../core/data/uuid.ts';
import { Database } from '../core/database.ts';
import { Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import { setMark } from '../db/copies.ts';
import { openToRead } from '../db/database-file.ts';
import { storedFilePath } from '../files/files.ts';
import { answerOfDisk } from './answer-of-disk.ts';
import { openSpace } from './destinations/destinations.ts';
import type { BackupSpace } from './destinations/space.ts';
import type { BackupKeys } from './keys.ts';
import { createBackupPayloadDecipher, DATABASE, encryptFile, fitsPayload, type Payload } from './payload.ts';
import { expiredBackups, type Retention } from './rotation.ts';

export interface Target {
  /** A folder or drive, or null for the remote service. */
  root: string | null;
  keys: BackupKeys;
  withDatabase: boolean;
  withDocuments: boolean;
  retention: Retention;
}

export interface BackupOrder extends Target {
  doctor: DoctorCode;
  databaseFile: string;
  id: string;
  /** The copy of the database that is written, or null for documents only. */
  snapshot: string | null;
  /** For how long documents are copied. The rest waits for the next run. */
  documentsMs: number;
}

export interface Outcome {
  error?: RefusalCode | 'fault';
  /** Documents whose bytes are missing here, and that the destination doesn't have either. */
  missingDocuments?: number;
  /** Documents whose disk didn't answer. */
  silentDocuments?: number;
  /** Documents that this run had no time for. */
  pendingDocuments?: number;
}

const PARALLEL_DOCUMENTS = 8;
/** After as many, the whole disk is taken for silent. Each holds a thread of this process; see process.ts. */
const MOST_SILENT_DOCUMENTS = 24;

/** Backs one doctor up to one destination. */
export async function writeBackup(order: BackupOrder): Promise<Outcome> {
  const { root, keys, snapshot } = order;
  // The space reports a root that is missing, but a silent one would hold up its process.
  if (root) await answerOfDisk(stat(root).catch(() => {}));
  const space = openSpace(root, keys.secretPublicKey);
  const key = Buffer.from(keys.encryptionKey, 'hex');
  // The database first: a first run over all documents can take hours. They are copied even if it fails.
  const error = snapshot
    ? await putDatabase(order, snapshot, space, key).then(() => undefined, codeOf)
    : undefined;
  return { error, ...(order.withDocuments && (await copyNewDocuments(order, space, key))) };
}

async function putDatabase(
  { id, retention }: BackupOrder,
  snapshot: string,
  space: BackupSpace,
  key: Buffer,
): Promise<void> {
  const put = async () => space.putBackup(id, await encryptFile(snapshot, key, DATABASE));
  const listOwn = async () =>
    (await space.listBackups()).filter((entry) => dirname(entry.id) === dirname(id));
  try {
    await put();
  } catch (error) {
    if (codeOf(error) !== 'disk_full') throw error;
    // Make room with what the new one expires anyway. The newest stays, in case that doesn't help.
    const own = await listOwn();
    const withNew = [{ id, createdAt: new Date().toISOString() }, ...own];
    const expired = expiredBackups(withNew, retention).filter((old) => old.id !== id && old !== own[0]);
    if (!expired.length) throw error;
    for (const old of expired) await space.removeBackup(old.id);
    await put();
  }
  // The new one stays even if the clock was set back.
  for (const old of expiredBackups(await listOwn(), retention))
    if (old.id !== id) await space.removeBackup(old.id);
}

/** Makes a consistent, checked copy while the practice goes on working. */
export async function takeSnapshot(databaseFile: string, workFolder: string): Promise<string> {
  await rm(workFolder, { recursive: true, force: true });
  await mkdir(workFolder, { mode: 0o700 });
  const file = join(workFolder, 'db.db');
  const live = new Database(databaseFile, { readonly: true });
  await live.connection.backup(file).finally(() => live.close());
  const copy = new Database(file);
  try {
    // Otherwise it would pass for the original.
    setMark(copy);
  } finally {
    copy.close();
  }
  checkCopy(file);
  return file;
}

/** The full check, which a restore runs too: a backup that it would refuse must not replace good ones. */
export function checkCopy(file: string): void {
  const copy = new Database(file);
  try {
    if (copy.value`PRAGMA integrity_check(1)` !== 'ok') refuse('database_damaged');
  } finally {
    copy.close();
  }
}

/** A document's bytes never change under their uuid, so one that the destination has whole is not read again. */
async function copyNewDocuments(
  { doctor, databaseFile, documentsMs }: BackupOrder,
  space: BackupSpace,
  key: Buffer,
): Promise<Outcome> {
  const saved = await space.listDocuments();
  const db = openToRead(databaseFile);
  const documents = listStoredDocuments(db, doctor);
  db.close();
  const queue = [
    ...documents.filter(({ uuid }) => !saved.has(uuid)),
    ...(await listDamaged(documents, saved, space, key)),
  ];
  const deadline = performance.now() + documentsMs;
  const outcome = { missingDocuments: 0, silentDocuments: 0, pendingDocuments: 0 };
  await inParallel(queue, PARALLEL_DOCUMENTS, async ({ uuid, path }) => {
    if (performance.now() >= deadline || outcome.silentDocuments >= MOST_SILENT_DOCUMENTS)
      return void outcome.pendingDocuments++;
    let payload: Payload | undefined;
    try {
      payload = await encryptFile(path, key, uuid);
      await space.putDocument(uuid, payload);
    } catch (error) {
      const isSilent = error instanceof Refusal && error.code === 'disk_silent';
      if (payload && !isSilent) throw error;
      console.warn(`document ${uuid} not read: ${(error as NodeJS.ErrnoException).code}`);
      outcome[isSilent ? 'silentDocuments' : 'missingDocuments']++;
    }
  });
  return outcome;
}

/** Lists the documents of which the destination has a damaged copy. */
async function listDamaged(
  documents: readonly StoredDocument[],
  saved: ReadonlyMap<string, number>,
  space: BackupSpace,
  key: Buffer,
): Promise<StoredDocument[]> {
  const damaged: StoredDocument[] = [];
  let silent = 0;
  await inParallel(documents, PARALLEL_DOCUMENTS, async (document) => {
    const savedSize = saved.get(document.uuid) ?? Number.NaN;
    if (Number.isNaN(savedSize) || silent >= MOST_SILENT_DOCUMENTS) return;
    const size = await answerOfDisk(stat(document.path)).then(
      (found) => found.size,
      (error) => void (error instanceof Refusal && silent++),
    );
    // With another size, it may as well be the document here that is damaged, and the copy the last good one.
    if (size !== undefined && !fitsPayload(size, savedSize) && !(await isWhole(document.uuid, space, key)))
      damaged.push(document);
  });
  return damaged;
}

async function isWhole(uuid: string, space: BackupSpace, key: Buffer): Promise<boolean> {
  try {
    const payload = (await space.getDocument(uuid)) ?? refuse('backup_damaged');
    await pipeline(payload, createBackupPayloadDecipher(key, uuid), async (plain) => {
      for await (const _ of plain);
    });
    return true;
  } catch (error) {
    if (error instanceof Refusal && error.code === 'backup_damaged') return false;
    throw error;
  }
}

export interface StoredDocument {
  uuid: string;
  path: string;
}

/** Newest first. */
export const listStoredDocuments = (db: Database, doctor: DoctorCode): StoredDocument[] =>
  db.all<{
    uuid: Buffer;
    type: string | null;
  }>`SELECT uuid, type FROM files WHERE uuid IS NOT NULL ORDER BY id DESC`.flatMap((row) => {
    const path = storedFilePath(doctor, row);
    return path ? { uuid: normalizeUuidHex(row.uuid)!, path } : [];
  });

/** Takes no more items after a failure, and throws it once the running ones have ended. */
export async function inParallel<Item>(
  items: readonly Item[],
  workers: number,
  run: (item: Item) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  let next = 0;
  const work = async () => {
    while (next < items.length && !failures.length)
      await run(items[next++]!).catch((error) => failures.push(error));
  };
  await Promise.all(Array.from({ length: workers }, work));
  if (failures.length) throw failures[0];
}

const knownErrors: [RegExp, RefusalCode][] = [
  [/^(ENOSPC|EDQUOT|EFBIG|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/, 'disk_full'],
  [/^(SQLITE_NOTADB|SQLITE_CORRUPT.*)$/, 'database_damaged'],
  [/^(EACCES|EPERM|EROFS|EIO|ENOTDIR)$/, 'backup_not_writable'],
  [/^ECONNRESET$/, 'backup_transfer_cut'],
  [/^ETIMEDOUT$/, 'disk_silent'],
];

export function codeOf(error: unknown): RefusalCode | 'fault' {
  if (error instanceof Refusal) return error.code;
  const known = knownErrors.find(([pattern]) => pattern.test(String(Object(error).code)))?.[1];
  if (!known) console.error('[backup]', error);
  return known ?? 'fault';
}

/** Throws a known error as its refusal, and any other as it is. */
export function refuseKnownError(error: unknown): never {
  const code = codeOf(error);
  throw error instanceof Refusal || code === 'fault' ? error : new Refusal(code);
}
