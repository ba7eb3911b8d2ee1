/*
 * Checks patient cards against real test databases: finding them by text, giving them a number,
 * and carrying changes to the other doctors of the practice. A test builds a practice with
 * `testPractice`, adds a second doctor with `addDoctor` where one is needed, and then reads the
 * cards back from both databases. Cards come in through `addPatient` and `updatePatient` when the
 * rules on numbers and persons are under test, and through `writeCard` or plain SQL when a state
 * has to be set up around those rules. Both registration calls answer with a value for conflicts
 * and warnings, so many checks compare the returned object and not an exception.
 */
import { expect, test } from 'vitest';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { setDoctorName, setIsMulti } from '../../core/data/installation.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { resumeOutboxes } from '../../db/outbox.ts';
import { findListedPatients } from '../search/lists.ts';
import { searchPatientCards } from '../search/search.ts';
import { jean } from '../testing.ts';
import { type PatientCard, readCard, writeCard } from './card.ts';
import { addPatient, updatePatient, updatePatientFromMobileApp } from './registration.ts';
import { deletePatient } from './removal.ts';

test('a card is found by a few letters, its number or its phone, and again after each change', () => {
  const here = testPractice();
  // The cast is needed because `addPatient` returns either the new id or an object that describes
  // a conflict.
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

  // Covers words in either order, beginnings of words, invisible characters pasted along with the
  // text, digits grouped by spaces, and a phone number with its country code. The typed text
  // stands on both sides of the comparison, so that a failure shows which one broke.
  for (const text of [
    'mull',
    'MÜLLER JE',
    'jean mu',
    'MÜLLER, Jean',
    '\u200bMüller\u00a0Jean\ufeff',
    '\u202a26 12 34\u202c',
    '0714123',
    '1985 0714 12345',
    '26 12 34',
    '+352 621 123',
  ])
    expect([text, find(text)]).toEqual([text, ['Müller']]);
  // The maiden name finds the card too, and a hyphen typed between two given names matches the
  // space on the card.
  for (const text of ['dupont marie', 'claire', 'web cla', 'marie-claire'])
    expect([text, find(text)]).toEqual([text, ['Weber']]);
  // Both words exist, but on different cards: the words typed must all fit the same card.
  expect(find('jean weber')).toEqual([]);
  expect(find('261')).toEqual(['Müller']);
  // A lone percent sign, hyphen or space finds nothing; it must neither act as a wildcard nor list
  // every card.
  for (const text of ['%', '-', ' ', 'th6u2d1a', 'zz123']) expect(find(text)).toEqual([]);

  updatePatient(here, id, { ...jean, surname: 'Kieffer' });
  expect(find('mull')).toEqual([]);
  expect(find('kieff')).toEqual(['Kieffer']);
  // Plain SQL goes past `updatePatient`, so this shows that the search follows a change of the row
  // itself.
  here.db.run`UPDATE patients SET deleted_at = datetime('now') WHERE id = ${id}`;
  expect(find('kieff')).toEqual([]);
});

test('a name is found as it is written, and in plain letters', () => {
  const here = testPractice();
  // The key is the name as the card has it, the value is what somebody types without the special
  // letters.
  const names = {
    Kozłowski: 'kozlowski',
    Sørensen: 'sorensen',
    Đorđević: 'dordevic',
    Yıldız: 'yildiz',
    Hadžić: 'hadzic',
    Weiß: 'weiss',
    Müller: 'muller',
    'Łukasik Lætitia': 'lukasik laetitia',
    'Guðmundsdóttir Þóra': 'gudmundsdottir thora',
  };
  // One digit of index completes the 13 digits, so the cards differ in number. An eleventh name
  // would make the number too long.
  for (const [index, surname] of Object.keys(names).entries())
    writeCard(here.db, null, { ...jean, surname, matricule: `198507141000${index}` });
  const listed = (q: string) => findListedPatients(here.db, { q, order: 'newest', descending: true });
  // Upper case is more than a change of size here: `Weiß` becomes `WEISS`, which must still find
  // the card.
  for (const [name, plain] of Object.entries(names))
    for (const typed of [name, name.toUpperCase(), plain]) {
      expect([typed, searchPatientCards(here.db, typed).map(({ surname }) => surname)]).toEqual([
        typed,
        [name],
      ]);
      // The patient list has its own query, so it is checked next to the search with the same
      // spellings.
      expect([typed, listed(typed).length]).toEqual([typed, 1]);
    }
});

