import { addDays, addMonths, type DayMeaning, daysBetween, isDay } from '#shared/dates.ts';

const SHAPES = [
  /^(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)$/,
  /^(?<day>\d{1,2})(?:[/.\s-](?<month>\d{1,2})(?:[/.\s-](?<year>\d{4}|\d\d))?)?[/.]?$/,
  /^(?<day>\d\d)(?<month>\d\d)(?<year>\d{4}|\d\d)?$/,
];

/** How many days ahead a day may be, rather than be the last such one, with its month and without. */
const SOON = { lastOrSoon: [31, 15], nearest: [183, 15] } as const;

/**
 * Parses a day as people type it: "3/4/26", "0304", "03041958", "3", "h" for today. What isn't typed follows from what
 * the day means. The end of a period that starts on `after` doesn't lie before it.
 */
export function typedDay(typed: string, today: string, means: DayMeaning, after?: string): string | null {
  const text = typed.trim().toLowerCase();
  if (text === 'h') return today;
  const said = SHAPES.map((shape) => shape.exec(text)?.groups).find(Boolean);
  if (!said?.day) return null;
  const { day, month, year } = said;
  const dayIn = (yearOrMonth: string | number) =>
    `${yearOrMonth}${month ? `-${month.padStart(2, '0')}` : ''}-${day.padStart(2, '0')}`;

  if (year) {
    const century = year.length === 2 ? Number(today.slice(0, 2)) * 100 : 0;
    const latest = means === 'lifetime' ? today : addDays(today, 30 * 365);
    const found = dayIn(century + Number(year));
    const meant = century && found > latest ? dayIn(century - 100 + Number(year)) : found;
    return isDay(meant) ? meant : null;
  }

  /** The day in the year or month of another one, or so many later. It may not exist. */
  const near = (other: string, later: number) =>
    dayIn(month ? Number(other.slice(0, 4)) + later : addMonths(other, later).slice(0, 7));
  const nextFrom = (start: string) =>
    [0, 1, 2, 3, 4, 5, 6, 7, 8]
      .map((later) => near(start, later))
      .find((next) => next >= start && isDay(next)) ?? null;
  const latest = near(today, near(today, 0) > today ? -1 : 0);
  const last = isDay(latest) ? latest : null;

  if (means === 'lifetime' || means === 'last') return last;
  if (means === 'next') return nextFrom(after || today);
  const next = nextFrom(today);
  // At the end of a month, "3" on a bill is of this month. A report of "1/1" to "15/1" is of one January.
  const isPassed =
    means === 'lastOrSoon' &&
    (month ? after && last && last >= after : next?.slice(0, 7) !== today.slice(0, 7));
  const isSoon = next && !isPassed && daysBetween(today, next) <= SOON[means][month ? 0 : 1];
  // A bill of "29/2" is of this year or the last one, or wrong.
  const meant = isSoon ? next : (last ?? (month && means === 'lastOrSoon' ? null : next));
  return meant && after && meant < after ? nextFrom(after) : meant;
}
