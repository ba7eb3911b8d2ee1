/*
 * Checks which lines keep their id, "7-0" being the first line of group 7. Of two swapped lines,
 * only one stays aligned.
 */
import { expect, test } from 'vitest';
import { assignTextLineIds, rematchTextLines } from './text-lines.ts';

test.each([
  ['abc', 'axc', ['7-0', null, '7-2']],
  ['ab', 'nab', [null, '7-0', '7-1']],
  ['ab', 'ba', ['7-1', null]],
  ['aa', 'a', ['7-0']],
])('the lines %s, retyped as %s, have the ids %j', (before, after, ids) => {
  expect(
    rematchTextLines(assignTextLineIds([...before], 7), [...after]).map(({ line_id }) => line_id),
  ).toEqual(ids);
});
