import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import { initDatabaseSchema } from './base-schema.ts';
import { Database } from './database.ts';
import { runMigrations } from './migrations.ts';

/** The databases of this process: each is opened once and shared by all who ask, until the final quit. */
const open = new Map<DoctorCode, Database>();

/** The doctor's open database, brought up to date when it is opened. */
export function databaseOf(doctor: DoctorCode): Database {
  const known = open.get(doctor);
  if (known) return known;
  const file = join(getDbPath(doctor), 'db.db');
  if (!existsSync(file)) refuse('no_database', { doctor });
  const db = new Database(file);
  initDatabaseSchema(db);
  runMigrations(db, { report: (error) => console.error(error) });
  open.set(doctor, db);
  return db;
}

export function closeAllDatabases(): string[] {
  const closed = [...open.keys()];
  for (const db of open.values()) db.close();
  open.clear();
  return closed;
}
