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
