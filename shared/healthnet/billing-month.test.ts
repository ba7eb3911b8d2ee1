/*
 * Checks that the month before is still billed on the closing day itself, across New Year too.
 */
import { expect, test } from 'vitest';
import { billingPeriod } from './billing-month.ts';

test.each([
  ['2027-01-10', '2026-12'],
  ['2027-01-11', '2027-01'],
  ['2027-03-31', '2027-03'],
])('on %s, the month %s is billed', (today, month) => {
  expect(billingPeriod(today, { facClosingDay: 10 })).toBe(month);
});
