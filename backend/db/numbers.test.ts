/*
 * Checks how numbers go on within a series, after the migrations of a database that already has
 * rows, and through repeated moves to a new range. The last numbers are stored in the database
 * itself, so every test starts from one of its own. Asking for a number also uses it up, which is
 * why the expected values depend on the order of the calls.
 */
import { expect, test } from 'vitest';
import { insert } from '../core/database.ts';
import { runMigrations } from './migrations.ts';
import { lastNumber, nextNumber, startOwnRanges } from './numbers.ts';
import { databaseAt, testDatabase, testMigrationContext } from './testing.ts';

test('a series goes on above what it has given and what is in use', () => {
  const db = testDatabase();
  const next = (highest?: number) => nextNumber(db, 'custom invoices', highest);
  // The number in use counts only if it is above the last given one: max(2, 7) + 1 is 8, then
  // max(8, 2) + 1 is 9.
  expect([next(), next(), next(7), next(2)]).toEqual([1, 2, 8, 9]);
  expect(nextNumber(db, 'invoices of 2026')).toBe(1);
});

test('the series of a database from before go on where they were', () => {
  const db = databaseAt(207);
  insert(db, 'cns_memos', { number: 4, patient_id: 1, mode: 'TP', memo_date: '2026-01-01' });
  insert(db, 'cns_file_memos', { file_id: 1, number: 6 });
  insert(db, 'invoice_sources', { invoice_id: 1, kind: 'preview', source_id: 9 });
  for (const number of ['202500012', '202600003', '202600001', 'A-17', '2026'])
    insert(db, 'invoices', {
      ...{ doctor_id: 1, patient_id: 1, created_at: '2026-01-01', data: '[]' },
      ...{ patient_amount: 0, cns_amount: 0, total_amount: 0, custom_invoice_number: number },
    });
  runMigrations(db, testMigrationContext);
  const series = [
    'cns memos',
    'invoice previews',
    'invoices of 2025',
    'invoices of 2026',
    'cns statements',
  ] as const;
  // Memos go on above 6, the higher of the two tables. 202500012 and 202600003 count as 12 and 3
  // in their years, while A-17 and 2026 change nothing.
  expect(series.map((each) => nextNumber(db, each))).toEqual([7, 10, 13, 4, 1]);
});

test('a database that is restored again and again never leaves the numbers that a search can keep', () => {
  const db = testDatabase();
  let last = 0;
  for (let restore = 0; restore < 1000; restore++) {
    startOwnRanges(db);
    const next = lastNumber(db, 'patients');
    // The first hundred are far more than a practice needs.
    if (restore < 100) expect(next - last).toBeGreaterThanOrEqual(100_000);
    last = next;
  }
  // A jump takes at most a twentieth of what is left below 2 ** 31, and none happens with under
  // 2,000,000 left, so at least 1,900,000 remain.
  expect(last).toBeLessThan(2 ** 31 - 100_000);
});
