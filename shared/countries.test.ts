import { expect, test } from 'vitest';
import { findCountry, formatPostalCode } from './countries.ts';

test.each([
  [' lu ', 'LU'],
  ['Lu (LU)', 'LU'],
  ['Foo (ZZ)', undefined],
  ['CL', 'CL'],
  ['XX', undefined],
  ['deutschland', 'DE'],
  ['Luxembourg-Ville', 'LU'],
  ['land', 'DE'],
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
