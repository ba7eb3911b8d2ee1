/*
 * Turns timestamps, due dates and repeat rules into the short French wording that a task shows.
 * Ages are measured in elapsed time, whereas today, tomorrow and a due day go by calendar days in
 * the local time zone, both ends being cut to midnight first. Callers pass the current time in, so
 * that nothing here reads the clock. A date more than 183 days from it also gets its year.
 */
import type { TFunction } from 'i18next';
import type { RepeatRule } from '#shared/tasks/task.ts';
import { dateInWords } from '../../data/date-words.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How old something is, as short as a card has room for: "3 h". */
export function ageOf(at: string, now: number, t: TFunction): string {
  // A time in the future gives a negative age and so also counts as just now.
  const age = now - Date.parse(at);
  if (age < MINUTE) return t('tasks.board.justNow', 'à l’instant');
  if (age < HOUR) return `${Math.floor(age / MINUTE)} min`;
  if (age < DAY) return `${Math.floor(age / HOUR)} h`;
  // Rounded down like the steps above: 47 hours are still 1 day. From 30 days on, the date
  // replaces the age.
  if (age < 30 * DAY) return t('tasks.board.daysShort', '{{count}} j', { count: Math.floor(age / DAY) });
  return dayAndMonth(at, now);
}

/** "4 janv." */
export const dayAndMonth = (at: string, now: number): string =>
  dateInWords(new Date(at), { ...yearOfFar(new Date(at), now), day: 'numeric', month: 'short' });

/** On 4 January 2027, "8 janv." alone would mean this week, not a year ago. */
const yearOfFar = (date: Date, now: number) =>
  Math.abs(date.getTime() - now) > 183 * DAY ? ({ year: 'numeric' } as const) : {};

/** "aujourd’hui, 09:00", "demain", or the day. */
export function relativeTime(at: string, now: number, t: TFunction, options = { withTime: true }): string {
  const date = new Date(at);
  const time = dateInWords(date, { hour: '2-digit', minute: '2-digit' });
  const day = relativeDay(date, now, t);
  return options.withTime ? `${day}, ${time}` : day;
}

export function relativeDay(date: Date, now: number, t: TFunction): string {
  // Midnights are 23 or 25 hours apart when the clocks change. Rounding makes 23 / 24 = 0.96 a
  // whole day again.
  const days = Math.round((startOf(date) - startOf(new Date(now))) / DAY);
  if (days === 0) return t('tasks.board.today', 'aujourd’hui');
  if (days === 1) return t('tasks.board.tomorrow', 'demain');
  if (days === -1) return t('tasks.board.yesterday', 'hier');
  // Stops at 6 days ahead, because the 7th has the same weekday name as today. Past days get their
  // date.
  const isNear = days > 0 && days < 7;
  return dateInWords(
    date,
    isNear
      ? { weekday: 'long' }
      : { ...yearOfFar(date, now), weekday: 'short', day: 'numeric', month: 'short' },
  );
}

const startOf = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();

export type DueState = 'over' | 'today' | 'later';

export function dueState(dueAt: string, now: number): DueState {
  const due = new Date(dueAt);
  // Comes first, so that a task due at 09:00 today is over at 10:00, not merely due today.
  if (due.getTime() < now) return 'over';
  return startOf(due) === startOf(new Date(now)) ? 'today' : 'later';
}

export function repetitionInWords({ n, unit }: Pick<RepeatRule, 'n' | 'unit'>, t: TFunction): string {
  // The count picks the plural form: 1 week gives "chaque semaine", 2 give "toutes les 2
  // semaines".
  switch (unit) {
    case 'day':
      return t('tasks.board.everyDay', {
        count: n,
        defaultValue_one: 'chaque jour',
        defaultValue_other: 'tous les {{count}} jours',
      });
    case 'week':
      return t('tasks.board.everyWeek', {
        count: n,
        defaultValue_one: 'chaque semaine',
        defaultValue_other: 'toutes les {{count}} semaines',
      });
    case 'month':
      return t('tasks.board.everyMonth', {
        count: n,
        defaultValue_one: 'chaque mois',
        defaultValue_other: 'tous les {{count}} mois',
      });
    case 'year':
      return t('tasks.board.everyYear', {
        count: n,
        defaultValue_one: 'chaque année',
        defaultValue_other: 'tous les {{count}} ans',
      });
  }
}
