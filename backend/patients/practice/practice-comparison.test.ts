/*
 * Lays the cards of two test doctors side by side and checks which lines come out. The first test
 * feeds what summarizePatients returns for each database straight into comparePatients. The second
 * goes through dispatch, and so also through the cache with its search, order and paging.
 */
import { expect, test } from 'vitest';
import { dispatch } from '../../app/dispatch.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { writeCard } from '../cards/card.ts';
import { jean } from '../testing.ts';
import { comparePatients, summarizePatients } from './practice-comparison.ts';

test('a practice sees everybody once, numbers under several names, and names under several numbers', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const write = (at: TestDoctor, name: string, card: object) =>
    writeCard(at.db, null, { ...jean, name, ...card });
  // One person, written differently.
  write(here, 'Jean', {});
  // Case and the trailing space vanish in folding, so name and number agree: one line with two
  // cards, and no duplicate, since each doctor has just one.
  write(colleague, 'JEAN ', { phone: '' });
  // One number, two names.
  const old = write(here, 'Ana', { matricule: '1990010112345' });
  const newer = write(colleague, 'Anna', { matricule: '1990010112345' });
  // One name and birth date, with and without a number; and a namesake born on another day.
  write(here, 'Luc', { matricule: '1970010112345' });
  // With noMatricule the compared number is empty, so the birth date stands in for it and the card
  // gets a line of its own. Among the duplicates it joins the first Luc, born on the same day; the
  // one of 1960 is then alone in his group and drops out.
  write(colleague, 'Luc', { matricule: '1970010100000', noMatricule: true, birthDate: '1970-01-01' });
  write(colleague, 'Luc', { matricule: '1960010112345' });

  // Under her maiden name, and married.
  write(here, 'Mia', { matricule: '1980010100000', noMatricule: true });
  write(here, 'Mia', { matricule: '1980010112345', surname: 'Weber', maidenName: 'Müller' });

  const answers = [here, colleague].map(({ db, doctor }) => ({
    doctor,
    answer: summarizePatients(db),
  }));
  const { all, conflicts, duplicates } = comparePatients(answers);
  expect(all.map(({ fullNames, matricules, cards }) => [...fullNames, ...matricules, cards.length])).toEqual([
    ['Müller Ana', '1990010112345', 1],
    ['Müller Anna', '1990010112345', 1],
    ['Müller Jean', '1985071412345', 2],
    ['Müller Luc', '1970010112345', 1],
    ['Müller Luc', '', 1],
    ['Müller Luc', '1960010112345', 1],
    ['Müller Mia', '', 1],
    ['Weber Müller Mia', '1980010112345', 1],
  ]);
  expect(conflicts).toMatchObject([
    { fullNames: ['Müller Ana', 'Müller Anna'], cards: [{ patientId: old }, { patientId: newer }] },
  ]);
  expect(duplicates).toMatchObject([
    { fullNames: ['Müller Luc'], matricules: ['1970010112345', ''] },
    { fullNames: ['Müller Mia', 'Weber Müller Mia'] },
  ]);
});

test('a page gets the rows that it asks for, also of a comparison that is kept no more', async () => {
  const here = testPractice();
  for (let index = 100; index < 220; index++)
    writeCard(here.db, null, { ...jean, name: `Zoé ${index}`, matricule: `1985071412${index}` });
  const caller = { window: 'w', address: null, doctor: here.doctor, password: null };
  const rows = (search: object) =>
    dispatch('get-compared-patients', { id: 'gone', tab: 'all', ...search }, caller);
  expect(await rows({ from: 119 })).toMatchObject({ total: 120, rows: [{ fullNames: ['Müller Zoé 219'] }] });
  // The numbers end in 12 and the index, so 1221 fits the indexes 210 to 219. In descending order
  // the tenth of these, at offset 9, is 210.
  expect(
    await rows({ q: '14/07/1985 zoe 1221', order: 'matricule', descending: true, from: 9 }),
  ).toMatchObject({
    total: 10,
    rows: [{ matricules: ['1985071412210'] }],
  });
});
