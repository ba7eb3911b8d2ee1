/*
 * Checks that calendar ids stay exact and keep rising when the clock jumps back.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { allocateCalendarId } from './rows.ts';

test('ids stay exact and go on rising after a clock that was wrong by centuries', () => {
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers();
  // In 2300, the microseconds (about 1.04e16) exceed the largest safe integer (about 9.0e15) and
  // wrap to 1.4e15, still below the 1.8e15 of 2026.
  const ids = ['2300-01-01', '2026-12-27', '2026-12-28'].map((day) => {
    vi.setSystemTime(day);
    return allocateCalendarId();
  });
  expect(ids.every(Number.isSafeInteger)).toBe(true);
  expect(ids).toEqual(ids.toSorted((a, b) => a - b));
});