test('a number belongs to one card of the practice, and a person without one gets a free number', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const id = addPatient(here, jean);
  expect(addPatient(here, { ...jean, name: 'Paul' })).toEqual({
    error: 'exists',
    conflicts: [{ patientId: id, name: 'Jean', surname: 'Müller' }],
  });
  expect(addPatient(colleague, jean)).toMatchObject({
    conflicts: [{ doctorCode: here.doctor, doctorName: 'Dr Médecin 10000001', patientId: id }],
  });

  const unnumbered = { ...jean, matricule: '', noMatricule: true, birthDate: '1985-07-14' };
  const numberOf = ({ db }: TestDoctor, patient: unknown) => readCard(db, patient as number)?.matricule;
  // The birth date gives 19850714 and the first free counter is 00000. The number is read back as
  // an integer, though cards are written with a string.
  expect(numberOf(here, addPatient(here, { ...unnumbered, name: 'Ana' }))).toBe(1985071400000);
  expect(numberOf(here, addPatient(here, { ...unnumbered, name: 'Rui' }))).toBe(1985071400001);
  // Case doesn't make another person: `ANA` meets the card of `Ana` and gets no third number.
  expect(addPatient(here, { ...unnumbered, name: 'ANA' })).toMatchObject({ error: 'exists' });
  // The colleague gives the same person the same number, and nobody else.
  expect(numberOf(colleague, addPatient(colleague, { ...unnumbered, name: 'Rui' }))).toBe(1985071400001);
  // Counters are shared by the practice: 00000 and 00001 are in use at the first doctor, so a
  // person new to both gets 00002.
  expect(numberOf(colleague, addPatient(colleague, { ...unnumbered, name: 'Eva' }))).toBe(1985071400002);
  expect(() => addPatient(here, { ...unnumbered, name: 'Eva', birthDate: '' })).toThrow('birth_date_missing');

  // Jean's number was somebody else's; then his birth date is corrected, and nothing else.
  for (const [birthDate, number] of [
    ['1985-07-14', 1985071400003],
    ['1985-07-15', 1985071500000],
    ['1985-07-15', 1985071500000],
  ] as const) {
    // Counters 00000 to 00002 are taken by now, which leaves 00003. Another birth date starts
    // again at 00000, and saving that same date once more keeps the number.
    updatePatient(here, id as number, { ...unnumbered, name: 'Jean', birthDate });
    expect(numberOf(here, id)).toBe(number);
  }
});

const ana = { ...jean, title: 'Madame', name: 'Ana', matricule: '', birthDate: '1985-07-14' };
const zeros = { ...jean, matricule: '0000000000000' };

/** Who comes to a practice that has a card already: one person or another? */
test.each<
  [
    who: string,
    known: PatientCard & { isRemoved?: true },
    comes: PatientCard & { isNamesake?: true },
    here: unknown,
    atColleague: unknown,
  ]
>([
  ['the same number', jean, { ...jean, name: 'Paul' }, 'exists', 'exists'],
  ['the same name and birth date', ana, ana, 'exists', 1985071400000],
  ['who is said to be another', ana, { ...ana, isNamesake: true }, 1985071400001, 1985071400001],
  ['her twin', ana, { ...ana, name: 'Ana Maria' }, 1985071400001, 1985071400001],
  [
    'under her married name',
    ana,
    { ...ana, surname: 'Weber', maidenName: 'Müller' },
    'exists',
    1985071400000,
  ],
  ['with her number by now', ana, { ...ana, matricule: '1985071412341' }, 1985071412341, 1985071412341],
  ['the number of a removed card', { ...jean, isRemoved: true }, jean, 1985071412345, 1985071412345],
  ['a number of zeros', zeros, { ...zeros, name: 'Rui' }, 'exists', 0],
])('%s', (_, known, comes, ...expected) => {
  const here = testPractice();
  const colleague = addDoctor();
  const first = addPatient(here, known) as number;
  if (known.isRemoved) deletePatient(here, first);
  const outcomes = [here, colleague].map((at) => {
    // The row is passed as the card and again as the options, which is how `isNamesake` takes
    // effect.
    const answer = addPatient(at, comes, comes);
    if (typeof answer === 'object') return answer.error;
    const { matricule } = readCard(at.db, answer)!;
    // So that the colleague meets the first card only.
    at.db.run`DELETE FROM patients WHERE id = ${answer}`;
    return matricule;
  });
  // The order of the outcomes follows the last two columns of a row: first the doctor who has the
  // known card, then his colleague.
  expect(outcomes).toEqual(expected);
});

