/*
 * Checks how the cards of two doctors are merged into persons, and which of them are reported as
 * contradicting each other. Cards go into both databases, each is summarized by itself, and the
 * comparison works on the summaries alone. Seven cards give six persons, as only Jean's two fall
 * together.
 */
import { expect, test } from 'vitest';
import { writeCard } from './card.ts';
import { comparePatients, summarizePatients } from './practice-comparison.ts';
import { jean, testPractice } from './testing.ts';

test('a practice sees everybody once, numbers under several names, and names under several numbers', () => {
  const { here, colleague } = testPractice();
  const write = (at: typeof here, name: string, card: object, updated_at = '2026-01-01 10:00:00') =>
    writeCard(at.db, null, { ...jean, name, ...card }, { also: { updated_at } });
  // One person, written differently.
  write(here, 'Jean', {});
  // Case and the trailing space must not make a second person; the first spelling is shown.
  write(colleague, 'JEAN ', { phone: '' });
  // One number, two names: the colleague's card is newer.
  const old = write(here, 'Ana', { matricule: '1990010112345' });
  const newer = write(colleague, 'Anna', { matricule: '1990010112345' }, '2026-02-01 10:00:00');
  // One name and birth date, with and without a number; and a namesake born on another day.
  write(here, 'Luc', { matricule: '1970010112345' });
  // With noMatricule set, the number counts as empty, so the birth date has to link this card to
  // the 1970 one.
  write(colleague, 'Luc', { matricule: '1970010100000', noMatricule: true, birthDate: '1970-01-01' });
  write(colleague, 'Luc', { matricule: '1960010112345' });

  const summaries = [here, colleague].map(({ db, doctor }) => summarizePatients(db, doctor));
  const { persons, conflicts, duplicates } = comparePatients(summaries);
  expect(
    persons.map(({ fullName, matricule, occurrences }) => [fullName, matricule, occurrences.length]),
  ).toEqual([
    ['Müller Ana', '1990010112345', 1],
    ['Müller Anna', '1990010112345', 1],
    ['Müller Jean', '1985071412345', 2],
    ['Müller Luc', '1970010112345', 1],
    ['Müller Luc', '1960010112345', 1],
    ['Müller Luc', '', 1],
  ]);
  expect(conflicts).toMatchObject([
    {
      matricule: '1990010112345',
      newest: { doctorCode: colleague.doctor, patientId: newer },
      variants: [{ fullName: 'Müller Ana', occurrences: [{ patientId: old }] }, { fullName: 'Müller Anna' }],
    },
  ]);
  // The Luc of 1960 is left out because his birth date tells him apart; toMatchObject also
  // compares array lengths, so a third variant would fail.
  expect(duplicates).toMatchObject([
    { fullName: 'Müller Luc', variants: [{ matricule: '' }, { matricule: '1970010112345' }] },
  ]);
});
