import i18next from 'i18next';
import type { DayRange } from '#shared/agenda/grid/periods.ts';
import { dayOf, type Times, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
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

/** "Janvier 2027" */
export const monthText = (day: string): string =>
  capitalised(dayText(day, { month: 'long', year: 'numeric' }));

/** "4–10 janv. 2027" */
export const daysText = ({ first, last }: DayRange): string =>
  datesInWords(noonOf(first), noonOf(last), { dateStyle: 'medium' });

/** "Lundi 4 janvier 2027, 09:00 – 09:30" */
export const timesText = (times: Times): string =>
  joined(', ', times.startAt && longDay(dayOf(times.startAt)), rangeText(times));

/** "09:00 – 09:30". The online agenda may leave out the times of a linked appointment. */
export const rangeText = (times: Times): string =>
  times.startAt && times.endAt ? timeRangeOf(times) : i18next.t('calendar.unknownTime', 'Heure inconnue');

const noonOf = (day: string) => new Date(`${day}T12:00:00`);
const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
