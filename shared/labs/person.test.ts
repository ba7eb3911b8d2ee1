import { expect, test } from 'vitest';
import { isNamedAsNewborn } from './person.ts';

test.each([
  ['Thill', 'Bébé', true],
  ['THILL', 'B.B. ANNE', true],
  ['Bébé Thill', 'Anne', true],
  ['Sohn', 'Anne', false],
  ['Thill', 'Mia', false],
])('%s %s is named as a newborn: %s', (surname, name, isNewborn) => {
  expect(isNamedAsNewborn({ surname, name })).toBe(isNewborn);
});
