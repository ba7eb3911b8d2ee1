/*
 * Pins down how typed days and times are parsed, how stored moments are printed, and which days
 * count as public holidays. The printed moments are fixed texts, so the run needs a local time
 * zone that is two hours ahead of UTC in July.
 */
import { expect, test } from 'vitest';
import { parseDateInput, printedLocalMoment, printedMoment, typedTime } from './dates.ts';
import { isPublicHoliday } from './public-holidays.ts';

// Both separators must match when they are dashes or dots, so "05-03.2025" fails. "31/02/2025" has
// a valid shape, but the calendar check refuses it, since that date rolls over into March.
test.each([
  ['5/3/2025', '2025-03-05'],
  ['05/03/2025', '2025-03-05'],
  ['05-03-2025', '2025-03-05'],
  ['05.03.2025', '2025-03-05'],
  ['2025-03-05', '2025-03-05'],
  ['2025/03/05', null],
  ['05-03.2025', null],
  ['31/02/2025', null],
  ['', null],
])('the typed day %j is %j', (typed, day) => {
  expect(parseDateInput(typed)).toBe(day);
});

test('a stored moment is printed in local time, and a local one as it stands', () => {
  expect(printedMoment('2026-07-01 22:30:00')).toBe('02/07/2026 00:30');
  expect(printedLocalMoment('2026-07-01 23:30:00')).toBe('01/07/2026 23:30');
});

test('holidays move with Easter', () => {
  const holidays = [
    '2026-01-01',
    '2026-04-06',
    '2026-05-14',
    '2026-05-25',
    '2026-06-23',
    '2027-03-29',
    '2024-05-09',
  ];
  expect(holidays.filter(isPublicHoliday)).toEqual(holidays);
  // 5 April 2026 is Easter Sunday itself, which doesn't count; only the Monday after it does.
  expect(['2026-04-05', '2026-04-07', '2026-05-15', '2027-04-06'].some(isPublicHoliday)).toBe(false);
});

// "930" is tried with one digit for the hour first, giving 9 and 30. "975" fails both ways, as 75
// is no minute and 5 is a single digit. "25" becomes "25:00", which sorts after "24:00".
test.each([
  ['9', '09:00'],
  ['14', '14:00'],
  ['930', '09:30'],
  ['1405', '14:05'],
  ['9h30', '09:30'],
  [' 14 H ', '14:00'],
  ['09:05:00', '09:05'],
  ['24', '24:00'],
  ['9:5', null],
  ['975', null],
  ['25', null],
  ['midi', null],
])('the time "%s" is %s', (typed, time) => {
  expect(typedTime(typed)).toBe(time);
});
