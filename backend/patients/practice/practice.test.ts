/*
 * Sets up two doctors of one practice, each with a database of his own, and checks what passes
 * between them. Cards are mostly written straight into the databases; the calling doctor then
 * searches, brings, edits or answers through dispatch, and the cards are read back. Most tests
 * turn on when two cards are one person's: number, name and birth date may settle it, and
 * otherwise an answer kept by 'answer-same-person' does. Times of editing are set by hand where
 * the newer card has to win. The last test is about pinned and recent patients.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { areOnePerson, personOf } from '#shared/patients/same-person.ts';
import { dispatch } from '../../app/dispatch.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import { setDoctorName, userDataFile } from '../../core/data/installation.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { type PatientCard, readCard, writeCard } from '../cards/card.ts';
import type { ShownCard } from '../cards/registration.ts';
import { seedDemo } from '../demo/demo.ts';
import { listPinnedPatients, pinPatient, unpinPatients } from '../search/recent-patients.ts';
import { jean } from '../testing.ts';
import { findKnownCard } from './take-card.ts';

/**
 * Every call is made as the doctor under `here`; the colleague is reached through the operations.
 * To call from the other side, a test swaps the two, as the demo test does. `Answer` is a mere
 * cast, so a wrong type shows up in the expectations and not before.
 */
function asked(practice: Record<'here' | 'colleague', TestDoctor>) {
  const caller = { window: 'w', address: null, doctor: practice.here.doctor, password: null };
  return <Answer>(name: string, input: object) => dispatch(name, input, caller) as Promise<Answer>;
}
interface Found {
  persons: { label: string; needsSync: boolean; localPatientId: number; bestRecord: { id: number } }[];
}

test('a person known to a colleague is found once, and brought here when chosen', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const find = async (q: string) => (await ask<Found>('search-practice-patients', { q })).persons;
  // Sets the time of editing by hand, so that the colleague's card is a month newer whatever the
  // clock says when the test runs.
  const at = (edited_at: string) => ({ also: { edited_at } });
  const mine = writeCard(here.db, null, { ...jean, email: '' }, at('2026-01-01 10:00:00'));
  const theirs = writeCard(
    colleague.db,
    null,
    { ...jean, surname: 'Muller', phone: '', email: 'jean@post.example', city: 'Wiltz', houseNumber: '' },
    at('2026-02-01 10:00:00'),
  );
  const anna = writeCard(colleague.db, null, { ...jean, name: 'Anna', matricule: '1990010112345' });

  // The surname is Müller here and Muller there, yet the two cards of Jean come back as one
  // person. His best record is the colleague's newer card, while localPatientId points to the one
  // here. Anna has no card here, hence null.
  expect(await find('müller')).toMatchObject([
    {
      label: expect.stringContaining('Anna'),
      needsSync: true,
      localPatientId: null,
      bestRecord: { id: anna },
    },
    {
      label: expect.stringContaining('Jean'),
      needsSync: true,
      localPatientId: mine,
      bestRecord: { id: theirs },
    },
  ]);
  const bring = (patientId: number) => ask('bring-patient', { fromDoctor: colleague.doctor, patientId });
  expect(await bring(theirs)).toEqual({ patientId: mine });
  // The address is taken whole. The telephone stays, and so does the name, of which nobody has said that it is his.
  expect(readCard(here.db, mine)).toMatchObject({
    ...{ surname: jean.surname, phone: jean.phone, email: 'jean@post.example' },
    ...{ city: 'Wiltz', house_number: null, edited_at: '2026-02-01 10:00:00' },
  });
  // Nobody here has Anna's number, so she gets a new card. It follows the single card of this
  // database, which makes its id `mine + 1`.
  expect(await bring(anna)).toEqual({ patientId: mine + 1 });
  // Both cards here now hold what the colleague's have, so a second search must not offer to bring
  // them again.
  expect((await find('müller')).map(({ needsSync }) => needsSync)).toEqual([false, false]);
});

test('a search says when a colleague may have further patients whom it fits', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const find = () => asked(practice)('search-practice-patients', { q: 'müller' });
  // Each card has a name and a number of its own, so none of them can be merged with another and
  // the count of cards is the count of persons.
  const add = (at: number) =>
    writeCard(practice.colleague.db, null, {
      ...jean,
      ...{ name: `Jean ${at}`, matricule: String(1985071400000 + at), noMatricule: true },
    });
  // The search asks each doctor for at most 25 cards. With 24 the answer is certainly complete;
  // with 25 it has reached the limit and counts as cut, although in this case nobody is left out.
  for (let at = 0; at < 24; at++) add(at);
  expect(await find()).toMatchObject({ isCut: false });
  add(24);
  expect(await find()).toMatchObject({ isCut: true });
});

