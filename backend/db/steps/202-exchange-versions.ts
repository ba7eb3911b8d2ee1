import { addColumns, inOrder } from './makers.ts';

/** From which export a row's version is known, and with which one it left first: an older file must not undo a newer one. */
export const step = inOrder(
  addColumns('exchange_ids', { source_doctor_code: 'TEXT', exported_at: 'DATETIME' }),
  addColumns('exchange_sent', { log_id: 'INTEGER NOT NULL DEFAULT 0' }),
);
