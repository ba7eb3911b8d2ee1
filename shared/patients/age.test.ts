/*
 * Checks which units an age is told in, from hours to years, and that future or unreadable dates
 * give none.
 */
import { expect, it } from 'vitest';
import { ageOf } from './age.ts';

/**
 * Fixed, so that the expected ages hold; 09:30 gives nine full hours.
 */
const now = new Date('2026-12-27T09:30:00');
const said = (birthDate: string) =>
  ageOf(birthDate, now)
    ?.parts.map(({ unit, count }) => `${count}${unit[0]}`)
    .join(' ');

it.each([
  ['2026-12-27', '9h'],
  ['2026-12-24', '3d'],
  ['2026-12-17', '1w 3d'],
  ['2026-12-13', '2w'],
  ['2026-11-27', '1m'],
  ['2026-09-20', '3m 7d'],
  ['2026-04-20', '8m'],
  ['2024-07-27', '29m'],
  ['2021-12-27', '5y'],
  ['2016-09-30', '10y 2m'],
  ['2006-09-27', '20y'],
  ['2026-12-28', undefined],
  ['', undefined],
  ['0000', undefined],
])('%s is %s', (birthDate, age) => {
  expect(said(birthDate)).toBe(age);
});
