import type { Database } from '../core/database.ts';
import type { MigrationContext } from './steps/makers.ts';
import { LAST_STEP, migrationSteps } from './steps/steps.ts';
import { moveStoredDocuments } from './steps/stored-documents.ts';

/**
 * Brings a database up to date: every step above the highest one that it recorded, in one transaction.
 * A failed run leaves the database as it was, is reported, and throws an error that names the step.
 */
export function runMigrations(db: Database, context: MigrationContext): void {
  if (recordedStep(db) < LAST_STEP) runPendingSteps(db, context);
  moveStoredDocuments(db, context);
}

/** Returns the last step that ran on the database, or 0. */
export function recordedStep(db: Database): number {
  return db.value<number>`SELECT coalesce(max(id), 0) FROM migrations`!;
}

function runPendingSteps(db: Database, context: MigrationContext): void {
  let running: number | null = null;
  try {
    db.transaction(() => {
      const recorded = recordedStep(db);
      console.log('runMigrations maxId', recorded, db.file);
      for (running = recorded + 1; running <= LAST_STEP; running++) {
        migrationSteps[running]?.(db, context);
        db.run`INSERT INTO migrations (id, created_at) VALUES (${running}, datetime('now'))`;
      }
      running = null;
    });
    console.log('runMigrations done');
  } catch (thrown) {
    const error = describeMigrationError(thrown, running, db.file);
    console.error(error);
    context.report(error, 'migration');
    throw error;
  }
}

/** Wraps the error of a failed migration: it names the step, and retains the cause's code and stack. */
export function describeMigrationError(thrown: unknown, step: number | null, file: string): Error {
  const { message = String(thrown), stack = '', code } = (thrown ?? {}) as NodeJS.ErrnoException;
  const where = step === null ? 'migrations' : `migration ${step}`;
  const error = new Error(`${where} on ${file}: ${message}`);
  const frames = /^\s+at .*/ms.exec(stack)?.[0];
  error.stack = frames ? `${error.message}\n${frames}` : error.message;
  return typeof code === 'string' ? Object.assign(error, { code }) : error;
}
