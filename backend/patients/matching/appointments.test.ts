/*
 * Checks how people from the agenda are tied to cards. The first two tests write through
 * addTempPatient and updateAppointmentPatient, the third only looks cards up. Each test calls
 * testPractice for itself, but its steps build on one another: later expectations count on the
 * ids, numbers and names that earlier lines stored.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { readCard, writeCard } from '../cards/card.ts';
import { jean } from '../testing.ts';
import {
  findPatientByName,
  findPatientCandidatesByContacts,
  findUniquePatientByMatricule,
  matchTempPatientsToPatients,
} from './appointment-match.ts';
import { addTempPatient, updateAppointmentPatient } from './appointments.ts';

test('somebody entered for the online agenda gets one card, however often the agenda fails', async () => {
  const here = testPractice();
  const fail = () => Promise.reject(new Error('offline'));
  await expect(addTempPatient(here, jean, fail)).rejects.toThrow('offline');
  // The callback receives the card's id, here 1, hence 101. A second card made by the retry would
  // give 102.
  expect(await addTempPatient(here, jean, async (card) => 100 + card!)).toBe(101);
  expect(readCard(here.db, 1)?.remote_temp_id).toBe(101);
  // `fail` would reject if it were called, so this answer comes without asking the agenda.
  expect(await addTempPatient(here, jean, fail)).toMatchObject({ error: 'exists' });
  expect(await addTempPatient(here, { ...jean, name: 'Luc' }, fail)).toMatchObject({ error: 'exists' });
  // Without names there is nothing to make a card of.
  expect(await addTempPatient(here, { phone: '4711' }, async (card) => (card === null ? 7 : 0))).toBe(7);
});

test('what an appointment knows goes into the card, and nobody stays without a number', () => {
  const here = testPractice();
  const id = writeCard(here.db, null, { ...jean, matricule: '' });
  expect(() => updateAppointmentPatient(here, id, { ...jean, matricule: '' })).toThrow('birth_date_missing');
  const known = { ...jean, matricule: '', birthDate: '1985-07-14', city: 'Wiltz' };
  expect(updateAppointmentPatient(here, id, known)).toEqual({ success: true, patientId: id });
  // Without a national number, one is made from the birth date: 19850714 followed by 00000, with
  // no_matricule set.
  const made = { matricule: 1985071400000, no_matricule: 1, city: 'Wiltz', birth_date: '1985-07-14' };
  expect(readCard(here.db, id)).toMatchObject(made);
  // Sending the generated number back, even with blanks, doesn't turn it into a real one.
  updateAppointmentPatient(here, id, { ...jean, matricule: '1985 0714 00000', city: 'Wiltz' });
  expect(readCard(here.db, id)).toMatchObject(made);
  // A real number clears the flag, and its first eight digits, 19900101, replace the birth date.
  updateAppointmentPatient(here, id, { ...jean, matricule: '1990010112385' });
  expect(readCard(here.db, id)).toMatchObject({ no_matricule: null, birth_date: '1990-01-01' });
  writeCard(here.db, null, { ...jean, name: 'Luc' });
  expect(() => updateAppointmentPatient(here, id, jean)).toThrow('matricule_in_use');
});

test('appointments find their cards by phone, number or name, and only when there is one', () => {
  const here = testPractice();
  const add = (card: object) => writeCard(here.db, null, { ...jean, ...card });
  const phones = ['621112233', '00352621112233', '0470 11 22 33 / 621112233', '62111223'];
  const ids = phones.map((phone, index) =>
    add({ phone, name: `P${index}`, matricule: `198507141230${index}` }),
  );
  // The fourth person has neither phone nor number, so the result has no entry for him; the third
  // keeps an empty list.
  const matched = matchTempPatientsToPatients(here.db, [
    { tempPatientId: 1, phone: '+352 621 11 22 33' },
    { tempPatientId: 2, matricule: '1985071412303', phone: '62111223' },
    { tempPatientId: 3, phone: '999' },
    { tempPatientId: 4 },
  ]);
  expect([...matched].map(([key, cards]) => [key, cards.map(({ id }) => id)])).toEqual([
    [1, ids.slice(0, 3).reverse()],
    [2, [ids[3]]],
    [3, []],
  ]);

  // A care home has one telephone for all.
  const resident = { phone: '26 11 22 33' };
  const thill = add({ ...resident, name: 'Marie', surname: 'Thill', matricule: '1930010112345' });
  // Marie gets the lowest id of the 31 cards on this phone, so the newest-first order alone would
  // put her last.
  for (let index = 0; index < 30; index++)
    add({ ...resident, name: `R${index}`, matricule: `19300201123${index + 10}` });
  const offered = (person: object) =>
    matchTempPatientsToPatients(here.db, [{ tempPatientId: 1, ...resident, ...person }])
      .get(1)!
      .map(({ name }) => name);
  // The namesake comes first, then at most three others with the same phone.
  expect(offered({ surname: 'Thill', name: 'Marie' })).toEqual(['Marie', 'R29', 'R28', 'R27']);
  expect(offered({ surname: 'thill' })[0]).toBe('Marie');
  expect(offered({ matricule: '1930020112310' })).toEqual(['R0', 'R29', 'R28', 'R27']);
  here.db.run`DELETE FROM patients WHERE id >= ${thill}`;

  const real = add({ name: 'Eva', matricule: '1893120105732', birthDate: '1893-12-01' });
  expect(findUniquePatientByMatricule(here.db, '1893 1201 05732', {})).toBe(real);
  expect(findUniquePatientByMatricule(here.db, '1893120105732', { birthDate: '1893-12-02' })).toBeNull();
  // A child who was entered under the number of his mother.
  expect(findUniquePatientByMatricule(here.db, '1893120105732', { fullName: 'Müller Luc' })).toBeNull();
  expect(findUniquePatientByMatricule(here.db, '1893120105732', { fullName: 'MULLER Eva' })).toBe(real);

  const eva = { fullName: 'MULLER Eva', birthDate: '1893-12-01' };
  expect(findPatientByName(here.db, eva)).toBe(real);
  // The person's own number is on no card, so a card with a different real number can't be his.
  expect(findPatientByName(here.db, { ...eva, hasRealMatricule: true })).toBeNull();
  expect(findPatientByName(here.db, { ...eva, birthDate: '1990-01-01' })).toBeNull();
  expect(findPatientByName(here.db, { fullName: 'Muller' })).toBeNull();
  // With a second Eva, the name alone fits two cards, and neither is chosen.
  add({ name: 'Eva', matricule: '1990010112345' });
  expect(findPatientByName(here.db, { fullName: 'Muller Eva' })).toBeNull();

  const contacts = { surname: 'Muller', name: 'eva', birthDate: '1990-01-01', phone: '621112233, 4711' };
  // Eva is the one born in 1990. P1 is absent because its number is stored with 00352, a form this
  // lookup doesn't try.
  expect(findPatientCandidatesByContacts(here.db, contacts).map(({ name }) => name)).toEqual([
    'Eva',
    'P2',
    'P0',
  ]);
  expect(findPatientCandidatesByContacts(here.db, { surname: 'Muller' })).toEqual([]);
});
