/*
 * Checks the path of a misspelt word: it is cut out of a text, brought into dictionary form, and
 * its possible corrections are ranked.
 */
import { expect, test } from 'vitest';
import { likeliestFirst, nearWords } from './near-words.ts';
import { normalizeWord, wordsOf } from './words.ts';

// Digits, capitals alone, single letters and more than 60 characters rule a piece out. A soft
// hyphen splits a word, while a combining accent stays part of it.
test.each([
  ['L’hôpital, aujourd’hui.', ['L’hôpital', 'aujourd’hui']],
  ['«Peut-être» - dit-il…', ['Peut-être', 'dit-il']],
  ['HTA, ECG normal, TA 120/80, 500mg 2x/j, C12', ['normal']],
  ['Voir www.exemple.lu/patiant et anna.webr@post.example svp', ['Voir', 'et', 'svp']],
  [`${'x'.repeat(2000)} fin`, ['fin']],
  ['Kopf\u00adschmerz nai\u0308f', ['Kopf', 'schmerz', 'nai\u0308f']],
])('the words of %j', (text, words) => {
  const found = wordsOf(text);
  expect(found.map(({ word }) => word)).toEqual(words);
  for (const { word, start, end } of found) expect(text.slice(start, end)).toBe(word);
});

test('a word is kept without its surroundings, and what is no word isn’t kept', () => {
  expect([' Dafalgan ', 'l’eau', 'deux mots', 'x'.repeat(61), ''].map(normalizeWord)).toEqual([
    'Dafalgan',
    "l'eau",
    '',
    '',
    '',
  ]);
});

test('names near a misspelt word come nearest first', () => {
  const names = ['Dafalgan', 'Daflon', 'Dafilgin', 'Zolpidem'];
  expect(nearWords('dafalgna', names, 5)).toEqual(['Dafalgan']);
  // Both names are one letter away, so they keep the order of the list.
  expect(nearWords('Dafilgan', names, 5)).toEqual(['Dafalgan', 'Dafilgin']);
  expect(nearWords('xyz', names, 5)).toEqual([]);
});

// "patient" and "pariant" are both one mistake away, but "pariant" has other consonants and ranks
// at 1.5 instead of 1. "cœurs" counts no mistake, as "œ" is compared as "oe". A differing capital
// adds 0.25, which decides the last case.
test.each([
  ['patiant', ['pariant', 'patinant', 'patient'], 'patient'],
  ['Schmertzen', ['Schmarotzen', 'Schmerzen'], 'Schmerzen'],
  ['rapellera', ['rappelleras', 'rappellera'], 'rappellera'],
  ['coeurs', ['cours', 'cœurs'], 'cœurs'],
  ['hypertention', ['Hypertension', 'hypertension'], 'hypertension'],
])('the likeliest correction of %s comes first', (word, suggestions, first) => {
  expect(likeliestFirst(word, suggestions)[0]).toBe(first);
});
