/*
 * Searches a small table by code and by label. Its order is deliberate: C14 stands before C1, so
 * the exact match must be moved to the front.
 */
import { expect, test } from 'vitest';
import { searchCodes } from './code-search.ts';

const codes = Object.fromEntries(
  [
    ['CA1', 'Électrocardiogramme'],
    ['C14', 'Consultation du soir'],
    ['C1', 'Consultation'],
    ['V2', 'Visite à domicile, la nuit'],
  ].map(([code = '', desc = '']) => [code, { code, desc, coefficient: '1', nomenclatureNo: '90' }]),
);

// "c1 x" is no code's prefix, and no label holds an "x", so nothing is found.
test.each([
  ['c1', ['C1', 'C14']],
  ['ca', ['CA1']],
  ['nuit domi', ['V2']],
  ['electro', ['CA1']],
  ['c1 x', []],
  [' ', []],
])('%j finds %j', (typed, found) => {
  expect(searchCodes(codes, typed).map(({ code }) => code)).toEqual(found);
});

test('a dentist’s own acts come first where words are typed, and a typed code finds the same for everybody', () => {
  const dental = { code: 'DC1', desc: 'Consultation', coefficient: '1', nomenclatureNo: '92' };
  const found = (typed: string) =>
    searchCodes({ ...codes, DC1: dental }, typed, '92').map(({ code }) => code);
  expect(found('consultation')).toEqual(['DC1', 'C14', 'C1']);
  // DC1 contains "c1" but doesn't begin with it, and the nomenclature counts in label searches
  // only.
  expect(found('c1')).toEqual(['C1', 'C14']);
});
