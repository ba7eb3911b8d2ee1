/*
 * Checks how an exception's start and end move together while someone fills in the fields. The
 * helper type replays a short script of entries against a period and returns the resulting range
 * as text, so a case is just a script and its expected outcome. Dates carry no time zone and are
 * read as local time, both going in and coming out.
 */
import { expect, test } from 'vitest';
import { dayOf, type Times, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import { changeTimes, type ExceptionPeriod, newPeriod, storedPeriod, timesOf } from './exception-period.ts';

/** Types into the fields one after the other, as they show the period at that moment: "start 2027-01-05, end 12:00". */
function type(period: ExceptionPeriod, keys: string): string {
  let now = period;
  // Splits the script at its commas. An empty script has no match, so the period comes back as it
  // was proposed.
  for (const [, field, text] of keys.matchAll(/(status|start|end) (\S+?)(?:,|$)/g)) {
    if (field === 'status') {
      now = { ...now, status: text as ExceptionPeriod['status'] };
      continue;
    }
    const name: keyof Times = field === 'start' ? 'startAt' : 'endAt';
    const shown = timesOf(now)[name];
    // A colon marks a time, which keeps the shown day; anything else is a date, which keeps the
    // shown time. After "start 2027-01-05", "end 12:00" becomes 2027-01-05T12:00.
    const [day, time] = text!.includes(':') ? [dayOf(shown), text] : [text, timeOf(shown)];
    now = changeTimes(now, { [name]: new Date(`${day}T${time}`).toISOString() });
  }
  const { startAt, endAt } = timesOf(now);
  return [startAt, endAt].map((instant) => `${dayOf(instant)} ${timeOf(instant)}`).join(' – ');
}

// The order of entries matters. Once the leave runs from 4 to 8 January, a new start on the 11th
// moves the end to the 15th, keeping its length. The last row starts and ends on days when
// European clocks change.
test.each([
  ['', '2026-12-29 14:00 – 2026-12-29 22:00'],
  ['start 2026-12-29', '2026-12-29 14:00 – 2026-12-29 22:00'],
  ['end 2026-12-29', '2026-12-29 14:00 – 2026-12-29 22:00'],
  ['end 2027-01-08, end 2026-12-29', '2026-12-29 14:00 – 2026-12-29 22:00'],
  ['start 2027-01-04, end 2027-01-08', '2027-01-04 00:00 – 2027-01-08 23:59'],
  ['end 2027-01-08, start 2027-01-04', '2027-01-04 00:00 – 2027-01-08 23:59'],
  ['start 2027-01-04, end 2027-01-08, start 2027-01-11', '2027-01-11 00:00 – 2027-01-15 23:59'],
  ['end 2027-01-08', '2026-12-29 14:00 – 2027-01-08 23:59'],
  ['start 2027-01-05', '2027-01-05 00:00 – 2027-01-05 23:59'],
  ['start 2027-01-05, end 12:00', '2027-01-05 00:00 – 2027-01-05 12:00'],
  ['start 2027-01-05, start 13:00, end 18:00', '2027-01-05 13:00 – 2027-01-05 18:00'],
  ['start 10:00, end 11:00, start 2027-01-05', '2027-01-05 10:00 – 2027-01-05 11:00'],
  ['status available, start 2027-01-09', '2027-01-09 14:00 – 2027-01-09 22:00'],
  ['start 2027-01-09, status available', '2027-01-09 14:00 – 2027-01-09 22:00'],
  ['start 2027-03-28, end 2027-10-31', '2027-03-28 00:00 – 2027-10-31 23:59'],
])('a new exception at 14:37, then "%s"', (typed, runs) => {
  expect(type(newPeriod(new Date('2026-12-29T14:37')), typed)).toBe(runs);
});

// Eight hours from 17:00 pass midnight, so the proposed end is already on the 30th. Typing that
// same date must still stretch a leave to 23:59, while an available period keeps 01:00.
test('in the evening, when the proposal ends the next day, a leave ends on the day that is typed', () => {
  const period = newPeriod(new Date('2026-12-29T17:10'));
  expect(type(period, '')).toBe('2026-12-29 17:00 – 2026-12-30 01:00');
  expect(type(period, 'end 2026-12-30')).toBe('2026-12-29 17:00 – 2026-12-30 23:59');
  expect(type(period, 'end 2026-12-30, end 12:00')).toBe('2026-12-29 17:00 – 2026-12-30 12:00');
  expect(type(period, 'status available, end 2026-12-30')).toBe('2026-12-29 17:00 – 2026-12-30 01:00');
  expect(type(period, 'start 2026-12-30')).toBe('2026-12-30 00:00 – 2026-12-30 23:59');
  expect(type(period, 'status available, start 2027-01-09')).toBe('2027-01-09 17:00 – 2027-01-10 01:00');
});

test('a stored exception keeps its hours on another day', () => {
  const [startAt, endAt] = ['2027-01-04T08:00', '2027-01-08T12:00:30'].map((time) =>
    new Date(time).toISOString(),
  );
  // The end has 30 seconds, so the comparison after the change of status fails if stored instants
  // get rounded.
  const period = storedPeriod({ id: 1, status: 'unavailable', startAt: startAt!, endAt: endAt! });
  expect(timesOf({ ...period, status: 'available' })).toEqual({ startAt, endAt });
  // Start and end both move seven days; in the next case only the end's day changes.
  expect(type(period, 'start 2027-01-11')).toBe('2027-01-11 08:00 – 2027-01-15 12:00');
  expect(type(period, 'end 2027-01-07')).toBe('2027-01-04 08:00 – 2027-01-07 12:00');
});