test('strangers who share a made-up number, or have none, stay apart', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const ask = asked(practice);
  // Both pairs share a number across the doctors, but noMatricule marks it as no real one. The
  // names differ as well: Luc and Lucas, Rui and Ruias.
  const cards = { Luc: '1985071400000', Rui: '0' };
  for (const [name, matricule] of Object.entries(cards)) {
    writeCard(practice.here.db, null, { ...jean, name, matricule, noMatricule: true });
    writeCard(practice.colleague.db, null, { ...jean, name: `${name}as`, matricule, noMatricule: true });
  }
  const { persons } = await ask<Found>('search-practice-patients', { q: 'müller' });
  expect(persons).toHaveLength(4);
  // Looks for the longer name, because "Luc" would fit the label of either person.
  const stranger = persons.find(({ label }) => label.includes('Lucas'))!;
  const bring = { fromDoctor: practice.colleague.doctor, patientId: stranger.bestRecord.id };
  // He gets a number of his own here, and keeps his card when he is picked again.
  const { patientId } = await ask<{ patientId: number }>('bring-patient', bring);
  expect(readCard(practice.here.db, patientId)).toMatchObject({ name: 'Lucas', matricule: 1985071400001 });
  expect(await ask('bring-patient', bring)).toEqual({ patientId });
});

test('a baby under the number of his mother takes her card only when somebody has compared the two', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const at = (edited_at: string) => ({ also: { edited_at } });
  const mother = writeCard(here.db, null, { ...jean, name: 'Ana' }, at('2026-01-01 10:00:00'));
  const theirs = writeCard(colleague.db, null, jean, at('2026-02-01 10:00:00'));
  const bring = { fromDoctor: colleague.doctor, patientId: theirs };
  // The number is the same but the first names differ, so there are two lines. The mother's needs
  // no sync although the colleague's card is newer, for that card isn't taken to be hers.
  expect((await ask<Found>('search-practice-patients', { q: 'müller' })).persons).toMatchObject([
    { localPatientId: mother, needsSync: false },
    { localPatientId: null },
  ]);
  // A new card can't be added, since its number is in use here, and the existing one must not be
  // overwritten on the strength of the number alone. The call fails, and the next line checks that
  // it changed nothing.
  await expect(ask('bring-patient', bring)).rejects.toThrow('patient_number_taken');
  expect(readCard(here.db, mother)?.name).toBe('Ana');
  const other = { doctorCode: bring.fromDoctor, patientId: bring.patientId };
  await ask('answer-same-person', { patientId: mother, other, isSame: true });
  await ask('bring-patient', bring);
  // The answer lifts the doubt, and the colleague's card of February is newer than that of
  // January, so now even the first name is replaced.
  expect(readCard(here.db, mother)?.name).toBe('Jean');
});

// Runs in both directions, and once in capitals: ue and ü have to count as the same letter
// whichever doctor writes which.
test.each([
  ['Mueller', 'Müller'],
  ['Müller', 'MUELLER'],
])('%s is the card here of a colleague’s %s, who has the number', async (surname, written) => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  // Without a real number, name and birth date must do. The day is the one with which the
  // colleague's number begins: 19850714.
  const unnumbered = { matricule: '1985071400000', noMatricule: true, birthDate: '1985-07-14' };
  const patientId = writeCard(here.db, null, { ...jean, surname, ...unnumbered });
  const theirs = writeCard(colleague.db, null, { ...jean, surname: written });
  const wanted = { fromDoctor: colleague.doctor, patientId: theirs };
  expect(await asked(practice)('bring-patient', wanted)).toEqual({ patientId });
});