test('a corrected name and a new number reach the colleague who knows the person', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const unnumbered = { ...jean, matricule: '1985071400000', noMatricule: true, birthDate: '1985-07-15' };
  const id = addPatient(here, unnumbered) as number;
  // `writeCard` places the colleague's card directly, with a phone of its own that shows later
  // whether more than the changed field was copied.
  const theirs = writeCard(
    colleague.db,
    null,
    { ...unnumbered, phone: '4711' },
    { also: { updated_at: null } },
  );

  expect(updatePatient(here, id, { ...unnumbered, surname: 'Muller-Weber' })).toEqual({
    changes: 1,
    propagatedDoctors: [colleague.doctor],
    matriculePropagationFailures: [],
  });
  // Only the surname was changed, so the colleague's phone survives.
  expect(readCard(colleague.db, theirs)).toMatchObject({ surname: 'Muller-Weber', phone: '4711' });

  // The birth date sent along contradicts the number. The one in the number wins: 1985071412345
  // gives 1985-07-14, on both cards.
  updatePatient(here, id, { ...jean, noMatricule: false, birthDate: '1985-07-15' });
  const numbered = {
    matricule: 1985071412345,
    no_matricule: null,
    birth_date: '1985-07-14',
    surname: 'Müller',
  };
  expect(readCard(here.db, id)).toMatchObject(numbered);
  expect(readCard(colleague.db, theirs)).toMatchObject(numbered);

  // A removed card of the old number at a colleague who has the person under the new one already.
  writeCard(colleague.db, null, { ...jean, matricule: '1990010112345' });
  colleague.db.run`UPDATE patients SET deleted_at = datetime('now') WHERE id = ${theirs}`;
  expect(
    updatePatient(here, id, { matricule: '1990010112345' }, { confirmSameNumberOwner: true }),
  ).toMatchObject({
    propagatedDoctors: [],
    matriculePropagationFailures: [
      { code: colleague.doctor, error: 'dossier already uses 1990010112345: Müller Jean' },
    ],
  });
  updatePatient(here, id, { matricule: jean.matricule });
  // Removes the card that blocked the number, so that the next step starts with one live card at
  // the colleague.
  colleague.db.run`DELETE FROM patients WHERE id <> ${theirs}`;
  colleague.db.run`UPDATE patients SET deleted_at = NULL`;

  // What the colleague wrote later stays.
  writeCard(colleague.db, theirs, { city: 'Esch' }, { also: { edited_at: '2999-01-01 00:00:00' } });
  // The colleague's edit is dated far in the future and so is later than this change, which
  // therefore isn't passed on.
  expect(updatePatient(here, id, { city: 'Wiltz' })).toMatchObject({ propagatedDoctors: [] });
  expect(readCard(colleague.db, theirs)?.city).toBe('Esch');
});

test.each<[string, PatientCard, PatientCard]>([
  ['a made-up number', { matricule: '1985071400000', noMatricule: true }, { surname: 'Schmit' }],
  ['the national number of his mother', { matricule: '1990010112385' }, { name: 'Ana' }],
  ['a number of zeros', zeros, {}],
])('%s ties a card to nobody else at a colleague', (_, number, stranger) => {
  const here = testPractice();
  const colleague = addDoctor();
  const id = writeCard(here.db, null, { ...jean, ...number });
  const theirs = writeCard(colleague.db, null, { ...jean, ...number, ...stranger });
  // The whole row is kept for comparison, so a change to any column would show.
  const before = readCard(colleague.db, theirs);
  // Two ways to reach the wrong card: an edit under the shared number, then a change of that
  // number.
  updatePatient(here, id, { city: 'Wiltz' });
  updatePatient(here, id, { ...jean, noMatricule: false });
  expect(readCard(here.db, id)?.matricule).toBe(1985071412345);
  expect(readCard(colleague.db, theirs)).toEqual(before);
});

