import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { areColleagues } from '#backend/core/demo-practice.ts';
import type { DoctorCode } from '#backend/core/doctor-code.ts';
import { writeFileAtomic } from '#backend/core/files.ts';
import { getDbPath, getIsMulti, heldDoctors } from '#backend/core/installation.ts';
import { Refusal, refuse } from '#backend/core/refusal.ts';
import { Database, type DoctorData } from '../core/database.ts';
import { initDatabaseSchema } from './base-schema.ts';
import { asRefusal, openDatabaseFile, registerFunctions } from './database-file.ts';
import { migrationContextOf } from './migration-context.ts';
import { runMigrations } from './migrations.ts';
import type { MigrationContext } from './steps/makers.ts';

/** The databases of this process by doctor code. Once open, one stays open until the final quit. */
const open = new Map<string, Database>();

/** Opens a doctor's database, or makes a new one where there is none, and brings it up to date. */
export function ensureDoctorDatabase(
  doctor: string,
  folder: string,
  surroundings: MigrationContext,
): Database {
  const file = join(folder, 'db.db');
  // A drive that fails to answer throws here: only a file that isn't there may be made.
  const isNew = !open.has(doctor) && !statSync(file, { throwIfNoEntry: false });
  if (isNew) createDatabaseFile(file, surroundings);
  const db = openDoctorDatabase(doctor, folder);
  try {
    runMigrations(db, surroundings);
    recordInstalledVersion(db, surroundings.version);
    return db;
  } catch (error) {
    closeDatabase(doctor);
    throw whyNotPrepared(error, file);
  }
}

/** Opens a doctor's database as it is, once per process. */
export function openDoctorDatabase(doctor: string, folder: string): Database {
  const db = open.get(doctor) ?? openDatabaseFile(join(folder, 'db.db'));
  open.set(doctor, db);
  return db;
}

export function getDatabase(doctor: string): Database | undefined {
  return open.get(doctor);
}

/** The database of a doctor of this installation, opened and brought up to date when first asked for. */
export function databaseOf(doctor: DoctorCode): Database {
  const known = open.get(doctor);
  if (known) return known;
  const folder = getDbPath(doctor);
  if (!existsSync(join(folder, 'db.db'))) refuse('database_missing', { doctor });
  return ensureDoctorDatabase(doctor, folder, migrationContextOf(doctor));
}

/** For a database that is about to be moved or replaced: whoever needs it next opens it anew. */
export function closeDatabase(doctor: string): void {
  open.get(doctor)?.close();
  open.delete(doctor);
}

/** The colleagues whose databases lie on this computer. */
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

/** For the final quit. Answers the doctors whose databases it closed. */
export function closeAllDatabases(): string[] {
  const doctors = [...open.keys()];
  for (const db of open.values()) db.close();
  open.clear();
  return doctors;
}

/** Builds the database in memory and puts it in place whole, so that a killed creation leaves none. */
function createDatabaseFile(file: string, surroundings: MigrationContext): void {
  const db = new Database(':memory:');
  const passedOver: unknown[] = [];
  const report: MigrationContext['report'] = (error, type) => {
    passedOver.push(error);
    surroundings.report(error, type);
  };
  try {
    registerFunctions(db);
    fillDatabase(db, { ...surroundings, report });
    // An old database goes on without a template, as its patients wait; a new one would lack it for good.
    if (passedOver.length) throw passedOver[0];
    writeFileAtomic(file, db.connection.serialize());
  } catch (error) {
    throw whyNotPrepared(error, file);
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
export function fillDatabase(db: Database, surroundings: MigrationContext): void {
  db.transaction(() => {
    initDatabaseSchema(db);
    runMigrations(db, surroundings);
    recordInstalledVersion(db, surroundings.version);
  });
}

/** Keeps when each release first ran on a database. */
export function recordInstalledVersion(db: Database, version: string): void {
  if (getVersionInstalledAt(db, version)) return;
  db.run`INSERT INTO version_history (version, installed_at) VALUES (${version}, datetime('now'))`;
}

export function getVersionInstalledAt(db: Database, version: string): string | null {
  return db.value<string>`SELECT installed_at FROM version_history WHERE version = ${version}` ?? null;
}
