import { dayOf, instantAt, type Times, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { WorkingHoursException } from '#shared/agenda/persons.ts';
import { addDays, daysBetween, localDay } from '#shared/dates.ts';
import { isReversed } from '../fields/period-fields.tsx';

/** What the four fields of a period show. */
interface Parts {
  startDay: string;
  startTime: string;
  endDay: string;
  endTime: string;
}

const partsOf = ({ startAt, endAt }: Times): Parts => ({
  startDay: dayOf(startAt),
  startTime: timeOf(startAt),
  endDay: dayOf(endAt),
  endTime: timeOf(endAt),
});

/** The period of an exception in its form: what was proposed at first, and what has been typed since. */
export interface ExceptionPeriod {
  status: WorkingHoursException['status'];
  proposed: Times;
  typed: Partial<Parts>;
}

/** All of a stored exception counts as typed: nothing of it changes by itself. */
export const storedPeriod = ({ status, startAt, endAt }: WorkingHoursException): ExceptionPeriod => ({
  status,
  proposed: { startAt, endAt },
  typed: partsOf({ startAt, endAt }),
});

/** From the current hour on, for eight hours. */
export function newPeriod(now = new Date()): ExceptionPeriod {
  const at = (hour: number) => instantAt(localDay(now), hour * 60);
  const hour = now.getHours();
  return { status: 'unavailable', proposed: { startAt: at(hour), endAt: at(hour + 8) }, typed: {} };
}

/**
 * A leave that begins or ends on another day than proposed lasts that whole day, unless its hour is typed: patients could
 * book the first morning. Extra hours never do, or patients could book at night.
 */
export function timesOf({ status, proposed, typed }: ExceptionPeriod): Times {
  const first = partsOf(proposed);
  const isLeave = status === 'unavailable';
  const { startDay = first.startDay } = typed;
  const daysLater = Math.max(0, daysBetween(first.startDay, startDay));
  const { endDay = isLeave && daysLater ? startDay : addDays(first.endDay, daysLater) } = typed;
  const startsWhole = isLeave && startDay !== first.startDay;
  // In the evening, the proposal ends on the next day, which somebody may type himself.
  const isLastDayTyped = !!typed.endDay && first.startDay !== first.endDay;
  const endsWhole = isLeave && (daysLater > 0 || endDay !== first.endDay || isLastDayTyped);
  const { startTime = startsWhole ? '00:00' : first.startTime } = typed;
  const { endTime = endsWhole ? '23:59' : first.endTime } = typed;
  // What stays keeps its seconds.
  const at = (day: string, time: string, before: string) =>
    day === dayOf(before) && time === timeOf(before) ? before : new Date(`${day}T${time}`).toISOString();
  return { startAt: at(startDay, startTime, proposed.startAt), endAt: at(endDay, endTime, proposed.endAt) };
}

/**
 * Takes a start or an end that was typed, an end also if its day is the one that was shown. A start that passes a typed end
 * takes it along.
 */
export function changeTimes(period: ExceptionPeriod, change: Partial<Times>): ExceptionPeriod {
  const times = timesOf(period);
  const [before, after] = [partsOf(times), partsOf({ ...times, ...change })];
  const parts = Object.entries(after).filter(([part, value]) => value !== before[part as keyof Parts]);
  if (change.endAt && !parts.length) parts.push(['endDay', after.endDay]);
  const changed = { ...period, typed: { ...period.typed, ...Object.fromEntries(parts) } };
  const { endDay } = changed.typed;
  if (change.startAt && endDay && isReversed(timesOf(changed)))
    changed.typed.endDay = addDays(endDay, daysBetween(before.startDay, after.startDay));
  return changed;
}