test('a change that failed at a colleague reaches him at the next start', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const id = writeCard(here.db, null, jean);
  const theirs = writeCard(colleague.db, null, jean, { also: { updated_at: null } });
  // Makes SQLite refuse writes on the colleague's connection, while reads still work.
  colleague.db.script('PRAGMA query_only = ON');
  expect(updatePatient(here, id, { ...jean, matricule: '1985071499999', surname: 'Weber' })).toMatchObject({
    matriculePropagationFailures: [{ code: colleague.doctor }],
  });
  colleague.db.script('PRAGMA query_only = OFF');
  // Does what a start of the program would do with changes left waiting; writing must be allowed
  // again before it.
  resumeOutboxes();
  expect(readCard(colleague.db, theirs)).toMatchObject({ matricule: 1985071499999, surname: 'Weber' });
});

test('a number that a colleague uses is refused for a stranger, asked about for a namesake', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const id = addPatient(here, { ...jean, matricule: '1985071400000', noMatricule: true }) as number;
  writeCard(colleague.db, null, jean);
  expect(updatePatient(here, id, { ...jean, name: 'Paul', surname: 'Schmit' })).toMatchObject({
    warning: 'sameNumberOwner',
  });
  expect(updatePatient(here, id, jean)).toMatchObject({ warning: 'sameNumberOwner', holders: [{}] });
  // A warning means that nothing was saved: the card still has its old number.
  expect(readCard(here.db, id)?.matricule).toBe(1985071400000);

  // The colleague has both numbers: the change would give two of his cards one.
  const stale = writeCard(colleague.db, null, { ...jean, matricule: '1985071400000' });
  const confirmed = { confirmSameNumberOwner: true };
  // Confirming answers the question about the owner, but can't override a real conflict between
  // two cards.
  expect(updatePatient(here, id, jean, confirmed)).toMatchObject({ error: 'exists' });
  colleague.db.run`DELETE FROM patients WHERE id = ${stale}`;
  expect(updatePatient(here, id, jean, confirmed)).toMatchObject({ changes: 1 });

  const other = addPatient(here, { ...jean, name: 'Paul', matricule: '1990010112345' }) as number;
  // The number is now held here and at the colleague, and both holders are reported, the own card
  // first.
  expect(updatePatient(here, other, { ...jean, name: 'Paul' })).toMatchObject({
    error: 'exists',
    conflicts: [{ patientId: id }, { doctorCode: colleague.doctor }],
  });
});

test('a valid number that is given up stays at the colleague, and so does his card', () => {
  const here = testPractice();
  const colleague = addDoctor();
  const numbered = { ...jean, matricule: '1893120105732' };
  const [id, theirs] = [here, colleague].map(({ db }) => writeCard(db, null, numbered)) as [number, number];
  const before = readCard(colleague.db, theirs);
  // The new number keeps the day 18931201 and takes counter 00000. It replaces the valid one here
  // only.
  updatePatient(here, id, { matricule: '', noMatricule: true, birthDate: '1893-12-01' });
  expect(readCard(here.db, id)).toMatchObject({ matricule: 1893120100000, no_matricule: 1 });
  expect(readCard(colleague.db, theirs)).toEqual(before);
});

test('a number of more than 13 digits is refused, since the database would round it', () => {
  const here = testPractice();
  // This number has 20 digits, while the largest integer of SQLite has 19. Unlike a conflict, such
  // input throws.
  expect(() => addPatient(here, { ...jean, matricule: '19850714123451234567' })).toThrow('invalid_input');
});

test('an installation for one doctor never takes itself for a colleague', () => {
  const here = testPractice();
  const colleague = addDoctor();
  expect(otherDoctors(here.doctor)).toEqual([{ doctor: colleague.doctor, db: colleague.db }]);
  setIsMulti(false);
  // Leaves a name stored under the other code, which must not count as a colleague once the
  // installation is for one doctor.
  setDoctorName('Former account', colleague.doctor);
  expect(otherDoctors(here.doctor)).toEqual([]);
});

test('what the agenda sends back leaves the kind of number and the finer fields alone', () => {
  const here = testPractice();
  const id = addPatient(here, { ...jean, matricule: '1985071400000', noMatricule: true }) as number;
  updatePatientFromMobileApp(here, id, { ...jean, matricule: '1985071400000', houseNumber: '', phone: '' });
  // The empty house number is ignored, but the empty phone clears the stored one.
  expect(readCard(here.db, id)).toMatchObject({ no_matricule: 1, house_number: '12', phone_clean: null });
});
