import { rmSync } from 'node:fs';
import { flushActivityLog } from '../core/calls/activity-log.ts';
import { Database } from '../core/database.ts';
import { initDatabaseSchema } from './base-schema.ts';
import { registerFunctions } from './database-file.ts';
import { closeAllDatabases, fillDatabase } from './doctor-databases.ts';
import type { MigrationContext } from './steps/makers.ts';
import { migrationSteps } from './steps/steps.ts';

let filled: Buffer | undefined;

/** Returns a new, migrated in-memory database. It takes about a millisecond. */
export function testDatabase(): Database {
  if (!filled) {
    const db = new Database(':memory:');
    registerFunctions(db);
    fillDatabase(db, testMigrationContext);
    filled = db.connection.serialize();
    db.close();
  }
  const db = new Database(filled);
  registerFunctions(db);
  return db;
}

/** Returns a database that is migrated up to an earlier step. */
export function databaseAt(last: number): Database {
  const db = new Database(':memory:');
  registerFunctions(db);
  initDatabaseSchema(db);
  for (let step = 1; step <= last; step++) {
    migrationSteps[step]?.(db, testMigrationContext);
    db.run`INSERT INTO migrations (id) VALUES (${step})`;
  }
  return db;
}

export const testMigrationContext: MigrationContext = {
  version: '0.0.0',
  report: () => {},
  secure: { encrypt: (text) => `sealed:${text}`, decrypt: (sealed) => sealed.slice('sealed:'.length) },
  completeClientSettings: () => {},
  storedDocuments: { path: () => null, earlierPath: () => null },
};

/** Ends a test's installation. Not before its log is written: a late line would come into a folder that is half gone. */
export async function removeDataFolder(folder: string): Promise<void> {
  await flushActivityLog();
  closeAllDatabases();
  rmSync(folder, { recursive: true, force: true });
}
