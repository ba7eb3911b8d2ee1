/*
 * Checks how letters are split into print jobs, how an address is put on one line, which defaults
 * label settings fall back on, and where a preview is cut. The cases are tables of input and
 * expected output.
 */
import { expect, test } from 'vitest';
import { labelSettingsOf } from '../documents/patient-label.ts';
import { recipientNameAndAddress } from '../documents/people.ts';
import { normalizeLetterDoctorRecipient } from '../records/letter-recipients.ts';
import { letterJobs } from './letter.ts';
import { letterPreviewLines } from './preview.ts';

// Only two-sided printing, or a letter without doctors, uses a copy count above 1; otherwise the
// patient is repeated as an addressee.
test.each([
  [0, ['A', 'B'], false, ['A B × 1']],
  [0, [], false, []],
  [2, [], false, ['patient × 2']],
  [2, ['A'], false, ['patient patient A × 1']],
  [2, ['A', 'B'], true, ['patient × 2', 'A × 1', 'B × 1']],
])('%i copies for the patient, the doctors %j, two-sided %s', (patient_copies, names, isDuplex, jobs) => {
  const doctors = names.map((s, id) => normalizeLetterDoctorRecipient({ id, s })!);
  expect(
    letterJobs({ patient_copies, doctors }, isDuplex).map(
      ({ addressees, copies }) => `${addressees.map((to) => to?.s ?? 'patient').join(' ')} × ${copies}`,
    ),
  ).toEqual(jobs);
});

const place = { numeroRue: '12', rue: ' Rue  Haute', codePostal: '1234', localite: 'Ville' };

// Without a country the address counts as Luxembourgish. An unknown country code gives no prefix
// and is printed itself.
test.each([
  [place, '12, Rue Haute, L-1234 Ville'],
  [{ ...place, codePays: 'fr' }, '12, Rue Haute, F-1234 Ville, France'],
  [{ ...place, codePays: 'ZZ' }, '12, Rue Haute, 1234 Ville, ZZ'],
  [{ codePays: 'FR', address: ' Au Parc \n\nVille' }, 'Au Parc, Ville'],
])('the one-line address of %j', (person, adresse) => {
  expect(recipientNameAndAddress({ surname: 'Weber', name: 'Anna', ...person })).toEqual({
    nomPrenom: 'WEBER Anna',
    adresse,
  });
});

test('a label setting of the wrong type gives way to its default', () => {
  expect(labelSettingsOf({ fontSize: '9', lineHeight: 1 })).toEqual({
    fontFamily: 'Arial',
    fontSize: 10,
    lineHeight: 1,
  });
});

// In the first row "one two" uses 7 of 19 characters. The 12 left would end inside "five", so the
// cut goes back to "four". In the fourth, 7 + 5 fits exactly.
test.each([
  [['one two', 'three four five'], 19, ['one two', 'three four…']],
  [['one two', '', ' ', 'three'], 8, ['one two']],
  [['unbreakable'], 3, ['unb…']],
  [['one two', 'three'], 12, undefined],
  [['one two'], undefined, undefined],
])('the preview of %j within %s characters', (texts, budget, shown) => {
  expect(
    letterPreviewLines(
      texts.map((text) => ({ text })),
      budget,
    )?.map(({ text }) => text),
  ).toEqual(shown);
});
