import type { Step } from './makers.ts';

/** From which export a row's version is known, and with which one it left first: an older file must not undo a newer one. */
export const step: Step = (db) =>
  db.script(`
    ALTER TABLE exchange_ids ADD COLUMN source_doctor_code TEXT;
    ALTER TABLE exchange_ids ADD COLUMN exported_at DATETIME;
    ALTER TABLE exchange_sent ADD COLUMN log_id INTEGER NOT NULL DEFAULT 0;
  `);
