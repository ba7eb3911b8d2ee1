import i18next from 'i18next';
import type { DayRange } from '#shared/agenda/grid/periods.ts';
import { dayOf, lastDayOf, type Times, timeOf, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import { joined } from '#shared/documents/people.ts';
import { dateInWords, datesInWords } from '../data/date-words.ts';

/** A day in the user's language. */
export const dayText = (day: string, options: Intl.DateTimeFormatOptions): string =>
  dateInWords(noonOf(day), options);

/** 1 is Monday. The year 2024 began on one. */
export const weekdayText = (day: number, weekday: 'long' | 'short'): string =>
  dayText(`2024-01-0${day}`, { weekday });

/** "Lundi 4 janvier 2027" */
export const longDay = (day: string): string => capitalised(dayText(day, { dateStyle: 'full' }));

/** "Lun. 4 janv. 2027" */
export const shortDay = (day: string): string =>
  capitalised(dayText(day, { weekday: 'short', day: 'numeric', month: 'short', year: 'numeric' }));

/** "Janvier 2027" */
export const monthText = (day: string): string =>
  capitalised(dayText(day, { month: 'long', year: 'numeric' }));

/** "4–10 janv. 2027" */
export const daysText = ({ first, last }: DayRange): string =>
  datesInWords(noonOf(first), noonOf(last), { dateStyle: 'medium' });

/** "Lundi 4 janvier 2027, 09:00 – 09:30", or "Lundi 4 janvier 2027, 09:00 – mardi 5 janvier 2027, 09:30" */
export function timesText(times: Times): string {
  const day = times.startAt && longDay(dayOf(times.startAt));
  const lastDay = otherLastDay(times);
  if (!lastDay) return joined(', ', day, rangeText(times));
  const end = lastDay === dayOf(times.endAt) ? timeOf(times.endAt) : '24:00';
  return `${day}, ${timeOf(times.startAt)} – ${dayText(lastDay, { dateStyle: 'full' })}, ${end}`;
}

/** The last day of an entry that doesn't end on its first one, or null. */
export function otherLastDay(times: Times): string | null {
  if (!times.startAt || !times.endAt) return null;
  const last = lastDayOf(times);
  return last > dayOf(times.startAt) ? last : null;
}

/** "09:00 – 09:30". The online agenda may leave out the times of a linked appointment. */
export const rangeText = (times: Times): string =>
  times.startAt && times.endAt ? timeRangeOf(times) : i18next.t('calendar.unknownTime', 'Heure inconnue');

const noonOf = (day: string) => new Date(`${day}T12:00:00`);
const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
