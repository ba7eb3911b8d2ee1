import { weekdayOf } from './periods.ts';
import { clockText, DAY_MINUTES, type Interval, intervalOn, minuteOfTime, type Times } from './wall-clock.ts';

/** A person's weekly hours ("08:00" or "08:00:00"), and the dated exceptions to them. */
export interface Schedule {
  hours: readonly { dayOfWeek: number; startTime: string; endTime: string }[];
  exceptions: readonly (Times & { status: string })[];
}

/** The parts of a day in which a person doesn't work. Without weekly hours, only his absences count. */
export function offHoursOf({ hours, exceptions }: Schedule, day: string): Interval[] {
  const weekday = weekdayOf(day);
  const usual = hours.length
    ? hours
        .filter(({ dayOfWeek }) => dayOfWeek === weekday)
        .map((row) => ({ startMinutes: minuteOfTime(row.startTime), endMinutes: minuteOfTime(row.endTime) }))
    : [{ startMinutes: 0, endMinutes: DAY_MINUTES }];
  return uncoveredIntervals(applyWorkingHoursExceptions(usual, exceptions, day));
}

export const isDayOff = ([first]: readonly Interval[]): boolean =>
  first?.startMinutes === 0 && first.endMinutes === DAY_MINUTES;

export const isOffAt = (offHours: readonly Interval[], minute: number): boolean =>
  offHours.some(({ startMinutes, endMinutes }) => startMinutes <= minute && minute < endMinutes);

/** "3" and "3h15" mean the afternoon if the person works then, and not at night. "03:00" means what it says. */
export function meantTime(time: string, typed: string, offHours: readonly Interval[]): string {
  return inAfternoon(time, typed, (minute) => !isOffAt(offHours, minute));
}

/** "4" as the end of what begins at 15:00 means 16:00. */
export const meantEnd = (time: string, typed: string, startTime: string): string =>
  inAfternoon(time, typed, (minute) => minute > minuteOfTime(startTime));

/** Adds twelve hours to a time that was typed short, if only the later one is possible. */
function inAfternoon(time: string, typed: string, isPossible: (minute: number) => boolean): string {
  const [minute, later] = [minuteOfTime(time), minuteOfTime(time) + DAY_MINUTES / 2];
  const isMeant =
    !typed.trim().startsWith('0') && later < DAY_MINUTES && !isPossible(minute) && isPossible(later);
  return isMeant ? clockText(later) : time;
}

/** An absence wins over extra hours, whatever their order. */
function applyWorkingHoursExceptions(
  intervals: readonly Interval[],
  exceptions: Schedule['exceptions'],
  day: string,
): Interval[] {
  const withStatus = (wanted: string) =>
    exceptions
      .filter(({ status }) => status === wanted)
      .map((times) => intervalOn(day, times))
      .filter(hasLength);
  let working = [...intervals, ...withStatus('available')];
  for (const absence of withStatus('unavailable')) {
    working = working
      .flatMap(({ startMinutes, endMinutes }) => [
        { startMinutes, endMinutes: Math.min(endMinutes, absence.startMinutes) },
        { startMinutes: Math.max(startMinutes, absence.endMinutes), endMinutes },
      ])
      .filter(hasLength);
  }
  return working;
}

function uncoveredIntervals(intervals: readonly Interval[]): Interval[] {
  const uncovered: Interval[] = [];
  let cursor = 0;
  for (const covered of intervals.filter(hasLength).sort((a, b) => a.startMinutes - b.startMinutes)) {
    uncovered.push({ startMinutes: cursor, endMinutes: Math.min(covered.startMinutes, DAY_MINUTES) });
    cursor = Math.max(cursor, covered.endMinutes);
  }
  return [...uncovered, { startMinutes: cursor, endMinutes: DAY_MINUTES }].filter(hasLength);
}

const hasLength = ({ startMinutes, endMinutes }: Interval) => endMinutes > startMinutes;
