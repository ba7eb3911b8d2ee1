/*
 * Checks that `customPaidWithin` picks invoices by the day of payment and sums them in cents.
 */
import { expect, test } from 'vitest';
import { addDays, localDay } from '../../dates.ts';
import { customPaidWithin } from './custom-invoices.ts';

test('only what was paid within the period counts, and what is unpaid never does', () => {
  const invoices = [null, '2025-12-31', '2026-01-01 09:30:00', '2026-12-31', '2027-01-02 10:00:00'].map(
    (paid_at) => ({ paid_at, total_amount: 1032.1 }),
  );
  // Both end days count: two invoices of 1032.1 euros make 2 × 103210 cents.
  expect(customPaidWithin(invoices, '2026-01-01', '2026-12-31')).toEqual({ count: 2, sum: 206420 });
  const today = localDay();
  expect(customPaidWithin(invoices.slice(0, 1), addDays(today, -1), today).count).toBe(0);
});
