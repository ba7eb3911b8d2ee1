import type { Database } from './database.ts';
import type { Surroundings } from './steps/makers.ts';
import { LAST_STEP, migrationSteps } from './steps/steps.ts';

/**
 * Brings a database up to date: every step above the highest one that it recorded, in one transaction.
 * A failed run leaves the database as it was, is reported, and throws an error that names the step.
 */
export function runMigrations(db: Database, surroundings: Surroundings): void {
  let running: number | null = null;
  try {
    db.transaction(() => {
      const recorded = db.value<number>`SELECT coalesce(max(id), 0) FROM migrations`!;
      for (running = recorded + 1; running <= LAST_STEP; running++) {
        migrationSteps[running]?.(db, surroundings);
        db.run`INSERT INTO migrations (id, created_at) VALUES (${running}, datetime('now'))`;
      }
    });
  } catch (thrown) {
    const error = describeMigrationError(thrown, running, db.file);
    console.error(error);
    surroundings.report(error, 'migration');
    throw error;
  }
}

/** The error that stands for a failed run: it names the step, and keeps the code and the place of the cause. */
export function describeMigrationError(thrown: unknown, step: number | null, file: string): Error {
  const cause = thrown instanceof Error ? thrown.message : String(thrown);
  const error = new Error(`${step === null ? 'migrations' : `migration ${step}`} on ${file}: ${cause}`, {
    cause: thrown,
  });
  const code = (thrown as { code?: unknown } | null)?.code;
  return typeof code === 'string' ? Object.assign(error, { code }) : error;
}
