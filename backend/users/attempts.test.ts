/*
 * Pins down when wrong passwords pause an address and what makes them forgotten. Fake timers let
 * minutes pass at once. Two tests use a limiter of their own, the last goes through the shared
 * one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { limitAttempts, PasswordAttemptLimiter } from './attempts.ts';

const minutes = (count: number) => vi.advanceTimersByTime(count * 60_000);
const guess = (limiter: PasswordAttemptLimiter, from: number, to: number) => {
  for (let n = from; n <= to; n++) limiter.recordFailedAttempt('pc', `guess ${n}`);
};
beforeEach(() => void vi.useFakeTimers());

test('ten different wrong passwords pause a workstation, longer each time; the same one counts once', () => {
  const limiter = new PasswordAttemptLimiter();
  // A hundred times the same password counts once, so eight guesses more make nine.
  for (let n = 0; n < 100; n++) limiter.recordFailedAttempt('pc', 'remembered, since changed');
  guess(limiter, 1, 8);
  expect(limiter.allowsAttempt('pc')).toBe(true);
  guess(limiter, 9, 9);
  // Setting the clock back a day must not lengthen the pause.
  vi.setSystemTime(Date.now() - 24 * 3_600_000);
  expect([limiter.pauseLeftMs('pc'), limiter.pauseLeftMs('other pc')]).toEqual([30_000, 0]);
  minutes(1);
  expect(limiter.allowsAttempt('pc')).toBe(true);
  // The eleventh wrong one doubles the 30 seconds.
  guess(limiter, 10, 10);
  expect(limiter.pauseLeftMs('pc')).toBe(60_000);
  minutes(16);
  guess(limiter, 11, 19);
  expect(limiter.allowsAttempt('pc')).toBe(true);
});

test('the right password makes slips forgotten, yet a colleague at work doesn’t cover guesses', () => {
  const limiter = new PasswordAttemptLimiter();
  guess(limiter, 1, 9);
  limiter.recordGoodAttempt('pc', 'right');
  guess(limiter, 10, 18);
  expect(limiter.allowsAttempt('pc')).toBe(true);
  // Within 15 minutes of the first success this clears nothing: nine stay counted, and guess 19 is
  // the tenth.
  limiter.recordGoodAttempt('pc', 'right');
  limiter.recordFailedAttempt('pc', 'right');
  expect(limiter.allowsAttempt('pc')).toBe(true);
  guess(limiter, 19, 19);
  expect(limiter.allowsAttempt('pc')).toBe(false);
});

test('guesses sent all at once are stopped as well', async () => {
  let tried = 0;
  const wrong = async () => {
    tried++;
    return null;
  };
  const all = Array.from({ length: 50 }, (_, n) => limitAttempts('burst', `guess ${n}`, wrong));
  const codes = (await Promise.allSettled(all)).map((one) => one.status === 'rejected' && one.reason.code);
  // Checks queue per address, so ten run and forty are refused untried.
  expect([tried, codes.filter((code) => code === 'too_many_attempts').length]).toEqual([10, 40]);
});
