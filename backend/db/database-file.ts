import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { Refusal, type RefusalCode } from '#backend/core/refusal.ts';
import { removeDiacritics } from '#shared/text.ts';
import type { ConnectionOptions } from '../core/data/sqlite.ts';
import { Database, listTableColumns } from '../core/database.ts';
import { recordedStep } from './migrations.ts';
import { LAST_STEP } from './steps/steps.ts';

/**
 * Opens an existing database. A file that is damaged, read-only or from a newer version is refused before anything is
 * written to it. On a full disk it can be read.
 */
export function openDatabaseFile(file: string): Database {
  try {
    return openToWrite(file);
  } catch (error) {
    if (!canDoWithoutLog(error, file)) throw error;
    const db = openToRead(file);
    registerFunctions(db);
    enlargeCache(db);
    db.setReadOnly(new Refusal('disk_full'));
    return db;
  }
}

/** Opens a database that somebody else may have open to write. */
export function openToRead(file: string): Database {
  const db = new Database(file, { readonly: true });
  try {
    // The first statement opens the write-ahead log.
    listTableColumns(db, 'migrations');
    return db;
  } catch (error) {
    db.close();
    if (!canDoWithoutLog(error, file)) throw error;
    return new Database(file, { immutable: true });
  }
}

/** On a full disk there is no room for the log's index. After an orderly end the log is empty, and not needed. */
const canDoWithoutLog = (error: unknown, file: string): boolean =>
  ((error instanceof Refusal && error.code === 'disk_full') || refusalOf(error) === 'disk_full') &&
  !hasLog(file);

/** Whether the write-ahead log holds anything. After an orderly end it doesn't. */
export const hasLog = (file: string): boolean => !!statSync(`${file}-wal`, { throwIfNoEntry: false })?.size;

/**
 * Looks at every page, but not whether the indexes fit their tables, which takes several times as long. Returns null if
 * it can't be read for another reason.
 */
export function isSound(file: string, how: ConnectionOptions): boolean | null {
  let db: Database | undefined;
  try {
    db = new Database(file, how);
    return db.value`PRAGMA quick_check(1)` === 'ok' && listTableColumns(db, 'migrations').length > 0;
  } catch (error) {
    return refusalOf(error) === 'database_damaged' ? false : null;
  } finally {
    db?.close();
  }
}

function openToWrite(file: string): Database {
  let db: Database | undefined;
  try {
    if (!existsSync(file)) throw new Refusal('database_missing', { file });
    accessSync(file, constants.R_OK | constants.W_OK);
    accessSync(dirname(file), constants.W_OK);
    db = new Database(file);
    if (listTableColumns(db, 'migrations').length === 0) throw new Refusal('database_damaged', { file });
    if (recordedStep(db) > LAST_STEP) throw new Refusal('database_newer', { file });
    registerFunctions(db);
    // Foreign keys are enforced (the driver's default, made explicit). Commits are synced to disk: an invoice that
    // was printed must survive a power cut.
    db.script('PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL');
    enlargeCache(db);
    return db;
  } catch (error) {
    db?.close();
    throw asRefusal(error, file);
  }
}

/**
 * Runs a transaction that is repeated if a power cut takes it back, such as a part of an import. It is on disk with the
 * next ordinary commit.
 */
export function syncedLater<Result>(db: Database, transaction: () => Result): Result {
  db.script('PRAGMA synchronous = NORMAL');
  try {
    return transaction();
  } finally {
    db.script('PRAGMA synchronous = FULL');
  }
}

/** To 16 MB. With SQLite's own 2 MB, a list that joins the same rows many times reads them again and again. */
export const enlargeCache = (db: Database): void => db.script('PRAGMA cache_size = -16000');

/** Registers our own SQL functions on a connection. */
export function registerFunctions({ connection }: Database): void {
  const pure = { deterministic: true };
  connection.function(
    'remove_diacritics',
    (text) => (text === null ? null : removeDiacritics(String(text))),
    pure,
  );
  connection.function('extract_digits', (text) => String(text ?? '').replace(/\D/g, '') || null, pure);
  connection.function('make_uuid', () => Buffer.from(randomUUID().replaceAll('-', ''), 'hex'));
}

/** Converts a known disk or SQLite error to a refusal, and returns any other error unchanged. */
export function asRefusal(error: unknown, file: string): unknown {
  const refusal = refusalOf(error);
  return refusal ? new Refusal(refusal, { file }) : error;
}

/**
 * The same for what fails in the middle of a call. An EACCES, for example, concerns another file there. A write that
 * hit a full disk was rolled back, so the caller can retry it.
 */
export function refusalDuringCall(error: unknown): Refusal | null {
  // Only an import holds a database for long.
  if (String(Object(error).code).startsWith('SQLITE_BUSY')) return new Refusal('database_busy');
  const refusal = refusalOf(error);
  const isOfDatabase = /^(SQLITE_|ENOSPC$)/.test(String(Object(error).code));
  return refusal && isOfDatabase ? new Refusal(refusal) : null;
}

function refusalOf(error: unknown): RefusalCode | undefined {
  const code = String((error as { code?: unknown } | null)?.code);
  return refusals.find(([pattern]) => pattern.test(code))?.[1];
}

const refusals: [RegExp, RefusalCode][] = [
  [/^(SQLITE_NOTADB|SQLITE_CORRUPT.*)$/, 'database_damaged'],
  [/^(EACCES|EPERM|EROFS|SQLITE_READONLY.*)$/, 'database_read_only'],
  // SHMSIZE means no room for the index of the write-ahead log, which even a reader needs.
  [/^(ENOSPC|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/, 'disk_full'],
];
