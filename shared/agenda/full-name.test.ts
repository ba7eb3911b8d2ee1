/*
 * Checks how `splitFullName` finds the surname by capitals, particle or last word.
 */
import { expect, test } from 'vitest';
import { splitFullName } from './full-name.ts';

// In "van anh tran" the particle comes first, so it doesn't start the surname.
test.each([
  ['', '', ''],
  [' weber ', 'weber', ''],
  ['Anne  Marie Weber', 'Weber', 'Anne Marie'],
  ['DA SILVA Maria', 'DA SILVA', 'Maria'],
  ['HEINEN, Georges', 'HEINEN', 'Georges'],
  ['J.-P. MÜLLER-THILL', 'MÜLLER-THILL', 'J.-P.'],
  ['JEAN WEBER', 'WEBER', 'JEAN'],
  ['jan van der berg', 'van der berg', 'jan'],
  ['van anh tran', 'tran', 'van anh'],
  ['minh anh le', 'le', 'minh anh'],
])('"%s" has the surname "%s" and the name "%s"', (text, surname, name) => {
  expect(splitFullName(text)).toEqual({ surname, name });
});
