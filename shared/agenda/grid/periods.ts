import { addDays, daysBetween, isDay } from '../../dates.ts';

export type View = 'day' | 'week' | 'month';

/** Whole days, both included. */
export interface DayRange {
  first: string;
  last: string;
}

/** The days that a view covers. A month covers its weeks whole. */
export function rangeOf(view: View, day: string): DayRange {
  if (view === 'day') return { first: day, last: day };
  const [first, last] = view === 'week' ? [day, day] : [firstOfMonth(day), lastOfMonth(day)];
  return { first: mondayOf(first), last: addDays(mondayOf(last), 6) };
}

/** The days that a view draws. The day view also shows a Saturday or Sunday while weekends are hidden. */
export function visibleDays(view: View, day: string, showWeekends: boolean): string[] {
  const { first, last } = rangeOf(view, day);
  const days = Array.from({ length: daysBetween(first, last) + 1 }, (_, index) => addDays(first, index));
  return showWeekends || view === 'day' ? days : days.filter((each) => weekdayOf(each) <= 5);
}

/** The same day one period earlier or later. In a shorter month it is the last day. */
export function stepPeriod(view: View, day: string, direction: 1 | -1): string {
  if (view !== 'month') return addDays(day, direction * (view === 'week' ? 7 : 1));
  const last = direction < 0 ? addDays(firstOfMonth(day), -1) : lastOfMonth(addDays(lastOfMonth(day), 1));
  const same = last.slice(0, 8) + day.slice(8);
  return isDay(same) ? same : last;
}

/** 1 for Monday to 7 for Sunday. */
export const weekdayOf = (day: string): number => new Date(`${day}T12:00:00Z`).getUTCDay() || 7;

export const mondayOf = (day: string): string => addDays(day, 1 - weekdayOf(day));

const firstOfMonth = (day: string) => `${day.slice(0, 8)}01`;
const lastOfMonth = (day: string) => addDays(firstOfMonth(addDays(firstOfMonth(day), 31)), -1);
