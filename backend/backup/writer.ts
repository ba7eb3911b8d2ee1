import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Database } from '../core/database.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import { normalizeUuidHex } from '../core/uuid.ts';
import { storedFilePath } from '../files/files.ts';
import { openSpace } from './destinations/destinations.ts';
import { type BackupSpace, backupIdOf } from './destinations/space.ts';
import type { BackupKeys } from './keys.ts';
import { DATABASE, encryptFile } from './payload.ts';
import { expiredBackups, type Retention } from './rotation.ts';

export interface Target {
  /** A folder or drive, or null for the remote service. */
  root: string | null;
  keys: BackupKeys;
  withDatabase: boolean;
  withDocuments: boolean;
  retention: Retention;
}

export interface BackupOrder {
  doctor: DoctorCode;
  databaseFile: string;
  /** This computer's folder at each destination. */
  machine: string;
  targets: Target[];
  /** For how long documents are copied. The rest waits for the next run. */
  documentsMs: number;
}

export interface Outcome {
  error?: RefusalCode | 'fault';
  /** Documents whose bytes are missing here, and that the destination doesn't have either. */
  missingDocuments?: number;
  /** Documents that this run had no time for. */
  pendingDocuments?: number;
}

const PARALLEL_DOCUMENTS = 8;

/** Backs one doctor up. A destination that fails doesn't stop the others. Returns an outcome for each. */
export async function writeBackups(order: BackupOrder): Promise<Outcome[]> {
  const workFolder = join(dirname(order.databaseFile), 'backup.tmp');
  const id = backupIdOf(order.machine, new Date());
  let snapshot: Promise<string> | undefined;

  async function writeTo({ root, keys, withDatabase, withDocuments, retention }: Target): Promise<Outcome> {
    const space = openSpace(root, keys.secretPublicKey);
    const key = Buffer.from(keys.encryptionKey, 'hex');
    // The database first: a first run over all documents can take hours.
    if (withDatabase) {
      snapshot ??= takeSnapshot(order.databaseFile, workFolder);
      await space.putBackup(id, await encryptFile(await snapshot, key, DATABASE));
      const own = (await space.listBackups()).filter((entry) => entry.id.startsWith(`${order.machine}/`));
      // The new one stays even if the clock was set back.
      for (const old of expiredBackups(own, retention)) if (old.id !== id) await space.removeBackup(old.id);
    }
    return withDocuments ? copyNewDocuments(order, space, key) : {};
  }

  const outcomes = await Promise.all(
    order.targets.map((target) => writeTo(target).catch((error) => ({ error: codeOf(error) }))),
  );
  await rm(workFolder, { recursive: true, force: true });
  return outcomes;
}

/** Makes a consistent, checked copy while the practice goes on working. */
async function takeSnapshot(databaseFile: string, workFolder: string): Promise<string> {
  await rm(workFolder, { recursive: true, force: true });
  await mkdir(workFolder, { mode: 0o700 });
  const file = join(workFolder, 'db.db');
  const live = new Database(databaseFile, { readonly: true });
  await live.connection.backup(file).finally(() => live.close());
  const copy = new Database(file);
  try {
    // The full check, which a restore runs too: a backup that it would refuse must not replace good ones.
    if (copy.value`PRAGMA integrity_check(1)` !== 'ok') refuse('database_damaged');
  } finally {
    copy.close();
  }
  return file;
}

/** A document's bytes never change under their uuid, so one that the destination has is not read again. */
async function copyNewDocuments(
  { doctor, databaseFile, documentsMs }: BackupOrder,
  space: BackupSpace,
  key: Buffer,
): Promise<Outcome> {
  const saved = await space.listDocuments();
  const db = new Database(databaseFile, { readonly: true });
  const queue = listStoredDocuments(db, doctor).filter(({ uuid }) => !saved.has(uuid));
  db.close();
  const deadline = performance.now() + documentsMs;
  const outcome = { missingDocuments: 0, pendingDocuments: 0 };
  await inParallel(queue, PARALLEL_DOCUMENTS, async ({ uuid, path }) => {
    if (performance.now() >= deadline) return void outcome.pendingDocuments++;
    const payload = await encryptFile(path, key, uuid).catch((error) => {
      console.warn(`[backup] document ${uuid} not read: ${error.code}`);
      outcome.missingDocuments++;
    });
    if (payload) await space.putDocument(uuid, payload);
  });
  return outcome;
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
  [/^(ENOSPC|EDQUOT|EFBIG|SQLITE_FULL)$/, 'disk_full'],
  [/^(SQLITE_NOTADB|SQLITE_CORRUPT.*)$/, 'database_damaged'],
  [/^(EACCES|EPERM|EROFS|EIO|ENOTDIR)$/, 'backup_not_writable'],
  [/^ECONNRESET$/, 'backup_transfer_cut'],
];

export function codeOf(error: unknown): RefusalCode | 'fault' {
  if (error instanceof Refusal) return error.code;
  const known = knownErrors.find(([pattern]) => pattern.test(String(Object(error).code)))?.[1];
  if (!known) console.error('[backup]', error);
  return known ?? 'fault';
}
