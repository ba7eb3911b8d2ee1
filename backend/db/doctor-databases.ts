import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { reportError } from '#backend/core/calls/reports.ts';
import { areColleagues } from '#backend/core/data/demo-practice.ts';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { getDbPath, getIsMulti, heldDoctors } from '#backend/core/data/installation.ts';
import { announce } from '#backend/core/events.ts';
import { writeFileAtomic } from '#backend/core/files/files.ts';
import { freeBytesAt } from '#backend/core/files/free-space.ts';
import { Refusal, refuse } from '#backend/core/refusal.ts';
import { Database, type DoctorData } from '../core/database.ts';
import { initDatabaseSchema } from './base-schema.ts';
import { beginUse, keepLogFromCopy, removeOldLogs, renewMark } from './copies.ts';
import { asRefusal, hasLog, openDatabaseFile, registerFunctions } from './database-file.ts';
import { migrationContextOf } from './migration-context.ts';
import { runMigrations } from './migrations.ts';
import { checkFile, isInPlace, rememberFile } from './replaced-files.ts';
import type { MigrationContext } from './steps/makers.ts';

/** The open databases by doctor code. They stay open until shutdown. */
const open = new Map<string, Database>();

/** A database that was opened on a full disk takes writes again once there is so much room, in bytes. */
const ENOUGH_ROOM = 10_000_000;

/** The databases whose damage the windows have heard of. */
const toldDamaged = new WeakSet<Database>();

const keptClosed = new Set<string>();

/** While a restore is half undone, the doctor's files must be neither opened nor created. */
export function keepDatabaseClosed(doctor: string, isClosed: boolean): void {
  keptClosed[isClosed ? 'add' : 'delete'](doctor);
}

/** Opens or creates a doctor's database, and migrates it. */
export function ensureDoctorDatabase(doctor: string, folder: string, context: MigrationContext): Database {
  if (keptClosed.has(doctor)) refuse('restore_not_undone');
  const file = join(folder, 'db.db');
  // An unreachable drive throws here: only a file that really doesn't exist may be created.
  const isNew = !open.has(doctor) && !statSync(file, { throwIfNoEntry: false });
  if (isNew) createDatabaseFile(file, context);
  const db = openDoctorDatabase(doctor, folder);
  try {
    runMigrations(db, context);
    recordInstalledVersion(db, context.version);
    return db;
  } catch (error) {
    closeDatabase(doctor);
    throw whyNotPrepared(error, file);
  }
}

/** Opens a doctor's database without migrating it, once per process. */
export function openDoctorDatabase(doctor: string, folder: string): Database {
  const known = open.get(doctor);
  if (known) return known;
  const db = openDatabaseFile(join(folder, 'db.db'));
  rememberFile(db);
  open.set(doctor, db);
  return db;
}

/** Run by the clock, and before each backup. */
export async function checkDatabaseFiles(): Promise<void> {
  for (const [name, db] of open) {
    const doctor = DoctorCode.from(name);
    await checkFile(doctor, db);
    if (db.problem?.code === 'database_damaged' && !toldDamaged.has(db)) {
      toldDamaged.add(db);
      announce('databases', doctor);
    }
    if (!canWriteAgain(db)) continue;
    // The next use opens it to write. The open file may have died with a drive that was pulled.
    closeDatabase(doctor);
    announce('databases', doctor);
  }
}

const canWriteAgain = (db: Database): boolean =>
  (db.readOnly?.code === 'disk_full' && hasRoom(db.file)) ||
  (db.readOnly?.code === 'database_replaced' && isInPlace(db));

const hasRoom = (file: string): boolean => freeBytesAt(file) > ENOUGH_ROOM;

export function getDatabase(doctor: string): Database | undefined {
  return open.get(doctor);
}

/** Returns a doctor's database, opened and migrated on first use. */
export function databaseOf(doctor: DoctorCode): Database {
  const known = open.get(doctor);
  if (known) return known;
  if (keptClosed.has(doctor)) refuse('restore_not_undone');
  const folder = getDbPath(doctor);
  if (!existsSync(join(folder, 'db.db'))) refuse('database_missing', { doctor });
  try {
    const db = setUpDatabase(doctor);
    reportedFolders.delete(folder);
    return db;
  } catch (error) {
    if (!reportedFolders.has(folder)) reportError(withReason(error), 'setup-db', doctor);
    reportedFolders.add(folder);
    throw error;
  }
}

/** Doctors whose databases were opened after a crash, and not checked as a whole since. */
const unchecked = new Set<DoctorCode>();