test('of two namesakes born on one day, the one whom somebody names gets the colleague’s number', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  // Two cards that agree in all but their made-up numbers, so nothing on them tells which of the
  // two the colleague means.
  const [first, second] = ['1985071400000', '1985071400001'].map((matricule) =>
    writeCard(here.db, null, { ...jean, matricule, noMatricule: true, birthDate: '1985-07-14' }),
  );
  const theirs = writeCard(colleague.db, null, jean);
  const bring = () => ask('bring-patient', { fromDoctor: colleague.doctor, patientId: theirs });
  // The error carries the card in question, so that the user can be asked about it. After a no to
  // the first, the same call asks about the second; only a yes lets it through.
  await expect(bring()).rejects.toMatchObject({ code: 'same_person_unknown', detail: { patientId: first } });
  const other = { doctorCode: colleague.doctor, patientId: theirs };
  await ask('answer-same-person', { patientId: first, other, isSame: false });
  await expect(bring()).rejects.toMatchObject({ code: 'same_person_unknown', detail: { patientId: second } });
  await ask('answer-same-person', { patientId: second, other, isSame: true });
  expect(await bring()).toEqual({ patientId: second });
  // The made-up number gives way to the real one. It is written as text but read back as a number,
  // hence the conversion.
  expect(readCard(here.db, second!)?.matricule).toBe(Number(jean.matricule));
});

test('two cards are found as one person once somebody has said that they are', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const patientId = writeCard(here.db, null, { ...jean, name: 'Hans' });
  // Name, number and birth date all differ from the card here, so whatever joins the two later can
  // come from the answer alone.
  const theirs = { ...jean, matricule: '1986010100000', noMatricule: true, birthDate: '1986-01-01' };
  const other = { doctorCode: colleague.doctor, patientId: writeCard(colleague.db, null, theirs) };
  const find = async () => (await ask<Found>('search-practice-patients', { q: 'müller' })).persons;
  expect(await find()).toHaveLength(2);
  await ask('answer-same-person', { patientId, other, isSame: true });
  expect(await find()).toMatchObject([{ localPatientId: patientId }]);
  const cards = [{ doctorCode: here.doctor, patientId }, other];
  // The cards come back in the order in which they were asked for, so the own one is first. What
  // was answered has to be recognisable from the two cards themselves, as areOnePerson gets
  // nothing else.
  const [own, colleagues] = await ask<{ card: ShownCard }[]>('get-practice-cards', { cards });
  expect(areOnePerson(own!.card, colleagues!.card)).toBe(true);
  const bring = { fromDoctor: other.doctorCode, patientId: other.patientId };
  expect(await ask('bring-patient', bring)).toEqual({ patientId });
});

const marie = {
  ...jean,
  name: 'Marie',
  matricule: withCheckDigits('19850714123'),
  updatedAt: '2026-01-01 10:00:00',
};
/**
 * A second valid number, for a child: it begins with 2026 where Marie's begins with 1985.
 */
const number = withCheckDigits('20260301123');

// Each row gives what differs on the card here, the edit made to it, and what becomes of the
// colleague's card: the edit is copied, held back with a question, or held back without one. A
// differing first name such as Marie Claire leaves room for doubt, as does a new number under the
// same name; Luc with a number of his own is plainly somebody else.
test.each<[string, PatientCard, PatientCard, 'propagated' | 'doubtful' | 'none']>([
  ['a new phone', {}, { phone: '4711' }, 'propagated'],
  ['a new surname', {}, { surname: 'Weber' }, 'propagated'],
  ['a corrected first name', {}, { name: 'Maria' }, 'propagated'],
  ['her daughter’s phone', { name: 'Marie Claire' }, { phone: '4711' }, 'doubtful'],
  ['her daughter’s own number', { name: 'Marie Claire' }, { matricule: number }, 'doubtful'],
  ['the own number of a daughter of her name', {}, { matricule: number }, 'doubtful'],
  ['her son’s own number', { name: 'Luc' }, { matricule: number }, 'none'],
])('a mother’s card at a colleague after %s under her number', async (_, own, change, outcome) => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const patientId = writeCard(here.db, null, { ...marie, ...own });
  const mother = writeCard(colleague.db, null, marie, { also: { updated_at: '2026-01-01 10:00:00' } });
  const before = readCard(colleague.db, mother);
  // Called again further down with the same change, to see whether the question is asked a second
  // time.
  const save = () =>
    ask<{ matriculePropagationFailures: { doubtful?: { edit: object } }[] }>('update-patient', {
      id: patientId,
      ...change,
    });

  const { matriculePropagationFailures: failures } = await save();
  if (outcome === 'propagated') return expect(readCard(colleague.db, mother)).toMatchObject(change);
  expect(readCard(colleague.db, mother)).toEqual(before);
  // The expected list has to fit in length too, so for 'none' there must be no failure at all.
  expect(failures).toMatchObject(outcome === 'doubtful' ? [{ doubtful: { patientId: mother } }] : []);
  if (outcome === 'none') return;

  const other = { doctorCode: colleague.doctor, patientId: mother };
  await ask('answer-same-person', { patientId, other, isSame: false });
  // The no is remembered: the same edit now passes without a question and still leaves the
  // mother's card alone.
  expect((await save()).matriculePropagationFailures).toEqual([]);
  expect(readCard(colleague.db, mother)).toEqual(before);
  // Taken from the first save, because the second reported nothing. The edit is handed back with
  // the answer, so that it can be copied after all.
  const { edit } = failures[0]!.doubtful!;
  await ask('answer-same-person', { patientId, other, isSame: true, isChangeCopied: true, edit });
  // Just the edited field arrives. The first name stays Marie even where the card here says Marie
  // Claire, since the edit didn't touch it.
  expect(readCard(colleague.db, mother)).toMatchObject({
    name: 'Marie',
    phone: change.phone ?? marie.phone,
    matricule: Number(change.matricule ?? marie.matricule),
  });
});

