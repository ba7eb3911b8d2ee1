import { serveTasks } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';
import { newDatabase } from '../db/doctor-databases.ts';

/** A new database has no secrets to seal anew, and no documents yet. */
const none = () => refuse('database_not_prepared');

export const tasks = serveTasks({
  newDatabase: (version: string): Uint8Array =>
    newDatabase({
      version,
      report: () => {},
      secure: { encrypt: none, decrypt: none },
      completeClientSettings: () => {},
      storedDocuments: { path: () => null, earlierPath: () => null },
    }),
});
