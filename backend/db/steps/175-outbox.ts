/*
 * Creates the outbox table, with an index that finds the entries of a key in the order they were
 * added.
 */
import { script } from './makers.ts';

export const step = script(`
  CREATE TABLE outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    key TEXT NOT NULL,
    entry TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX idx_outbox_key ON outbox (key, id);
`);
