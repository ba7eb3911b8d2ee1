import { expect, test } from 'vitest';
import { assignTextLineIds, pruneTextLineSelection, rematchTextLines } from './text-lines.ts';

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

test('a tick lasts as long as the composer holds its text', () => {
  const groups = { 7: { list: ['Paracétamol 1 g', ''] } };
  const ticked = new Set(['7-0', '7-1']);
  const prune = (line_text: string) => pruneTextLineSelection(ticked, groups, [{ line_id: null, line_text }]);
  expect(prune('Paracétamol 1 g')).toBe(ticked);
  expect(prune('Paracétamol 500 mg')).toEqual(new Set());
});
