import type { Database } from '../core/database.ts';
import { enlargeCache, openToRead, registerFunctions } from './database-file.ts';

const REST_MS = 1000;
const open = new Map<string, { db: Database; rest: NodeJS.Timeout }>();

/**
 * Returns a read-only connection for a worker. It closes a second after its last use, so that it never holds a
 * database that is to be moved or replaced.
 */
export function readingConnection(file: string): Database {
  const known = open.get(file);
  if (known) {
    known.rest.refresh();
    return known.db;
  }
  const db = openToRead(file);
  registerFunctions(db);
  const rest = setTimeout(() => {
    open.delete(file);
    db.close();
  }, REST_MS);
  open.set(file, { db, rest });
  enlargeCache(db);
  return db;
}
