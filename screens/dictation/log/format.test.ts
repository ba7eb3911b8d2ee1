/*
 * Pins the edges of the formatters: prices under the smallest one shown, zero, and durations near
 * a full minute, where 119.9 s must round to 2 min 0 s.
 */
import { expect, test } from 'vitest';
import { formatsOf } from './format.ts';

test('writes prices and durations that are easy to compare', () => {
  const { price, duration } = formatsOf('en');
  expect([price(0.00004, true), price(0.00004, false), price(0.5, true), price(0, true)]).toEqual([
    '< $0.0001',
    '≈ < $0.0001',
    '$0.50',
    '$0.00',
  ]);
  expect([duration(59_940), duration(125_000), duration(119_900)]).toEqual([
    '59.9 s',
    '2 min 5 s',
    '2 min 0 s',
  ]);
});
