/*
 * Checks the two columns of a diff, taking each character as a line and writing each row as
 * "left|right", blank where a side is empty.
 */
import { expect, test } from 'vitest';
import { pairDiffRows } from './side-by-side.ts';

test.each([
  ['abc', 'axc', 'a|a b|x c|c'],
  ['abcd', 'xd', 'a|x b| c| d|d'],
  ['ab', 'axyb', 'a|a |x |y b|b'],
  ['ab', 'ba', 'a| b|b |a'],
  ['', 'a', '|a'],
])('%s against %s', (before, after, rows) => {
  const paired = pairDiffRows([...before], [...after]);
  expect(paired.map(([left, right]) => `${left.text}|${right.text}`).join(' ')).toBe(rows);
});
