/*
 * Creates the table of uploads; the index on `subject` isn't unique, so a subject can have
 * several.
 */
import type { Step } from './makers.ts';

export const step: Step = (db) =>
  db.script(`
    CREATE TABLE esante_uploads (
      id INTEGER PRIMARY KEY,
      subject TEXT NOT NULL,
      digest TEXT NOT NULL,
      document_unique_id TEXT NOT NULL
    );
    CREATE INDEX esante_uploads_subject ON esante_uploads (subject);
  `);
