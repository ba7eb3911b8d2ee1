import { utcMoment } from '#shared/dates.ts';
import { type Columns, type Database, insert, sql, update } from '../../core/database.ts';

let lastId = 0;

/** Ids come from the clock, because an appointment keeps its id when it moves to another doctor's database. */
export function allocateCalendarId(): number {
  // A clock that is wrong by centuries would leave the numbers that are exact.
  lastId = Math.max(lastId + 1, (Date.now() * 1000) % Number.MAX_SAFE_INTEGER);
  return lastId;
}

/** Inserts a row with a new id and its timestamps. Undefined columns get their defaults. Returns the id. */
export function insertCalendarRow(db: Database, table: string, columns: Columns): number {
  const now = utcMoment();
  return insert(db, table, { id: allocateCalendarId(), created_at: now, ...columns, updated_at: now });
}

/** Writes the columns that aren't undefined. Returns false if there is no such row. */
export const updateCalendarRow = (db: Database, table: string, id: number, columns: Columns): boolean =>
  update(db, table, id, { ...columns, updated_at: utcMoment() });

export const hasRow = (db: Database, table: string, id: number): boolean =>
  db.get`SELECT 1 FROM ${sql.named(table)} WHERE id = ${id}` !== undefined;

export const dbToIso = (moment: string): string => `${moment.slice(0, 10)}T${moment.slice(11)}.000Z`;
export const timeOf = (moment: string): number => Date.parse(dbToIso(moment));
export const addMinutesDb = (moment: string, minutes: number): string =>
  utcMoment(new Date(timeOf(moment) + minutes * 60_000));
