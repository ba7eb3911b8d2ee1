import { expect, test } from 'vitest';
import { importDay, namesPerson, numberValue } from './values.ts';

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
  expect(importDay(written, '2026-12-27')).toBe(day);
});

test('a name is found whatever its accents', () => {
  expect(namesPerson('Dr Jean-Pierre Müller', 'Jean-Pierre', 'Muller')).toBe(true);
  expect(namesPerson('Dr Jean-Pierre Müller', 'Jean-Pierre', '')).toBe(false);
  expect(numberValue('1 234,5')).toBe(1234.5);
});
