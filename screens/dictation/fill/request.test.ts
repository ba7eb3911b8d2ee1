/*
 * Checks the limits between years, months and days against a fixed day, so the clock doesn't
 * matter.
 */
import { expect, test } from 'vitest';
import { ageOn } from './request.ts';

test.each([
  ['2024-12-27', '2 years'],
  ['2024-12-28', '23 months'],
  ['2026-11-28', '29 days'],
  ['2026-12-27', '0 days'],
  ['2027-01-01', null],
  ['?', null],
])('somebody born on %s is %s old', (birthDate, age) => {
  expect(ageOn(birthDate, '2026-12-27')).toBe(age);
});
