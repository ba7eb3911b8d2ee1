import type { Database } from '../core/database.ts';

/*
 * Patients, other programs and other databases know a row by its number, so no number is given twice. SQLite keeps the
 * last one that each table has given in `sqlite_sequence`. Numbers that are no ids are kept there too, under a name that
 * no table has.
 */

export type Series =
  'cns memos' | 'cns statements' | 'custom invoices' | 'invoice previews' | `invoices of ${string}`;

/**
 * Gives the next number of a series: one above the last that was given, and above the highest that is in use. Call it
 * inside the transaction that writes the row.
 */
export function nextNumber(db: Database, series: Series, highestInUse: number | null = null): number {
  const next = Math.max(lastNumber(db, series), highestInUse ?? 0) + 1;
  raiseLastNumber(db, series, next);
  return next;
}

/** Returns the last number that a series, or a table with AUTOINCREMENT, has given, or 0. */
export const lastNumber = (db: Database, name: string): number =>
  db.value<number>`SELECT seq FROM sqlite_sequence WHERE name = ${name}` ?? 0;

/** Lets a series or a table go on above this number. Never lowers it. */
export function raiseLastNumber(db: Database, name: string, last: number): void {
  const { changes } = db.run`UPDATE sqlite_sequence SET seq = max(seq, ${last}) WHERE name = ${name}`;
  if (!changes) db.run`INSERT INTO sqlite_sequence (name, seq) VALUES (${name}, ${last})`;
}