/** Returns each of them once. */
export function takeUnchecked(): DoctorCode[] {
  const doctors = [...unchecked];
  unchecked.clear();
  return doctors;
}

/** Opens or creates the doctor's database, and makes it ready to be written to. */
export function setUpDatabase(doctor: DoctorCode): Database {
  if (!open.has(doctor) && !keptClosed.has(doctor)) lookAfterCrash(doctor);
  const db = ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor));
  try {
    beginUse(doctor, db);
    return db;
  } catch (error) {
    // It might give numbers again.
    closeDatabase(doctor);
    throw whyNotPrepared(error, db.file);
  }
}

function lookAfterCrash(doctor: DoctorCode): void {
  const file = join(getDbPath(doctor), 'db.db');
  if (!hasLog(file)) return;
  unchecked.add(doctor);
  try {
    keepLogFromCopy(doctor, file);
  } catch (error) {
    throw whyNotPrepared(error, file);
  }
}

/** Run by the clock, and at the end. */
export function renewMarks(): void {
  for (const doctor of heldDoctors()) {
    const db = open.get(doctor);
    if (db) renewMark(doctor, db);
  }
}

/** Run by the clock. */
export function removeLostLogs(): void {
  for (const { file } of open.values()) removeOldLogs(file);
}

/** Every call retries a database that failed to open, but the failure is reported once. */
const reportedFolders = new Set<string>();

/** A refusal's message is only its code. */
const withReason = (error: unknown) =>
  error instanceof Refusal && error.detail.reason
    ? new Error(`${error.code}: ${error.detail.reason}`)
    : error;

/** Closes a database that is about to be moved or replaced. The next use reopens it. */
export function closeDatabase(doctor: string): void {
  open.get(doctor)?.close();
  open.delete(doctor);
}

/** Returns the colleagues whose databases are on this computer. */
export function heldColleagues(doctor: DoctorCode): DoctorCode[] {
  // An installation for one doctor has one database, whatever names it still knows.
  if (!getIsMulti()) return [];
  return heldDoctors().filter((colleague) => colleague !== doctor && areColleagues(colleague, doctor));
}

/** The same colleagues with their open databases. One that can't be opened is left out. */
export function otherDoctors(doctor: DoctorCode): DoctorData[] {
  return heldColleagues(doctor).flatMap((colleague) => {
    try {
      return { doctor: colleague, db: databaseOf(colleague) };
    } catch (error) {
      console.error(`The database of doctor ${colleague} can't be opened: ${(error as Error).message}`);
      return [];
    }
  });
}

/** Called at shutdown. Returns the doctors whose databases it closed. */
export function closeAllDatabases(): string[] {
  const doctors = [...open.keys()];
  for (const db of open.values()) db.close();
  open.clear();
  return doctors;
}

/** Builds the database in memory and writes it atomically, so that a killed creation leaves no partial file. */
function createDatabaseFile(file: string, context: MigrationContext): void {
  try {
    writeFileAtomic(file, newDatabase(context));
  } catch (error) {
    throw whyNotPrepared(error, file);
  }
}

/** Returns the content of a new database's file: the whole schema and its first rows. */
export function newDatabase(context: MigrationContext): Buffer {
  const db = new Database(':memory:');
  const passedOver: unknown[] = [];
  const report: MigrationContext['report'] = (error, type) => {
    passedOver.push(error);
    context.report(error, type);
  };
  try {
    registerFunctions(db);
    fillDatabase(db, { ...context, report });
    // An existing database may go on without a template, but a new one would lack it for good.
    if (passedOver.length) throw passedOver[0];
    return db.connection.serialize();
  } finally {
    db.close();
  }
}

function whyNotPrepared(error: unknown, file: string): Refusal {
  const known = asRefusal(error, file);
  if (known instanceof Refusal) return known;
  return new Refusal('database_not_prepared', { reason: (error as Error).message });
}

/** Gives an empty database the whole schema and its first rows. */
export function fillDatabase(db: Database, context: MigrationContext): void {
  db.transaction(() => {
    initDatabaseSchema(db);
    runMigrations(db, context);
    recordInstalledVersion(db, context.version);
  });
}

/** Records when each release first ran on a database. */
export function recordInstalledVersion(db: Database, version: string): void {
  if (getVersionInstalledAt(db, version)) return;
  db.run`INSERT INTO version_history (version, installed_at) VALUES (${version}, datetime('now'))`;
}

export function getVersionInstalledAt(db: Database, version: string): string | null {
  return db.value<string>`SELECT installed_at FROM version_history WHERE version = ${version}` ?? null;
}
