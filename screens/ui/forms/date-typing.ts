import { addDays, daysBetween, isDay } from '#shared/dates.ts';

const SHAPES = [
  /^(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)$/,
  /^(?<day>\d{1,2})(?:[/.\s-](?<month>\d{1,2})(?:[/.\s-](?<year>\d{4}|\d\d))?)?[/.]?$/,
  /^(?<day>\d\d)(?<month>\d\d)(?<year>\d{4}|\d\d)?$/,
];

/**
 * Parses a day as people type it: "3/4/26", "0304", "03041958", "3" for this month, "h" for today. With `past`,
 * omitted parts are chosen so that the day isn't in the future.
 */
export function typedDay(typed: string, today: string, past = false): string | null {
  const text = typed.trim().toLowerCase();
  if (text === 'h') return today;
  const said = SHAPES.map((shape) => shape.exec(text)?.groups).find(Boolean);
  if (!said?.day) return null;
  const latest = past ? today : addDays(today, 30 * 365);
  const month = (said.month ?? today.slice(5, 7)).padStart(2, '0');
  const inYear = (year: number) => `${year}-${month}-${said.day!.padStart(2, '0')}`;

  let day: string;
  if (said.year?.length === 4) day = inYear(Number(said.year));
  else if (said.year) {
    const century = Number(today.slice(0, 2)) * 100;
    day = inYear(century + Number(said.year));
    if (day > latest) day = inYear(century - 100 + Number(said.year));
  } else {
    day = inYear(Number(today.slice(0, 4)));
    if (day > latest) day = inYear(Number(today.slice(0, 4)) - 1);
  }
  return isDay(day) ? day : null;
}

/** The end of a period that starts on `start`: "3/1" after Christmas is in January next, and so is "3". */
export function typedLaterDay(typed: string, today: string, start: string): string | null {
  const said = SHAPES.map((shape) => shape.exec(typed.trim())?.groups).find(Boolean);
  if (!said || said.year) return typedDay(typed, today);
  const day = typedDay(typed, start);
  if (day && day >= start) return day;
  const nextMonth = addDays(`${start.slice(0, 8)}01`, 31);
  return typedDay(typed, said.month ? `${Number(start.slice(0, 4)) + 1}-01-01` : nextMonth);
}

/** The first day of a leave: around New Year, "3/1" and "30" are the nearest such days. */
export function typedNearDay(typed: string, today: string): string | null {
  const said = SHAPES.map((shape) => shape.exec(typed.trim())?.groups).find(Boolean);
  if (!said || said.year) return typedDay(typed, today);
  const [year, firstOfMonth] = [Number(today.slice(0, 4)), `${today.slice(0, 8)}01`];
  const others = said.month
    ? [`${year - 1}-01-01`, `${year + 1}-01-01`]
    : [addDays(firstOfMonth, -1), addDays(firstOfMonth, 31)];
  return nearest(typed, today, [today, ...others]);
}

/**
 * The day of a bill, a letter or a report: in January, "31/12" was last year, but "1/1" is never next year. The end of a
 * period that starts on `start` doesn't lie before it.
 */
export function typedThisOrLastYear(typed: string, today: string, start = ''): string | null {
  const said = SHAPES.map((shape) => shape.exec(typed.trim())?.groups).find(Boolean);
  if (said?.year) return typedDay(typed, today);
  const lastYear = said?.month ? [`${Number(today.slice(0, 4)) - 1}-01-01`] : [];
  const day = nearest(typed, today, [today, ...lastYear]);
  return day && day < start ? typedLaterDay(typed, today, start) : day;
}

/** The day that is nearest to today, of those that are meant if it is typed on these days. */
function nearest(typed: string, today: string, bases: readonly string[]): string | null {
  const distance = (day: string) => Math.abs(daysBetween(today, day));
  const days = bases.flatMap((base) => typedDay(typed, base) ?? []);
  return days.sort((one, other) => distance(one) - distance(other))[0] ?? null;
}

/** The day of an act or a payment: "30" is the last 30th, and "1/2/27" never lies in the last century. */
export function typedRecentDay(typed: string, today: string): string | null {
  const alone = /^\s*(\d{1,2})[/.]?\s*$/.exec(typed)?.[1];
  const dayOfMonth = Number(today.slice(8));
  if (Number(alone) > dayOfMonth) return typedDay(typed, addDays(today, -dayOfMonth));
  const day = typedDay(typed, today, true);
  return day && day < addDays(today, -70 * 365) ? typedDay(typed, today) : day;
}
