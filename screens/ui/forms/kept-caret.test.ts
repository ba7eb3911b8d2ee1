/*
 * Checks where a caret belongs after the text around it has changed.
 */
import { expect, test } from 'vitest';
import { movedPlace } from './kept-caret.ts';

/** The caret stands at the bar. */
test.each([
  ['Toux\nFi|', 'Toux\nFièvre\nFi', 'Toux\nFièvre\nFi|'],
  ['Toux\nRe|pos', 'Toux grasse\nRepos\nRepos', 'Toux grasse\nRepos\nRe|pos'],
  ['Re|pos\nToux', 'Repos\nToux\nRepos', 'Re|pos\nToux\nRepos'],
  ['Toux|', 'Toux grasse', 'Toux| grasse'],
  ['|', 'Toux', '|Toux'],
])('%j becomes %j', (before, after, expected) => {
  // The bar is no part of the text: its index is the old place, and it is removed beforehand.
  const place = movedPlace(before.replace('|', ''), after, before.indexOf('|'));
  expect(`${after.slice(0, place)}|${after.slice(place)}`).toBe(expected);
});
