import { utcMoment } from '#shared/dates.ts';
import { type Database, sql } from '../../core/database.ts';

type Columns = Record<string, string | number | boolean | null | undefined>;

let lastId = 0;

/** Ids come from the clock, because an appointment keeps its id when it moves to another doctor's database. */
export function allocateCalendarId(): number {
  lastId = Math.max(lastId + 1, Date.now() * 1000);
  return lastId;
}

/** Inserts a row with a new id and its timestamps. Undefined columns get their defaults. Returns the id. */
export function insertCalendarRow(db: Database, table: string, columns: Columns): number {
  const now = utcMoment();
  const row = defined({ id: allocateCalendarId(), created_at: now, ...columns, updated_at: now });
  const names = row.map(([name]) => sql.named(name));
  const values = row.map(([, value]) => sql`${value}`);
  return db.run`INSERT INTO ${sql.named(table)} (${sql.join(names, ', ')}) VALUES (${sql.join(values, ', ')})`
    .id;
}

/** Writes the columns that aren't undefined. Returns false if there is no such row. */
export function updateCalendarRow(db: Database, table: string, id: number, columns: Columns): boolean {
  const changes = defined({ ...columns, updated_at: utcMoment() }).map(
    ([name, value]) => sql`${sql.named(name)} = ${value}`,
  );
  return db.run`UPDATE ${sql.named(table)} SET ${sql.join(changes, ', ')} WHERE id = ${id}`.changes > 0;
}

export const hasRow = (db: Database, table: string, id: number): boolean =>
  db.get`SELECT 1 FROM ${sql.named(table)} WHERE id = ${id}` !== undefined;

const defined = (columns: Columns) => Object.entries(columns).filter(([, value]) => value !== undefined);

export const dbToIso = (moment: string): string => `${moment.slice(0, 10)}T${moment.slice(11)}.000Z`;
export const timeOf = (moment: string): number => Date.parse(dbToIso(moment));
export const addMinutesDb = (moment: string, minutes: number): string =>
  utcMoment(new Date(timeOf(moment) + minutes * 60_000));
