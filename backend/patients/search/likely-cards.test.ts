/*
 * Checks how a person is recognised among the cards: by name and birth date, as a near duplicate,
 * as the one whom a waiting result names, and by the keys under which first visits are looked up.
 * The tests set up a practice of their own, write a few cards and compare the ids or dates that
 * come back. The fixtures between the tests serve the table of waiting results, where numbers with
 * fitting check digits and ages counted from today decide the outcome.
 */
import { expect, test } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import { isCheckedRealMatricule, withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { type PatientCard, writeCard } from '../cards/card.ts';
import { addPatient } from '../cards/registration.ts';
import { findFirstVisitDates } from '../matching/first-visits.ts';
import { jean } from '../testing.ts';
import { findNamesakesOfResult, findNearDuplicatePatients, findPatientsByIdentity } from './likely-cards.ts';

/** A number whose check digits fit. */
const numbered = { ...jean, matricule: '1893120105732' };

test('a person known by name and birth date is found, and told from those who come close', () => {
  const here = testPractice();
  // Starts from Jean's card, so a case names only what differs; what is left out, such as the
  // number of the first card, is his.
  const add = (card: object) => writeCard(here.db, null, { ...jean, ...card });
  const exact = add({ name: 'Jean Paul' });
  add({ name: 'Jean', matricule: '1985071400000', noMatricule: true, birthDate: '1985-07-14' });
  add({ name: 'Luc', matricule: '1985010112345' });
  add({ surname: 'Weber', maidenName: 'Muller', name: 'Eva', matricule: '1990010112345' });
  // Differs from the stored card in capitals and hyphen, which must not matter.
  const sought = { surname: 'MULLER', name: 'Jean-Paul', birthDateIso: '1985-07-14' };

  expect(findPatientsByIdentity(here.db, sought).map(({ id }) => id)).toEqual([exact]);
  // One of several first names is enough when surname and birth date fit, yet the card called only
  // "Jean" stays out of both answers.
  expect(findPatientsByIdentity(here.db, { ...sought, name: 'Paul' }).map(({ id }) => id)).toEqual([exact]);
  // Without a birth date the name alone finds nobody.
  expect(findPatientsByIdentity(here.db, { ...sought, birthDateIso: null })).toEqual([]);
  const { sameYear, nearMisses } = findNearDuplicatePatients(here.db, { ...sought, surname: 'Muller' });
  // Jean Paul, Jean and Luc are born in 1985, Eva in 1990. Another card of 1985 above would change
  // this count.
  expect(sameYear).toBe(3);
  // The order counts too: those who share the birth date come first. "Jean" is a partial match for
  // "Jean-Paul", and Eva's surname fits through her maiden name.
  expect(nearMisses.map(({ row, birth, surname, name }) => [row.name, birth, surname, name])).toEqual([
    ['Jean Paul', true, true, 'exact'],
    ['Jean', true, true, 'partial'],
    ['Luc', false, true, null],
    ['Eva', false, true, null],
  ]);
});

/**
 * Counted back from today, so that the infant stays 35 days old and the child 800 whenever the
 * tests run.
 */
const daysOld = (days: number) => ({ noMatricule: true, birthDate: addDays(localDay(), -days) });
const infant = daysOld(35);
/**
 * Eight digits of the birth date and three more, to which two check digits are added: the infant's
 * own number, unlike `mothers`, which begins with a grown woman's birth date.
 */
const ofInfant = withCheckDigits(`${infant.birthDate.replaceAll('-', '')}123`);
const [mothers, anotherWomans] = [withCheckDigits('19740521123'), withCheckDigits('19810302123')];
/**
 * Both begin with 1985-07-14 and differ in the three digits after it: two people born on one day.
 */
const [his, anothers] = [withCheckDigits('19850714123'), withCheckDigits('19850714456')];
/**
 * Swaps two digits, 123 to 132, and keeps the check digits that were computed for 123.
 */
const mistyped = his.replace(/123(\d\d)$/, '132$1');
/**
 * Has the birth date that `his` begins with but no number, so only name and date can link the two.
 */
const bornThatDay = { noMatricule: true, birthDate: '1985-07-14' };
const zeros = '0000000000000';

/** The card in words, whom the result names, its number, the card, and under which number it has a result already. */
type Waiting = [string, string, string, string, PatientCard, 'offered' | 'not offered', string?];
// biome-ignore format: a table
const waiting: Waiting[] = [
  ['a newborn with results under its number', 'FERREIRA BEBE', mothers, 'Ferreira Bébé', infant, 'offered', mothers],
  ['a newborn who shares its number', 'FERREIRA BEBE', mothers, 'Ferreira Bébé', infant, 'offered', `${mothers} bebe`],
  ['a newborn of its number’s day', 'FERREIRA BEBE', ofInfant, 'Ferreira Bébé', infant, 'offered'],
  ['a newborn whose card has its number', 'FERREIRA BEBE', mothers, 'Ferreira Bébé', { ...infant, noMatricule: false, matricule: mothers }, 'offered'],
  ['a newborn without results', 'FERREIRA BEBE', mothers, 'Ferreira Bébé', infant, 'not offered'],
  ['another mother’s newborn', 'FERREIRA BEBE', anotherWomans, 'Ferreira Bébé', infant, 'not offered', mothers],
  ['a newborn, under zeros', 'FERREIRA BEBE', zeros, 'Ferreira Bébé', infant, 'not offered', mothers],
  ['an infant, under his mother’s number', 'WEBER MIA', mothers, 'Weber Mia', infant, 'offered'],
  ['an infant, under zeros', 'WEBER MIA', zeros, 'Weber Mia', infant, 'offered'],
  ['an infant whose card has his own number', 'WEBER MIA', mothers, 'Weber Mia', { matricule: ofInfant }, 'not offered'],
  ['a child', 'WEBER LOU', mothers, 'Weber Lou', daysOld(800), 'not offered'],
  ['a card without a number', 'MULLER Marc', his, 'Müller Marc', bornThatDay, 'offered'],
  ['a card that was made since', 'THILL JOSEPH', his, 'Thill Joseph', { matricule: his }, 'offered'],
  ['a mistyped card', 'THILL NORBERT', his, 'Thill Norbert', { matricule: mistyped }, 'offered'],
  ['a card whose number it mistypes', 'THILL NORBERT', mistyped, 'Thill Norbert', { matricule: his }, 'offered'],
  ['a namesake born that day', 'THILL CLAUDE', his, 'Thill Claude', { matricule: anothers }, 'not offered'],
  ['another first name', 'THILL JOS', his, 'Thill Joseph', { matricule: his }, 'not offered'],
  ['a father', 'THILL PAUL', his, 'Thill Paul', { ...bornThatDay, birthDate: '1955-03-12' }, 'not offered'],
];
// The card is registered first, then a file may be put under a number, and only then is the
// result's name looked up. The file decides some rows: a newborn is offered under his mother's
// number once a result of his is filed there, but not without one, nor when the new result bears
// another woman's number.
test.each(waiting)('a waiting result and %s', (_, result, matricule, person, known, expected, filedUnder) => {
  const here = testPractice();
  // Takes the first two words only, surname first; a third would be lost.
  const nameOf = (names: string) => ({ surname: names.split(' ')[0]!, name: names.split(' ')[1]! });
  const id = addPatient(here, { ...nameOf(person), ...known });
  if (filedUnder)
    here.db.run`INSERT INTO files (source, patient_id, regibox_person)
      VALUES ('regibox', ${id as number}, ${filedUnder})`;
  const offered = findNamesakesOfResult(here.db, { ...nameOf(result), matricule });
  // The practice has this one card, so the answer is either its id or nothing.
  expect(offered).toEqual(expected === 'offered' ? [id] : []);
});

// The visits are the colleague's alone, which is what separates the two answers: the practice
// knows a first visit and this doctor none.
test('the first visit is known for the practice and for the doctor apart', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const mine = writeCard(here.db, null, numbered);
  const theirs = writeCard(colleague.db, null, { ...numbered, name: 'Jean' });
  const consult = ({ db }: TestDoctor, patient: number, day: string) =>
    db.run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (${patient}, '{}', ${day})`;
  // The later visit is written first, so taking the first row instead of the earliest date would
  // fail.
  consult(colleague, theirs, '2024-05-01 10:00:00');
  consult(colleague, theirs, '2023-05-01 10:00:00');
  // Keys begin with "m:" for a number, "n:" for the folded name with the birth date, and "l:" for
  // a card's id here. A person asked about by number and name gets an entry under both.
  const byNumber = `m:${numbered.matricule}`;
  const byName = 'n:muller jean 1893-12-01';
  const known = { matricule: numbered.matricule, fullName: 'Müller Jean', birthDate: '1893-12-01' };

  // No card 99 was added, and neither map is expected to hold a date or a null for it.
  const { practice, doctor } = findFirstVisitDates(here, [
    known,
    { localPatientId: mine },
    { localPatientId: 99 },
  ]);
  // Asked by its local id, the card has no visit, although the colleague's card bears the same
  // number.
  expect(Object.fromEntries(practice)).toEqual({
    [byNumber]: '2023-05-01 10:00:00',
    [byName]: '2023-05-01 10:00:00',
    [`l:${mine}`]: null,
  });
  // Null says that the person was looked up and has no visit with this doctor; the key is still
  // there.
  expect(Object.fromEntries(doctor)).toEqual({ [byNumber]: null, [byName]: null, [`l:${mine}`]: null });
  // A namesake with another national number is somebody else.
  const endings = Array.from({ length: 100 }, (_, two) => `18931201058${String(two).padStart(2, '0')}`);
  // Tries the endings 00 to 99 until the check digits fit. The eleven digits before them end in 8
  // where the known number has 7.
  const another = endings.find(isCheckedRealMatricule);
  const namesake = { ...known, matricule: another };
  // Without a number the namesake would be asked about by name and birth date only, and the last
  // check would no longer test what it is for.
  expect(another).toBeDefined();
  expect([...findFirstVisitDates(here, [namesake]).practice]).toEqual([]);
});
