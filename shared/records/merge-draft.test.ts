/*
 * Checks the three-way merge of a draft that two people edit at once, for plain text, measures
 * stored as a JSON object and medicines stored as a JSON list. Each case passes the text both
 * started from, the text stored meanwhile and one's own text, in that order.
 */
import { expect, test } from 'vitest';
import { mergeDraft } from './merge-draft.ts';

/**
 * A name that ends in "_" stands for a line still being typed, marked `tmp`. No names give an
 * empty text, not "[]".
 */
const lines = (...names: string[]) =>
  names.length
    ? JSON.stringify(names.map((name) => (name.endsWith('_') ? { line1: name, tmp: true } : { line1: name })))
    : '';

// Columns: title, start, theirs, mine, merged.
test.each([
  ['texts', 'toux', 'toux\nfièvre', 'toux grasse', 'toux grasse\nfièvre'],
  ['texts typed at once', '', 'toux', 'fièvre', 'toux\nfièvre'],
  ['a text that only has letters of the other', '', 'TA 138/80', '38', 'TA 138/80\n38'],
  ['a text typed on from the other', '', 'toux', 'la toux', 'la toux'],
  ['a text typed on after a blank', '', 'toux ', 'toux grasse', 'toux grasse'],
  ['a text that begins like the other', '', 'tou', 'la toux', 'tou\nla toux'],
  [
    'a text of which the other one changed my neighbouring line',
    'toux\nrepos',
    'eau',
    'fièvre\nrepos',
    'eau\nfièvre',
  ],
  ['measures', '{"tai":"172"}', '{"tai":"172","pou":"60"}', '{"tai":"175"}', '{"pou":"60","tai":"175"}'],
  ['one measure taken twice', '', '{"poi":"70"}', '{"poi":"71"}', '{"poi":"70 / 71"}'],
  ['a measure that ends like the other', '', '{"poi":"170"}', '{"poi":"70"}', '{"poi":"170 / 70"}'],
  ['a measure that is typed on', '{"poi":"7"}', '{"poi":"70 / 7"}', '{"poi":"71"}', '{"poi":"70 / 71"}'],
  ['medicines', lines('A', 'B'), lines('A', 'B', 'C'), lines('B', 'D'), lines('B', 'C', 'D')],
  ['a medicine changed by both', lines('A'), lines('A1'), lines('A2'), lines('A1', 'A2')],
  ['medicines that were printed', lines('A', 'B'), lines(), lines('A', 'B', 'C'), lines('C')],
  [
    'a medicine that was printed while I was typing it',
    lines('A', 'B_'),
    lines('A'),
    lines('A', 'B_'),
    lines('A'),
  ],
  [
    'a medicine that was printed, and the one that I am typing',
    lines('A', 'B_'),
    lines('A'),
    lines('B_'),
    '',
  ],
])('%s', (_, start, theirs, mine, merged) => {
  expect(mergeDraft(start, theirs, mine)).toBe(merged);
});

test('two people type a medicine each, and neither loses the line or the place in it', () => {
  let stored = '';
  // `start` is what this person got back from their last write, while `stored` may have moved on
  // since.
  const write = (start: string, text: string) => {
    stored = mergeDraft(start, stored, text);
    return stored;
  };
  const typing = (name: string) => [{ line1: name, tmp: true }];
  // Replaces the last entry, so it needs the person's own unfinished line to be at the end of the
  // list.
  const on = (list: string, name: string) =>
    JSON.stringify([...JSON.parse(list).slice(0, -1), ...typing(name)]);
  // Both begin from an empty text, so the second write already meets the first one's line. At the
  // end the other's line has lost its `tmp` mark, and one's own still has it.
  let here = write('', JSON.stringify(typing('Da')));
  let there = write('', JSON.stringify(typing('As')));
  here = write(here, on(here, 'Dafalgan'));
  there = write(there, on(there, 'Aspirine'));
  expect(JSON.parse(there)).toEqual([{ line1: 'Dafalgan' }, { line1: 'Aspirine', tmp: true }]);
});
