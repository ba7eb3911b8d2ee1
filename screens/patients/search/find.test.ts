/*
 * Pins down how typed text ranks patients. `nearestFirst` sorts by three times the rank for whole
 * words plus the rank for mere beginnings, lowest first, while `isWhomTyped` accepts a rank below
 * 2 from one of the two. Equal ranks keep the given order, so the order of the sample lists
 * matters.
 */
import { expect, test } from 'vitest';
import { isWhomTyped, nearestFirst } from './find.ts';

test('whose surname and first name begin with what was typed comes first, and the others keep their order', () => {
  const found = ['Rolland Marie', 'Roland Zoé', 'Weber Roland', 'Thill Jean-Roland', 'Röland Éva'].map(
    (text) => {
      const [surname = null, name = null] = text.split(' ');
      return { text, names: { surname, name } };
    },
  );
  const order = (typed: string) => nearestFirst(found, typed, ({ names }) => names).map(({ text }) => text);
  // A single word leaves the whole-word rank at 3 for everybody: the first two get 9, Weber Roland
  // 10 by his first name, and the rest 11.
  expect(order('roland')).toEqual([
    'Roland Zoé',
    'Röland Éva',
    'Weber Roland',
    'Rolland Marie',
    'Thill Jean-Roland',
  ]);
  expect(order('eva rol')[0]).toBe('Röland Éva');
  expect(order('ROLAND, Éva')[0]).toBe('Röland Éva');
});

test('a few letters of surname and first name are enough, also of one of several first names', () => {
  const names = [
    { surname: 'Heinen', name: 'Ben' },
    { surname: 'Heinen', name: 'Jean-Marc' },
    { surname: 'Heinen', name: 'Max' },
  ];
  const order = (typed: string) => nearestFirst(names, typed, (one) => one).map(({ name }) => name);
  // "m" begins "marc", so Jean-Marc and Max tie at 9 and keep their order; Ben gets 11.
  expect(order('hein m')).toEqual(['Jean-Marc', 'Max', 'Ben']);
  expect(order('hein j m')[0]).toBe('Jean-Marc');
  expect(order('max hei')[0]).toBe('Max');
});

test('a surname and first name typed in full come before names that only begin so or have more', () => {
  // In the order of the alphabet, where a maiden name stands before the first name.
  const names = [
    ['Da Silva', 'Ana'],
    ['Renard', 'Michelle'],
    ['Renard', 'Michel-Ange'],
    ['Renard', 'Michel'],
    ['Silva', 'Anabela'],
    ['Silva', 'David'],
  ].map(([surname, name]) => ({ surname, name }));
  const order = (typed: string) =>
    nearestFirst(names, typed, (one) => one)
      .slice(0, 3)
      .map(({ name }) => name);
  for (const typed of ['renard michel', 'Michel Renard', 'RENARD, Michel']) {
    // "renard michel" gives Michel 0, Michel-Ange 3 and Michelle 9, which reverses the list.
    expect(order(typed), typed).toEqual(['Michel', 'Michel-Ange', 'Michelle']);
  }
  for (const typed of ['renard mich', 'renard']) {
    // Nothing here counts as a full name, so all three tie at 9 and stay as listed.
    expect(order(typed), typed).toEqual(['Michelle', 'Michel-Ange', 'Michel']);
  }
  // Ana gets 5, as both words are in her name in full, and Anabela 9.
  expect(order('silva ana')[0]).toBe('Ana');
  // "da" is too short to count as a whole word, so Ana falls to 11, behind David with 9.
  expect(order('silva da')[0]).toBe('David');
});

test('a maiden name and first name typed in full come before a first name that only begins so', () => {
  const names = [
    { surname: 'Thomas', name: 'Sophie', maiden_name: 'Martin' },
    { surname: 'Maidthal', name: 'Annabelle', maiden_name: null },
    { surname: 'Thomas', name: 'Martine', maiden_name: null },
    { surname: 'Kremthal', name: 'Anna', maiden_name: 'Maidthal' },
    { surname: 'Maidthal', name: 'Anna Maria', maiden_name: '' },
  ];
  const order = (typed: string) => nearestFirst(names, typed, (one) => one).map(({ name }) => name);
  // Anna Maria gets 3. Anna gets 8 by her maiden name, just ahead of Annabelle with 9.
  expect(order('maidthal anna').slice(0, 3)).toEqual(['Anna Maria', 'Anna', 'Annabelle']);
  expect(order('maidthal an')[0]).toBe('Annabelle');
  // Both are her family names.
  expect(order('thomas martin')[0]).toBe('Martine');
});

test.each([
  ['renard michel', 'Michelle', false],
  ['renard michel', 'Michel', true],
  ['renard michel', 'Michel-Ange', true],
  ['renard m', 'Michelle', true],
  ['renard', 'Michelle', true],
  ['michel', 'Michelle', true],
])('a colleague needn’t be asked who “%s” is beside Renard %s: %s', (typed, name, isMeant) => {
  // "renard michel" needs whole words, so Michelle fails with 3; "renard m" needs only beginnings
  // and gives 0.
  expect(isWhomTyped({ surname: 'Renard', name }, typed)).toBe(isMeant);
});
