/*
 * Checks which keys keyed hands on when lines are retyped, moved or removed.
 */
import { expect, test } from 'vitest';
import { keyed } from './line-keys.ts';

const lines = (names: string) => [...names].map((line1) => ({ line1 }));

test.each([
  ['a name that is typed over', 'ABC', 'AXC', [0, 1, 2]],
  ['one of two that are the same', 'AAA', 'XAA', [0, 1, 2]],
  ['a line that another person’s change has moved', 'AB', 'BCA', [1, 2, 0]],
  ['a line that was removed', 'ABC', 'AC', [0, 2]],
])('the keys after %s', (_, before, after, keys) => {
  // Nothing came before, so the keys count up from 0: 'ABC' gets 0, 1, 2.
  const drawn = keyed(lines(before), { lines: [], keys: [] });
  expect(keyed(lines(after), drawn).keys).toEqual(keys);
});
