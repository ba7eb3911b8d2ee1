import type { Step } from './makers.ts';

/** What each exported row said when it left, by the identity under which other databases know it. */
export const step: Step = (db) =>
  db.script(`
    CREATE TABLE exchange_sent (
      table_name TEXT NOT NULL,
      identity TEXT NOT NULL,
      content_hash BLOB NOT NULL,
      has_file INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (table_name, identity)
    ) WITHOUT ROWID;
  `);
