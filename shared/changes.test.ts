/*
 * Checks how edits made at the same time are merged, first in texts line by line, then in records
 * field by field. The record tests follow the path of a save: `changesOf` or `changesAfter`
 * extracts the edit with its starting values, and `mergeChanges` applies it to what is stored by
 * then.
 */
import { expect, test } from 'vitest';
import { changesAfter, changesOf, mergeChanges, mergeDrafts, mergeTexts } from './changes.ts';

// Each word stands for a line. The fifth column is needed only where the strict merge gives up and
// the draft keeps both versions. "to" is not dropped beside "toux", since it may be the start of
// another word, but "toux-grasse" is a whole part of the longer line and is absorbed.
test.each([
  // start, theirs, mine, merged (null: both changed the same line), as drafts
  ['a b c', 'A b c', 'a b C', 'A b C'],
  ['a b', 'A b', 'a B', 'A B'],
  ['a b c', 'a c', 'a b c d', 'a c d'],
  ['a b c', 'x a b c', 'a b c y', 'x a b c y'],
  ['a b', 'a b', '', ''],
  ['a b', 'X b', 'X b c', 'X b c'],
  ['a b c', 'a x b c', '', 'x'],
  ['a b', 'a B', '', null, 'B'],
  // A save that was stored, sent again after typing on.
  ['', 'a', 'a b', 'a b'],
  ['', 'a', 'b', null, 'a b'],
  ['a b', 'a X', 'a Y', null, 'a X Y'],
  ['a b', 'a', 'a B', null, 'a B'],
  ['a b', 'Z', 'a B', null, 'Z B'],
  // Two people type at once, and one of them has only begun.
  ['a', 'a toux', 'a to', null, 'a toux to'],
  ['a', 'a to', 'a toux', null, 'a to toux'],
  ['toux', 'toux-grasse', 'toux-grasse-et-fièvre', null, 'toux-grasse-et-fièvre'],
])('%j, changed to %j and to %j, becomes %j', (start, theirs, mine, merged, drafts = merged!) => {
  const versions = [start, theirs, mine].map((words) => words.replaceAll(' ', '\n')) as [
    string,
    string,
    string,
  ];
  expect(mergeTexts(...versions)?.replaceAll('\n', ' ') ?? null).toBe(merged);
  expect(mergeDrafts(...versions).replaceAll('\n', ' ')).toBe(drafts);
  if (versions[0] === '' || merged === null) return;
  // Swapping the two people must not change the result.
  expect(mergeTexts(versions[0], versions[2], versions[1])?.replaceAll('\n', ' ')).toBe(merged);
});

test('only changed fields travel, and only fields that two people changed conflict', () => {
  const loaded = { data: { 1: 'Toux', 2: 'Fièvre', 3: '' }, rows: 3, colours: ['red'], at: null };
  // The missing field 3 was empty before, so it doesn't count as changed, while the emptied `rows`
  // travels as null.
  const { changes, base } = changesOf(loaded, {
    ...loaded,
    data: { 1: 'Toux', 2: 'Rhume' },
    rows: undefined,
  });
  expect({ changes, base }).toEqual({
    changes: { data: { 2: 'Rhume' }, rows: null },
    base: { data: { 2: 'Fièvre' }, rows: 3 },
  });
  const elsewhere = { ...loaded, data: { ...loaded.data, 1: 'Toux grasse', 9: 'unknown' } };
  expect(mergeChanges(elsewhere, changes, base)).toEqual({
    merged: { data: { 1: 'Toux grasse', 2: 'Rhume', 3: '', 9: 'unknown' }, rows: null },
    conflicts: [],
  });
  expect(mergeChanges({ data: { 2: 'Grippe' }, rows: 4 }, changes, base).conflicts).toEqual([
    { field: 'data.2', theirs: 'Grippe', mine: 'Rhume' },
    { field: 'rows', theirs: 4, mine: null },
  ]);
  // Without a base there is nothing to compare with, so the inner record is replaced whole and its
  // other fields go.
  expect(mergeChanges(elsewhere, { data: { 1: 'Seul' } }, undefined).merged).toEqual({ data: { 1: 'Seul' } });
});

test('typing on after a pause is no conflict with the own text, stored without its last blank', () => {
  const merge = (stored: string) =>
    mergeChanges({ name: stored }, { name: 'Problèmes connus' }, { name: 'Problèmes ' });
  expect(merge('Problèmes')).toEqual({ merged: { name: 'Problèmes connus' }, conflicts: [] });
  expect(merge('Soucis').conflicts).toHaveLength(1);
});

test.each([true, false])(
  'what was taken back after a lost answer is taken back in the record (stored: %s)',
  (isStored) => {
    const loaded = { data: { 1: 'Toux', 2: '', 3: 'Repos' }, day: 'lundi' };
    const sent = { data: { 1: 'Toux grasse', 2: 'Fièvre', 3: 'Repos' }, day: 'mardi' };
    const current = { data: { 1: 'Toux', 2: 'Fièvre', 3: 'Repos' }, day: 'lundi' };
    const stored = isStored ? sent : loaded;
    // Field 1 and the day are back at their loaded values, so only the comparison with the attempt
    // reveals them. If the attempt was stored, they are reset; if not, the record already holds
    // them and nothing conflicts.
    const { changes, base } = changesAfter([sent], loaded, current);
    const { merged, conflicts } = mergeChanges(stored, changes, base);
    expect([{ ...stored, ...merged }, conflicts]).toEqual([current, []]);
  },
);
