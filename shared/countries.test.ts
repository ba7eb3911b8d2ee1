/*
 * Pins down how free text is matched to a country, how postal codes get their prefix, and that the
 * choices offered in a country field can be read back.
 */
import { expect, test } from 'vitest';
import { countryOptions, findCountry, formatPostalCode } from './countries.ts';

// Parts of names must not match, so "land" and "Nord" find nothing. A code in brackets decides
// alone, so "Foo (ZZ)" isn't looked up by name.
test.each([
  [' lu ', 'LU'],
  ['Lu (LU)', 'LU'],
  ['Foo (ZZ)', undefined],
  ['CL', 'CL'],
  ['XX', undefined],
  ['deutschland', 'DE'],
  ['Luxembourg-Ville', 'LU'],
  ['land', undefined],
  ['Oman', undefined],
  ['Niger', undefined],
  ['Irlande du Nord', undefined],
  ['Nord', undefined],
  ['Province de Luxembourg, Belgique', undefined],
  ['ETATS UNIS', 'US'],
  ['Grand-Duché de Luxembourg', 'LU'],
  ['Bosnie', 'BA'],
  ['république', undefined],
  ['  ', undefined],
  ['Congo', 'CD'],
  ['Atlantis', undefined],
  [null, undefined],
])('the country text %j is %s', (text, code) => {
  expect(findCountry(text)?.code).toBe(code);
});

test('a postal code carries the prefix of its country', () => {
  expect(formatPostalCode('Irlande', 'D02')).toBe('IRL-D02');
  expect(formatPostalCode('Atlantis', '1000')).toBe('1000');
  expect(formatPostalCode('Luxembourg', 'L-1234')).toBe('L-1234');
});

test('every choice of a country is read back as itself, the neighbours first', () => {
  // The Netherlands come fifth by their place in the table, not as a neighbour.
  expect(countryOptions().slice(0, 5)).toEqual([
    'Luxembourg (LU)',
    'France (FR)',
    'Belgique (BE)',
    'Allemagne (DE)',
    'Pays-Bas (NL)',
  ]);
  expect(countryOptions().map((option) => findCountry(option)?.code)).not.toContain(undefined);
});
