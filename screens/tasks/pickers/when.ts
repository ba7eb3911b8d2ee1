/*
 * Computes the moments that a date picker for tasks can offer, in local time and from a `now` that
 * the caller passes in. Both preset lists build on the small date helpers. A preset gives null
 * once its moment no longer fits the day, so a caller must check before using the date.
 */
import { moveByRule } from '#shared/tasks/repeat.ts';
import type { RepeatRule } from '#shared/tasks/task.ts';
import { text } from '../../data/text.ts';

/**
 * A day past the end of the month rolls over: 31 January plus 1 gives 1 February. The hour is
 * wall-clock time, so a clock change in between doesn't shift it.
 */
const at = (days: number, hour: number, from: Date) =>
  new Date(from.getFullYear(), from.getMonth(), from.getDate() + days, hour);
/**
 * getDay counts from Sunday as 0. Sunday gives 8 % 7 = 1, Saturday 2, and Monday 7 % 7 = 0, which
 * `|| 7` turns into a full week.
 */
const daysUntilMonday = (from: Date) => (8 - from.getDay()) % 7 || 7;
const nextMonth = (hour: number, from: Date) => new Date(from.getFullYear(), from.getMonth() + 1, 1, hour);

/** The next time of a rule that begins today, at nine. */
export const firstTimeOf = (rule: RepeatRule, now: Date): string =>
  moveByRule(at(0, 9, now).toISOString(), rule);

export interface Preset {
  key: string;
  label: ReturnType<typeof text>;
  /** Null where it makes no sense any more, such as "this evening" at night. */
  timeFrom(now: Date): Date | null;
}

/** When a task should be done. */
export const duePresets: Preset[] = [
  {
    key: 'today',
    label: text('tasks.board.due_today', 'Aujourd’hui'),
    timeFrom: (now) => (now.getHours() < 17 ? at(0, 18, now) : null),
  },
  { key: 'tomorrow', label: text('tasks.board.due_tomorrow', 'Demain'), timeFrom: (now) => at(1, 18, now) },
  {
    key: 'week',
    label: text('tasks.board.due_week', 'Dans une semaine'),
    timeFrom: (now) => at(7, 18, now),
  },
  { key: 'month', label: text('tasks.board.due_month', 'Dans un mois'), timeFrom: (now) => at(30, 18, now) },
];

/** From when a task is shown. */
export const laterPresets: Preset[] = [
  {
    key: 'later',
    label: text('tasks.board.pre_later', 'Dans trois heures'),
    // Adds elapsed time instead of setting an hour; the latest start, 15:59, gives 18:59.
    timeFrom: (now) => (now.getHours() < 16 ? new Date(now.getTime() + 3 * 3_600_000) : null),
  },
  {
    key: 'tomorrow',
    label: text('tasks.board.pre_tomorrow', 'Demain matin'),
    timeFrom: (now) => at(1, 9, now),
  },
  {
    key: 'monday',
    label: text('tasks.board.pre_monday', 'Lundi prochain'),
    timeFrom: (now) => at(daysUntilMonday(now), 9, now),
  },
  {
    key: 'month',
    label: text('tasks.board.pre_month', 'Le 1er du mois prochain'),
    timeFrom: (now) => nextMonth(9, now),
  },
];
