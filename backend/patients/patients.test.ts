/*
 * Checks the patient search against two cards, through adding, editing and marking as deleted.
 * Each expected value carries its search text, so a failure shows which text broke.
 */
import { expect, test } from 'vitest';
import { addPatient, updatePatient } from './patients.ts';
import { searchPatientCards } from './search.ts';
import { jean, testPractice } from './testing.ts';

test('a card is found by a few letters, its number or its phone, and again after each change', () => {
  const { here } = testPractice();
  const id = addPatient(here, jean) as number;
  addPatient(here, {
    ...jean,
    name: 'Marie Claire',
    surname: 'Weber',
    maidenName: 'Dupont',
    matricule: '1990010112345',
    phone: '',
  });
  const find = (text: string) => searchPatientCards(here.db, text).map(({ surname }) => surname);

  for (const text of [
    'mull',
    'MÜLLER JE',
    'jean mu',
    '0714123',
    '1985 0714 12345',
    '26 12 34',
    '+352 621 123',
  ])
    expect([text, find(text)]).toEqual([text, ['Müller']]);
  for (const text of ['dupont marie', 'claire', 'web cla', 'marie-claire'])
    expect([text, find(text)]).toEqual([text, ['Weber']]);
  // All words must fit one card: "jean" is on one, "weber" on the other.
  expect(find('jean weber')).toEqual([]);
  expect(find('261')).toEqual(['Müller']);
  // A LIKE wildcard must count as plain text, not match every card.
  expect(find('%')).toEqual([]);

  updatePatient(here, id, { ...jean, surname: 'Kieffer' });
  expect(find('mull')).toEqual([]);
  expect(find('kieff')).toEqual(['Kieffer']);
  // Written straight to the table, so the search must follow the row itself.
  here.db.run`UPDATE patients SET deleted_at = datetime('now') WHERE id = ${id}`;
  expect(find('kieff')).toEqual([]);
});
