/*
 * Checks which names count as a newborn's placeholder, and which typed number a new card may begin
 * with. The second depends on the first: under a placeholder name, a number is kept only if its
 * birth date is recent.
 */
import { expect, test } from 'vitest';
import { addDays, addMonths, localDay } from '../dates.ts';
import { withCheckDigits } from '../patients/matricule.ts';
import { isNamedAsNewborn, numberForCard } from './person.ts';

// The placeholder counts in the surname or the given name, in capitals too. Names that merely
// resemble one must stay false, such as two words beginning with N.
test.each([
  ['Thill', 'Bébé', true],
  ['THILL', 'B.B. ANNE', true],
  ['Bébé Thill', 'Anne', true],
  ['Sohn', 'Anne', false],
  ['Thill', 'Mia', false],
  ['N’Diaye', 'N’Deye', false],
  ['Sharma', 'Prem', false],
])('%s %s is named as a newborn: %s', (surname, name, isNewborn) => {
  expect(isNamedAsNewborn({ surname, name })).toBe(isNewborn);
});

const number = withCheckDigits('19850714123');
const bornOn = (day: string) => withCheckDigits(`${day.replaceAll('-', '')}123`);
/**
 * Counted from today, because fixed birth dates would grow too old and fail later.
 */
const [newborns, lastYears] = [addDays(localDay(), -20), addMonths(localDay(), -14)].map(bornOn) as [
  string,
  string,
];
test.each([
  ['Claude', number, number],
  // His mother's.
  ['Bébé', number, ''],
  ['Jumeau 2', number, ''],
  // His own, though he has no name yet.
  ['Bébé', newborns, newborns],
  ['N.N.', newborns, newborns],
  ['Bébé', lastYears, ''],
  ['Bébé', '4711', ''],
  // Written for somebody without a number.
  ['Claudine', '0000000000000', ''],
  ['Claudine', '9999999900012', ''],
  ['Claudine', '1985071400001', ''],
  ['Claudine', '19850714', ''],
  ['Claudine', '14071985', ''],
  ['Claudine', '1985071499999', ''],
  ['Claudine', '19850714123', '19850714123'],
  ['Claudine', '1985071412399', '1985071412399'],
  ['Bébé', `${newborns.slice(0, 8)}00001`, ''],
  ['Bébé', `${newborns.slice(0, 8)}99999`, ''],
])('a new card for %s, by %s, begins with the number "%s"', (name, matricule, expected) => {
  expect(numberForCard({ surname: 'Thill', name, matricule })).toBe(expected);
});