// Each row gives what differs at the colleague, the edit made here, and what his card must then
// hold. Fields that weren't edited stay as he has them, so Esch survives a new telephone. Street
// and town go together, so there a new street replaces Esch as well. An emptied telephone is
// removed there if it is the same one, however it is written, but 4711 is another and stays.
test.each<[string, PatientCard, PatientCard, PatientCard]>([
  [
    'a new telephone leaves the newer address',
    { city: 'Esch' },
    { phone: '4711' },
    { phone: '4711', city: 'Esch' },
  ],
  ['an emptied telephone is emptied', {}, { phone: '' }, { phone: null }],
  [
    'an emptied telephone goes also where it is written otherwise',
    { phone: '621123456, 00352 26 12 34' },
    { phone: '' },
    { phone: null },
  ],
  ['an emptied telephone leaves another one', { phone: '4711' }, { phone: '' }, { phone: '4711' }],
  [
    'a new street comes with its town',
    { city: 'Esch' },
    { address: 'rue Haute' },
    { address: 'rue Haute', city: jean.city! },
  ],
])('an edit takes along what it changed: %s', async (_, theirs, change, expected) => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const id = writeCard(practice.here.db, null, jean);
  const other = writeCard(practice.colleague.db, null, { ...jean, ...theirs });
  await asked(practice)('update-patient', { id, ...change });
  expect(readCard(practice.colleague.db, other)).toMatchObject(expected);
});

test('a deleted patient comes back with his record, whichever way he is entered again', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const id = writeCard(here.db, null, jean);
  const theirs = writeCard(colleague.db, null, jean);
  // Gives the card a record, so that it matters whether the patient returns under his old id or
  // under a new one.
  await ask('add-memo', { patientId: id, text: 'Allergie' });
  const remove = () => ask('delete-patient', { id });

  await remove();
  // Bringing the colleague's card revives the deleted one: the old id comes back and not that of a
  // fresh card.
  expect(await ask('bring-patient', { fromDoctor: colleague.doctor, patientId: theirs })).toEqual({
    patientId: id,
  });
  await remove();
  // Typing the patient in again doesn't answer with a new id either, but points to the deleted
  // card as the same person's.
  const added = await ask<{ conflicts: object[] }>('create-patient', jean);
  expect(added.conflicts).toMatchObject([{ patientId: id, deleted: true, isSame: true }]);

  // Entered anew by an earlier version.
  here.db.run`UPDATE deleted_patients SET edited_at = '2026-01-01 10:00:00'`;
  const today = { ...jean, email: 'jean@post.example', city: 'Wiltz' };
  // Written straight into the database, past the conflict that 'create-patient' has just reported.
  // The number is now held by a newer card while the older one is deleted.
  const holderId = writeCard(here.db, null, today, { also: { edited_at: '2026-02-01 10:00:00' } });
  expect(await ask('restore-patient', { id })).toEqual({ error: 'matriculeExists', sameId: holderId });
  // The deleted card's id survives, the one under which the memo was entered, and takes over the
  // newer e-mail address and town. The other card is gone afterwards.
  expect(await ask('restore-and-merge-patient', { id, holderId })).toEqual({ patientId: id });
  expect(readCard(here.db, id)).toMatchObject({
    matricule: Number(jean.matricule),
    email: 'jean@post.example',
    city: 'Wiltz',
  });
  expect(readCard(here.db, holderId)).toBeUndefined();
  // The merged card has no record, and its number isn't the person's.
  await remove();
  // With the memo marked as deleted too and the owner of the number confirmed, the same input that
  // led to a conflict above now yields a plain id.
  here.db.run`UPDATE patient_memos SET deleted_at = datetime('now')`;
  const confirmed = { ...jean, confirmSameNumberOwner: true };
  expect(await ask('create-patient', confirmed)).toEqual(expect.any(Number));
});

