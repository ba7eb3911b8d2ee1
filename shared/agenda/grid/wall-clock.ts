import { addDays, daysBetween, localDay } from '../../dates.ts';

/** A stretch of one day, in wall-clock minutes after midnight. The end is exclusive. */
export interface Interval {
  startMinutes: number;
  endMinutes: number;
}

/** Two instants as ISO texts. */
export interface Times {
  startAt: string;
  endAt: string;
}

export const DAY_MINUTES = 1440;

export const dayOf = (instant: string): string => localDay(new Date(instant));

/** The last day on which an entry lies. One that ends at midnight isn't on the next day. */
export const lastDayOf = ({ endAt }: Times): string => localDay(new Date(Date.parse(endAt) - 1));

/** Returns a test for the days on which an entry lies. */
export function touchesDay(times: Times): (day: string) => boolean {
  const [first, last] = [dayOf(times.startAt), lastDayOf(times)];
  return (day) => day === first || (day > first && day <= last);
}

/**
 * What the clock shows at an instant, limited to the given day. Elapsed minutes would be an hour off on the days when
 * clocks change.
 */
export function minuteOn(day: string, instant: string | Date): number {
  const date = new Date(instant);
  const ownDay = localDay(date);
  if (ownDay !== day) return ownDay < day ? 0 : DAY_MINUTES;
  return date.getHours() * 60 + date.getMinutes();
}

/** The minute of "08:30" or "08:30:00". */
export const minuteOfTime = (time: string): number =>
  Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));

export const intervalOn = (day: string, { startAt, endAt }: Times): Interval => ({
  startMinutes: minuteOn(day, startAt),
  endMinutes: minuteOn(day, endAt),
});

/** The instant at which the clock shows this minute. Minute 1440 is the next midnight. */
export function instantAt(day: string, minute: number): string {
  const date = new Date(`${day}T00:00:00`);
  date.setHours(0, minute);
  return date.toISOString();
}

export const timesOn = (day: string, { startMinutes, endMinutes }: Interval): Times => ({
  startAt: instantAt(day, startMinutes),
  endAt: instantAt(day, endMinutes),
});

export const minutesBetween = (from: string, to: string): number =>
  Math.max(0, Math.round((Date.parse(to) - Date.parse(from)) / 60_000));

/** The end after the start has moved: it keeps its time of day, and moves by as many days as the start. */
export function endAfterMove({ startAt, endAt }: Times, newStart: string): string {
  const day = dayOf(endAt);
  return instantAt(addDays(day, daysBetween(dayOf(startAt), dayOf(newStart))), minuteOn(day, endAt));
}

const two = (value: number) => String(value).padStart(2, '0');

/** 570 as "09:30". */
export const clockText = (minute: number): string =>
  `${two(Math.floor(minute / 60) % 24)}:${two(minute % 60)}`;

export const timeOf = (instant: string): string => clockText(minuteOn(dayOf(instant), instant));

export const timeRangeOf = ({ startAt, endAt }: Times): string => `${timeOf(startAt)} – ${timeOf(endAt)}`;
