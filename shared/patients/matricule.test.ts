/*
 * Covers what is read from a national number, how its check digits are tested or added, and how it
 * is shown.
 */
import { expect, test } from 'vitest';
import {
  birthDateFromMatricule,
  compactMatricule,
  completeMatricule,
  formatMatricule,
  isCheckedRealMatricule,
  shownMatricule,
  withCheckDigits,
  wrongCheckDigits,
} from './matricule.ts';

// The last row swaps two neighbouring digits, 05 to 50, and both check digits stop fitting.
test.each([
  ['1893120105732', true, []],
  ['1893120105742', false, [11]],
  ['1893120105733', false, [12]],
  ['1893120150732', false, [11, 12]],
])('the check digits of %s', (digits, valid, wrong) => {
  expect(isCheckedRealMatricule(digits)).toBe(valid);
  expect(wrongCheckDigits(digits)).toEqual(wrong);
});

// A day up to 31 passes in any month, so 31 February is returned as it stands, but month 13 gives
// null.
test.each([
  ['1985071412345', '1985-07-14'],
  [1985071412345, '1985-07-14'],
  ['1985 07 14 12345', '1985-07-14'],
  ['1990023112345', '1990-02-31'],
  ['1985131412345', null],
  ['9999999912345', null],
  ['0000000000000', null],
  ['198507', null],
  ['', null],
])('the birth date in %s', (matricule, day) => expect(birthDateFromMatricule(matricule)).toBe(day));

// In the Belgian row, 2200511123 leaves 66 modulo 97, and 97 − 66 is its ending 31, so nothing is
// added.
test.each([
  ['19850714123', withCheckDigits('19850714123')],
  ['1985071412345', '1985071412345'],
  ['19850714000', '19850714000'],
  ['19850714999', '19850714999'],
  ['14071985000', '14071985000'],
  ['19851314123', '19851314123'],
  ['20261234567', '20261234567'],
  // A Belgian child's, born on 11 May 2020, beside one of here, born on 12 November 2005.
  ['20051112331', '20051112331'],
  ['20051112345', withCheckDigits('20051112345')],
])('%s, as it was written down, stands for %s', (written, whole) =>
  expect(completeMatricule(written)).toBe(whole),
);

test('a number is searched without its separators and shown in groups', () => {
  expect(compactMatricule(' 1985.07-14/123 45')).toBe('1985071412345');
  expect(formatMatricule(1985071412345)).toBe('1985 07 14 12345');
  // Only thirteen digits are grouped; other text just loses its blanks.
  expect(formatMatricule('N 12')).toBe('N12');
});

// The second number has 00 after its date and check digits that don't fit, so its birth date is
// shown instead.
test.each([
  ['1893120105732', '1893 12 01 05732'],
  ['1985071400003', '14/07/1985'],
  [null, ''],
])('%s is shown as "%s"', (matricule, shown) => {
  expect(shownMatricule(matricule)).toBe(shown);
});
