/*
 * Checks prices against the real table: single requests through priceOfUsage, including which
 * model's price was used, and sums over a run through costOf. Dates are passed in wherever the
 * expected price depends on the day.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { costOf, priceOfUsage } from './cost.ts';

const used = (input: number, output: number, cacheRead = 0, cacheWrite = 0) => ({
  input,
  output,
  cacheRead,
  cacheWrite,
});
/**
 * Noon in UTC, because the prices are looked up by the UTC day.
 */
const on = (day: string) => new Date(`${day}T12:00:00Z`);

test('prices a request by its model, its cached part and its length', async () => {
  await testPractice();
  // The first case in full: 10,000 input less 6,000 read and 2,000 written leaves 2,000 at 3, then
  // 6,000 at 0.3, 2,000 at 3.75 and 1,000 output at 15, together 30,300 millionths or 0.0303.
  const cases = [
    ['anthropic', 'claude-sonnet-4-5', used(10_000, 1000, 6000, 2000), 0.0303, 'claude-sonnet-4-5', true],
    ['openai', 'Models/GPT-4o', used(1234, 567, 1000), 0.008755, 'gpt-4o', true],
    ['anthropic', 'claude-haiku-5-5', used(150_000, 1000), 0.0775, 'claude-haiku-5-5', true],
    ['anthropic', 'claude-haiku-5-5', used(100_000, 1000), 0.0105, 'claude-haiku-5-5', true],
    ['mistral', 'ministral-3b', used(7, 3), 0, 'ministral-3b', true],
    ['anthropic', 'claude-sonnet-4-5-20250929', used(1_000_000, 0), 3, 'claude-sonnet-4-5', false],
    ['google', 'gemini-flash-latest', used(0, 0), 0, 'gemini-3-flash-preview', false],
    ['google', 'gemini-9-flash', used(0, 0), 0, 'gemini-3.8-flash', false],
    ['openai', 'gpt-7-mini', used(0, 0), 0, 'gpt-4o-mini', false],
    ['openai', 'gpt-4o-2024-08-06', used(0, 0), 0, 'gpt-4o', false],
    // What "latest" stands for may be newer than the table.
    ['openai', 'gpt-6.2', used(1_000_000, 0), 4, 'gpt-6.2-sol', false],
    ['anthropic', 'claude-fable-6', used(0, 0), 0, 'claude-fable-5-1', false],
    ['mistral', 'unheard-of', used(0, 0), 0, 'mistral-large-4-0', false],
  ] as const;
  for (const [provider, model, usage, usd, as, exact] of cases)
    expect(priceOfUsage(provider, model, usage, on('2026-12-01')), model).toEqual({
      usd,
      estimate: { as, exact },
    });
});

test('prices a whole run only if its model is known', async () => {
  await testPractice();
  // The same tokens cost 0.0775 as one request above. As a sum the long-input price isn't applied.
  expect(costOf('anthropic', 'claude-haiku-5-5', 150_000, 1000)).toBe(0.0155);
  expect(costOf('openai', 'gpt-5-mini-2025-08-07', 1_000_000, 0)).toBe(0.25);
  expect(costOf('openai', 'unheard-of', 1, 1)).toBeNull();
  const flash = (day: string) => costOf('google', 'gemini-3.8-flash', 1_000_000, 0, { at: on(day) });
  expect([flash('2026-12-31'), flash('2027-01-01')]).toEqual([0.75, 1.5]);
});
