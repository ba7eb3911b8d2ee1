/*
 * Checks which entries a search counts as surely meant. The table runs over one list that mixes
 * medicines with names typed earlier, and null stands for a query that nothing surely answers,
 * even if it finds something. The two other tests search short lists of their own, one with a
 * typing error and one of analyses.
 */
import { expect, test } from 'vitest';
import { fuzzySearch } from './fuzzy-search.ts';

/**
 * These rank behind a product that is meant as surely: "dafalgan" takes Dafalgan 500 mg, but
 * "dafalgan 5" takes the entry here, as 500 isn't 5.
 */
const typedNames = [
  'Dafalgan 5',
  '1 comprimé le soir',
  '10 séances de kinésithérapie',
  'Une paire de semelles',
];
const products = [
  'Prednisolone 10 mg, boîte de 20',
  'Prednisolone 20 mg, boîte de 30',
  'Escitalopram 10 mg',
  'Bisoprolol 2,5 mg',
  'Bisoprolol 5 mg, comprimés',
  'Co-amoxicilline 875 mg/125 mg',
  'Héparine 25 000 UI',
  'Dafalgan 500 mg',
  'Rivotril 2,5 mg/ml, gouttes',
  '1-Alpha 0,25 µg',
  'Uni Diamicron 60 mg, comprimés',
  'Lévocétirizine, sirop',
  ...typedNames,
];

test.each([
  ['Prednisolone 20 mg', 'Prednisolone 20 mg, boîte de 30'],
  ['prednisolnoe 20', 'Prednisolone 20 mg, boîte de 30'],
  ['Prednisolone 2 mg', null],
  ['Prednisolone 2', null],
  ['Citalopram 10 mg', null],
  ['Bisoprolol 5 mg', 'Bisoprolol 5 mg, comprimés'],
  ['bisoprolol 2.50', 'Bisoprolol 2,5 mg'],
  ['amoxi', null],
  ['co-amoxi', 'Co-amoxicilline 875 mg/125 mg'],
  ['co-bisoprolol 5', null],
  ['co amoxi 875 125', 'Co-amoxicilline 875 mg/125 mg'],
  ['heparine 25000', 'Héparine 25 000 UI'],
  ['heparine 25.000 ui', 'Héparine 25 000 UI'],
  ['dafalgan', 'Dafalgan 500 mg'],
  ['dafalgan 5', 'Dafalgan 5'],
  ['2,5 ml', null],
  ['½ comprimé', null],
  ['1 comprimé', null],
  ['un comprimé', null],
  ['le soir', null],
  // Four letters are near too many names, unless a strength stands behind them.
  ['dafl', null],
  ['dafla', 'Dafalgan 500 mg'],
  ['dafl 500', 'Dafalgan 500 mg'],
  ['10 séances', '10 séances de kinésithérapie'],
  ['semelles', 'Une paire de semelles'],
  ['uni', 'Uni Diamicron 60 mg, comprimés'],
  ['1-alpha', '1-Alpha 0,25 µg'],
])('for "%s", the product that Enter takes is %s', (typed, product) => {
  const search = fuzzySearch(products, String, {
    kind: 'product',
    isSecondary: (name) => typedNames.includes(name),
  });
  const { items, isSure } = search(typed, 0.5);
  // "Prednisolone 2" finds both boxes with a 20, since the last number may still grow, but isn't
  // sure of either.
  expect(isSure ? items[0] : null).toBe(product);
});

test('a product that is only a typing error away isn’t meant beside one that begins as typed', () => {
  const search = fuzzySearch(['Olmésartan 20 mg', 'Oméprazole 20 mg'], String, { kind: 'product' });
  // "olme" begins Olmésartan and has a letter too many for Oméprazole, so one counts. "omle" is
  // one error from each, so both do.
  expect(['olme 20', 'omle 20'].map((typed) => search(typed, 0).sure)).toEqual([1, 2]);
});

test('an analysis is meant by its code or by any of its words, and no other number is like it', () => {
  const search = fuzzySearch(['120 Anticorps anti-HBs', '1201 Anticorps anti-HBc'], String, {
    kind: 'analysis',
  });
  const taken = (typed: string) => {
    const { items, isSure } = search(typed, 0.5);
    return isSure ? items[0] : null;
  };
  // "12" finds both without being sure, and so does "anticorsp", since a typing error rules out a
  // sure analysis.
  expect(['1201', 'hbs', '12', 'anticorsp'].map(taken)).toEqual([
    '1201 Anticorps anti-HBc',
    '120 Anticorps anti-HBs',
    null,
    null,
  ]);
});
