import { randomInt } from 'node:crypto';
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

/** Up to this invoice number, also one that no invoice has here may stand on a patient's paper. */
export const NUMBERS_ELSEWHERE = 'invoices elsewhere';

/** The tables that give no id twice. */
export const listCountingTables = (db: Database): string[] =>
  db.all<{ name: string }>`
    SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%AUTOINCREMENT%'`.map(
    ({ name }) => name,
  );

/** Other programs keep these numbers, and several databases may serve the same program. */
const ranged = ['patients', 'cns memos'] as const satisfies readonly (Series | 'patients')[];
const RANGE = 100_000;
/** A new database begins in one of so many ranges. */
const FIRST_RANGES = 10_000;
/** The patient search keeps ids in 32 bits. */
const MOST = 2 ** 31;

/** Lets the database go on in a range that no other one has, nor the copy that it replaces. */
export function startOwnRanges(db: Database): void {
  for (const name of ranged) {
    const last = lastNumber(db, name);
    const ranges = last < RANGE ? FIRST_RANGES : Math.floor((MOST - last) / 20 / RANGE);
    if (ranges < 1) continue;
    raiseLastNumber(db, name, (Math.floor(last / RANGE) + randomInt(ranges) + 1) * RANGE);
  }
}
