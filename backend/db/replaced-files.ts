import { mkdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { reportError } from '../core/calls/reports.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { userDataFile } from '../core/data/installation.ts';
import type { Database } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';

const identities = new WeakMap<Database, string | null>();

export function rememberFile(db: Database): void {
  identities.set(db, identityOf(db.file));
}

/** Whether the path still leads to the file that is open. */
export const isInPlace = (db: Database): boolean => identityOf(db.file) === identities.get(db);

/**
 * Refuses further writes if the file of an open database was deleted, moved or replaced: SQLite would go on with the
 * old one, and lose what it acknowledges. What it holds is saved under another name.
 */
export async function checkFile(doctor: DoctorCode, db: Database): Promise<void> {
  if (isInPlace(db) || db.readOnly?.code === 'database_replaced') return;
  db.setReadOnly(new Refusal('database_replaced'));
  announce('databases', doctor);
  const folder = userDataFile('rescued', doctor);
  const savedAs = join(folder, `${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}.db`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    await db.connection.backup(savedAs);
    // What is left in the log would be written into whatever file stands at the path at the next start.
    db.script('PRAGMA wal_checkpoint(TRUNCATE)');
    if (db.readOnly) db.setReadOnly(new Refusal('database_replaced', { savedAs }));
    announce('databases', doctor);
  } catch (error) {
    console.error(`[db] the open database of doctor ${doctor} could not be saved:`, error);
    reportError(error, 'database-replaced', doctor);
  }
}

/** Null if there is no such file. */
function identityOf(file: string): string | null {
  const found = statSync(file, { bigint: true, throwIfNoEntry: false });
  return found ? `${found.dev}:${found.ino}` : null;
}
