import { expect, test } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { writeCard } from '../cards/card.ts';
import { addPatient } from '../cards/registration.ts';
import { findFirstVisitDates } from '../matching/first-visits.ts';
import { jean } from '../testing.ts';
import { findNamesakesOfResult, findNearDuplicatePatients, findPatientsByIdentity } from './likely-cards.ts';

/** A number whose check digits fit. */
const numbered = { ...jean, matricule: '1893120105732' };

test('a person known by name and birth date is found, and told from those who come close', () => {
  const here = testPractice();
  const add = (card: object) => writeCard(here.db, null, { ...jean, ...card });
  const exact = add({ name: 'Jean Paul' });
  add({ name: 'Jean', matricule: '1985071400000', noMatricule: true, birthDate: '1985-07-14' });
  add({ name: 'Luc', matricule: '1985010112345' });
  add({ surname: 'Weber', maidenName: 'Muller', name: 'Eva', matricule: '1990010112345' });
  const sought = { surname: 'MULLER', name: 'Jean-Paul', birthDateIso: '1985-07-14' };

  expect(findPatientsByIdentity(here.db, sought).map(({ id }) => id)).toEqual([exact]);
  expect(findPatientsByIdentity(here.db, { ...sought, name: 'Paul' }).map(({ id }) => id)).toEqual([exact]);
  expect(findPatientsByIdentity(here.db, { ...sought, birthDateIso: null })).toEqual([]);
  const { sameYear, nearMisses } = findNearDuplicatePatients(here.db, { ...sought, surname: 'Muller' });
  expect(sameYear).toBe(3);
  expect(nearMisses.map(({ row, birth, surname, name }) => [row.name, birth, surname, name])).toEqual([
    ['Jean Paul', true, true, 'exact'],
    ['Jean', true, true, 'partial'],
    ['Luc', false, true, null],
    ['Eva', false, true, null],
  ]);
});

test('a waiting result is offered for namesakes with its number or without one, if they may be meant', () => {
  const here = testPractice();
  const daysAgo = (days: number) => ({ birthDate: addDays(localDay(), -days) });
  const add = (surname: string, name: string, known: object) =>
    addPatient(here, { surname, name, noMatricule: true, ...known });
  const mia = add('Weber', 'Mia', daysAgo(35));
  const marc = add('Müller', 'Marc', { birthDate: '1985-07-14' });
  const joseph = add('Thill', 'Joseph', { matricule: jean.matricule, noMatricule: false });
  add('Thill', 'Paul', { birthDate: '1955-03-12' });
  add('Weber', 'Lou', daysAgo(800));
  const offered = (surname: string, name: string) =>
    findNamesakesOfResult(here.db, { surname, name, matricule: jean.matricule! });
  // Under her mother's number, and under his own.
  expect([offered('WEBER', 'MIA'), offered('MULLER', 'Marc')]).toEqual([[mia], [marc]]);
  // His card was made after the result came.
  expect(offered('THILL', 'JOSEPH')).toEqual([joseph]);
  for (const [surname, name] of [
    ['Thill', 'Jos'],
    ['Thill', 'Paul'],
    ['Thill', 'Bébé'],
    ['Weber', 'Lou'],
  ] as const)
    expect([name, offered(surname, name)]).toEqual([name, []]);
});

test('the first visit is known for the practice and for the doctor apart', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const mine = writeCard(here.db, null, numbered);
  const theirs = writeCard(colleague.db, null, { ...numbered, name: 'Jean' });
  const consult = ({ db }: TestDoctor, patient: number, day: string) =>
    db.run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (${patient}, '{}', ${day})`;
  consult(colleague, theirs, '2024-05-01 10:00:00');
  consult(colleague, theirs, '2023-05-01 10:00:00');
  const byNumber = `m:${numbered.matricule}`;
  const byName = 'n:muller jean 1893-12-01';
  const known = { matricule: numbered.matricule, fullName: 'Müller Jean', birthDate: '1893-12-01' };

  const { practice, doctor } = findFirstVisitDates(here, [
    known,
    { localPatientId: mine },
    { localPatientId: 99 },
  ]);
  expect(Object.fromEntries(practice)).toEqual({
    [byNumber]: '2023-05-01 10:00:00',
    [byName]: '2023-05-01 10:00:00',
    [`l:${mine}`]: null,
  });
  expect(Object.fromEntries(doctor)).toEqual({ [byNumber]: null, [byName]: null, [`l:${mine}`]: null });
  // A namesake with another national number is somebody else.
  const endings = Array.from({ length: 100 }, (_, two) => `18931201058${String(two).padStart(2, '0')}`);
  const another = endings.find(isCheckedRealMatricule);
  const namesake = { ...known, matricule: another };
  expect(another).toBeDefined();
  expect([...findFirstVisitDates(here, [namesake]).practice]).toEqual([]);
});
