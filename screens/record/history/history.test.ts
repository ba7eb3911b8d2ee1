/*
 * Pins down three pure parts of the history: which stretches of a text a search highlights, how a
 * match in hidden text is found and explained, and which menu actions a row allows.
 */
import { expect, test } from 'vitest';
import { searchWords } from '#shared/text.ts';
import type { HistoryItem } from './history-kind.ts';
import { menuOf } from './row-menu.tsx';
import { hiddenMatchSnippet, matchesWords, matchRanges } from './search.ts';

test.each([
  ['Céphalée, céphalées', 'CEPHALEE', ['Céphalée', 'céphalée']],
  ['toux sèche', 'seche ux', ['ux', 'sèche']],
  ['aaaa', 'aa', ['aaaa']],
  ['e\u0301te\u0301 😀 fièvre', 'fievre', ['fièvre']],
  ['de la co\u00addéine, un ﬁbrate', 'codeine fib', ['co\u00addéine', 'ﬁb']],
  ['avant l’examen', "l'exa", ['l’exa']],
  ["avant l'examen", 'l’exa', ["l'exa"]],
])('in %j the search %j highlights %j', (text, query, expected) => {
  // The ranges count positions in the original text, so the slices keep their accents, soft
  // hyphens and ligatures although the search ran on folded text.
  expect(matchRanges(text, searchWords(query)).map((range) => text.slice(...range))).toEqual(expected);
});

test('a match in hidden text finds the row, and is shown as a snippet', () => {
  const hidden = `${'a'.repeat(40)} scanner\n${'b'.repeat(80)}`;
  const lines = [{ text: 'Cher confrère' }, { text: hidden, isHidden: true }];
  const item = { origin: null, lines: () => lines } as unknown as HistoryItem;
  expect([matchesWords(item, ['confrere', 'scanner']), matchesWords(item, ['confrere', 'irm'])]).toEqual([
    true,
    false,
  ]);
  expect(hiddenMatchSnippet(item, ['confrere'])).toBeNull();
  // After whitespace is collapsed, "scanner" spans 41 to 48 of 129 characters. The snippet runs
  // from 11 to 108, which leaves 29 letters before and 59 after.
  expect(hiddenMatchSnippet(item, ['scanner'])?.text).toBe(`…${'a'.repeat(29)} scanner ${'b'.repeat(59)}…`);
});

const colleague = { doctorCode: '2', doctorName: 'Dr B' };
test.each([
  [null, undefined, false, 'copy edit print revoke delete'],
  [null, undefined, true, 'copy print revoke'],
  [null, colleague, false, 'copy print delete'],
  [colleague, undefined, false, 'copy print'],
])('the menu of a row from %j, written by %j, locked: %s', (origin, author, isLocked, expected) => {
  // The actions are listed out of order on purpose: the expected order must come from the rules.
  const run = () => {};
  const actions = { delete: run, print: run, edit: run, copy: run, revoke: run };
  expect(menuOf({ origin, author, isLocked }, actions).join(' ')).toBe(expected);
});
