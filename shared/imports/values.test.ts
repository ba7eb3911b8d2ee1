/*
 * Pins how cells of foreign exports are read as days, cents, numbers and names, including what has
 * to be refused.
 */
import { expect, test } from 'vitest';
import { importCents, importDay, namesPerson, numberValue } from './values.ts';

test.each([
  ['4/3/19', '2019-03-04'],
  ['4.3.45', '1945-03-04'],
  ['4.3.50', '1950-03-04'],
  ['01-02-2019', '2019-02-01'],
  ['2019-03-04T10:00', '2019-03-04'],
  ['2019-3-4', null],
  ['43528', '2019-03-04'],
  ['31/02/2019', null],
  ['29/2/24', '2024-02-29'],
  ['', null],
])('the day in "%s" is %s', (written, day) => {
  // The fixed today decides the century of a two-digit year: 45 would be 2045, which lies ahead,
  // so 1945 is taken.
  expect(importDay(written, '2026-12-27')).toBe(day);
});

test.each([
  ['49.299999999999997', 4930],
  ['1.234,50 €', 123_450],
  ['-1 234.5', -123_450],
  ['2.6749999999999998', 268],
  [0.1 + 0.2, 30],
  ['4.93E1', 4930],
  ['néant', 0],
  [null, 0],
])('the amount in "%s" is %s cents', (written, amount) => {
  expect(importCents(written)).toBe(amount);
});

test('a name is found whatever its accents', () => {
  expect(namesPerson('Dr Jean-Pierre Müller', 'Jean-Pierre', 'Muller')).toBe(true);
  // An empty last name has no tokens that could be missing, so it needs its own refusal.
  expect(namesPerson('Dr Jean-Pierre Müller', 'Jean-Pierre', '')).toBe(false);
  expect(numberValue('1 234,5')).toBe(1234.5);
});
