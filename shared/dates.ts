/** Days are "YYYY-MM-DD" and moments are "YYYY-MM-DD HH:mm:ss" in UTC, as the databases store them. */

const two = (value: number) => String(value).padStart(2, '0');

/** Returns the day in this computer's time zone. */
export function localDay(date = new Date()): string {
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** The wall-clock time. Unlike other timestamps, the `created_at` of consultations and record documents is local. */
export const localMoment = (date = new Date()): string =>
  `${localDay(date)} ${date.toTimeString().slice(0, 8)}`;

/** The moment as SQLite's datetime('now') writes it. */
export function utcMoment(date = new Date()): string {
  return date.toISOString().slice(0, 19).replace('T', ' ');
}

/** Returns the moment at which a local day begins. It never sorts after the same day stored without a time. */
export const startOfDay = (day: string): string =>
  utcMoment(new Date(`${day}T00:00:00`)).replace(' 00:00:00', '');

/** Parses a stored moment; a day without a time is local midnight. Returns null for anything else. */
export function parseMoment(text: string | null | undefined): Date | null {
  if (!text) return null;
  const found = /^(\d{4}-\d{2}-\d{2})(?:[ T](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)(Z)?)?$/.exec(text.trim());
  if (!found) return null;
  const date = new Date(found[2] ? `${found[1]}T${found[2]}Z` : `${found[1]}T00:00:00`);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** The local day of a stored moment, or today if there is none. */
export const dayOfMoment = (moment: string | null | undefined): string =>
  localDay(parseMoment(moment) ?? undefined);

/** True for a valid calendar day. */
export function isDay(text: string): boolean {
  const found = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text);
  if (!found) return false;
  const date = new Date(Date.UTC(Number(found[1]), Number(found[2]) - 1, Number(found[3])));
  return date.toISOString().startsWith(text);
}

/** "2026-12-26" or a stored moment as "26/12/2026", in local time. Anything else as an empty text. */
export function printedDay(text: string | null | undefined): string {
  const date = parseMoment(text);
  return date ? `${two(date.getDate())}/${two(date.getMonth() + 1)}/${date.getFullYear()}` : '';
}

/** A stored moment as "26/12/2026 14:05", in local time. Anything else is returned as it is. */
export function printedMoment(text: string): string {
  const date = parseMoment(text);
  return date ? `${printedDay(text)} ${date.toTimeString().slice(0, 5)}` : text;
}

/** The same for a local time, such as the `created_at` of a document. */
export const printedLocalMoment = (text: string | null | undefined): string =>
  `${printedDay(text?.slice(0, 10))} ${text?.slice(11, 16) ?? ''}`.trim();

/** A day as "26/12/26", where room is short. */
export function printedShortDay(text: string | null | undefined): string {
  return printedDay(text).replace(/\d\d(\d\d)$/, '$1');
}

/** Moves a day by whole days. */
export function addDays(day: string, days: number): string {
  const date = new Date(`${day}T12:00:00Z`);
  date.setUTCDate(date.getUTCDate() + days);
  return date.toISOString().slice(0, 10);
}

/** Moves a day by calendar months; a day that the month lacks becomes its last. */
export function addMonths(day: string, months: number): string {
  const date = new Date(`${day.slice(0, 8)}01T12:00:00Z`);
  date.setUTCMonth(date.getUTCMonth() + months);
  const first = date.toISOString().slice(0, 10);
  const last = lastDayOfMonth(first);
  const moved = `${first.slice(0, 8)}${day.slice(8)}`;
  return moved < last ? moved : last;
}

/** The last day of a day's month, or of "2026-02". */
export function lastDayOfMonth(day: string): string {
  const [year, month] = day.split('-').map(Number) as [number, number];
  return new Date(Date.UTC(year, month, 0)).toISOString().slice(0, 10);
}

/** Whole days from one day to another. */
export function daysBetween(from: string, to: string): number {
  return Math.round((Date.parse(`${to}T12:00:00Z`) - Date.parse(`${from}T12:00:00Z`)) / 86_400_000);
}

/**
 * Which day somebody means who types "28" or "28/12" alone. `lifetime` and `last` accept no day to come.
 *
 * | meaning      | the day                                                | such as                              |
 * | ------------ | ------------------------------------------------------ | ------------------------------------ |
 * | `lifetime`   | the last one, and "3/4/58" is never to come            | a birth                              |
 * | `last`       | the last one                                           | an act, a payment, a report's start  |
 * | `lastOrSoon` | the last one, unless the next one comes within a month | a letter's date, a report's end      |
 * | `nearest`    | the nearest one                                        | the start of a leave                 |
 * | `next`       | the next one                                           | an appointment, an expiry, an end    |
 */
export type DayMeaning = 'lifetime' | 'last' | 'lastOrSoon' | 'nearest' | 'next';

/** Parses a typed day: "5/3/2025", "05-03-2025", "05.03.2025" or "2025-03-05". Returns null for anything else. */
export function parseDateInput(typed: string): string | null {
  const text = typed.trim();
  const found =
    /^(\d{1,2})(\/)(\d{1,2})\/(\d{4})$/.exec(text) ?? /^(\d{2})([-.])(\d{2})\2(\d{4})$/.exec(text);
  const day = found ? `${found[4]}-${two(Number(found[3]))}-${two(Number(found[1]))}` : text;
  return isDay(day) ? day : null;
}

/**
 * Parses a time as people type it, "9", "930", "9h30" or "9.30", into "09:30". "24" is the end of the day. Other
 * programs write seconds, which are dropped.
 */
export function typedTime(typed: string): string | null {
  const [, hours, minutes = '00'] =
    /^(\d\d??)\s*[h:.,]?\s*(?:([0-5]\d)(?::[0-5]\d)?)?$/i.exec(typed.trim()) ?? [];
  const time = hours && `${hours.padStart(2, '0')}:${minutes}`;
  return time && time <= '24:00' ? time : null;
}