test('in the demo, whoever is chosen at another doctor keeps all that his cards held', async () => {
  const doctors = [testPractice(), addDoctor(), addDoctor()] as const;
  const [here, colleague, dietitian] = doctors;
  // The loop has no body because seedDemo does its work step by step while it is iterated; without
  // running it to the end the databases would stay incomplete.
  for (const _ of seedDemo({ doctors: [here, colleague], dietitian } as unknown as DemoPractice));
  const cardsOf = ({ db }: TestDoctor) => db.all<{ id: number }>`SELECT id FROM patients ORDER BY id`;
  let met = 0;
  for (const [to, from] of [
    [here, colleague],
    [colleague, here],
  ] as const) {
    const ask = asked({ here: to, colleague: from });
    for (const { id } of cardsOf(from)) {
      // Looked up before the card is brought, so `card` still shows what was held until then.
      // Anything short of the verdict 'same' is passed over.
      const known = findKnownCard(to.db, personOf(readCard(from.db, id)!));
      if (known?.verdict !== 'same') continue;
      const { card } = known;
      const { patientId } = await ask<{ patientId: number }>('bring-patient', {
        fromDoctor: from.doctor,
        patientId: id,
      });
      const after = readCard(to.db, patientId)!;
      // Empty fields are left out, as the other card may fill them, and so are the times, whose
      // names end in _at and which may change with the writing.
      const held = Object.entries(card).filter(([key, value]) => value && !/_at$/.test(key));
      expect({ ...after }).toMatchObject(Object.fromEntries(held));
      met++;
    }
  }
  // Guards against a test that passes because hardly any card was matched and compared.
  expect(met).toBeGreaterThan(150);
});

test('pinned and recent patients keep their order, each once', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here } = practice;
  const ask = asked(practice);
  const ids = ['Luc', 'Eva'].map((name, index) =>
    writeCard(here.db, null, { ...jean, name, matricule: `198507141234${index}` }),
  ) as [number, number];
  // Eva is pinned twice but must be listed once.
  for (const id of [ids[1], ids[0], ids[1]]) pinPatient(here, id);
  expect(listPinnedPatients(here.db).map(({ patient_name }) => patient_name)).toEqual(['Eva', 'Luc']);
  unpinPatients(here, ids[1]);
  expect(listPinnedPatients(here.db)).toHaveLength(1);
  // Without an id, all pins of the doctor are removed.
  unpinPatients(here);
  expect(listPinnedPatients(here.db)).toEqual([]);

  const open = (patientId: number, patientName: string) =>
    ask('add-recent-patient', { patientId, patientName });
  // Has to go through even before the doctor has been given a name and the desktop its encryption.
  await open(1, 'Unknown doctor');
  setDoctorName('Dr Weber', here.doctor);
  // Base64 stands in for real encryption. It suffices to show below that names don't reach the
  // disk in plain text.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop);
  // Broken off in the middle, like a file whose writing was interrupted. The next patient opened
  // must start a new list instead of failing.
  writeFileSync(userDataFile('recentPatients.json'), '[{"patientId": 1');
  for (const [id, name] of [
    [1, 'Luc'],
    [2, 'Eva'],
    [1, 'Luc'],
  ] as const)
    await open(id, name);
  // The latest comes first, and Luc, opened before and after Eva, has moved to the front without
  // leaving a second entry.
  expect(await ask('get-recent-patients', {})).toMatchObject([
    { patientName: 'Luc', doctorName: 'Dr Weber' },
    { patientName: 'Eva' },
  ]);
  expect(readFileSync(userDataFile('recentPatients.json'), 'utf8')).not.toContain('Luc');
  // Valid JSON this time, but a string that doesn't open into a list. Again the list starts
  // afresh, with Eva alone.
  writeFileSync(userDataFile('recentPatients.json'), JSON.stringify('sealed elsewhere'));
  await open(2, 'Eva');
  expect(await ask('get-recent-patients', {})).toMatchObject([{ patientName: 'Eva' }]);
});
