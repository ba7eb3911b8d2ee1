/*
 * Checks what the review proposes for each person of an export: attach him to a patient, join him
 * to another exported card, make him new, leave him behind, or ask, which is a proposal of null.
 * Most cases fill a practice database, by direct inserts, added patients or an earlier import, and
 * then send cards through the survey and the planner with the helper below. Two cases stop at the
 * survey and look at what it counts and leaves out. Several cases run an import first and then
 * plan the same references again, to see whether people are recognised.
 */
import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { pairs } from '#shared/patients/same-person.fixture.ts';
import { testPractice } from '../../app/testing.ts';
import { Database, sql } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { mergePatients } from '../../patients/cards/merge.ts';
import { addPatient, movePatientToDeleted, type PatientCard, readCard } from '../../patients/patients.ts';
import { difficultPractice, type TestCard } from '../../patients/testing-people.ts';
import { runImport } from '../run/run.ts';
import { planOf, testTools } from '../run/testing.ts';
import type { ImportChoices, ImportSource, SourcePerson } from '../source.ts';
import { everything } from '../testing.ts';
import { planPeople } from './plan-people.ts';
import { readPersonPlans, startPlan } from './plan-store.ts';
import type { ImportRequest } from './request.ts';
import { surveyExport } from './survey.ts';

/**
 * Runs survey and planning for the given cards and returns one stored plan for each person, in the
 * order of the cards. The last two lists go by the same index as the cards; a missing entry counts
 * as null.
 */
function planFor(
  doctor: string,
  cards: readonly PatientCard[],
  mode: ImportRequest['mode'] = 'add',
  lastRecords: readonly string[] = [],
  writtenBirthDates: readonly (string | null)[] = [],
) {
  // The index serves as reference. A second call with the same cards therefore repeats the
  // references, which the tests about later imports rely on.
  const people = cards.map(
    (card, index): SourcePerson => ({
      reference: String(index),
      ownerId: null,
      isOwn: true,
      isDeleted: false,
      card,
      counts: { records: 0, documents: 0, invoices: 0 },
      lastRecordAt: lastRecords[index] ?? null,
      writtenBirthDate: writtenBirthDates[index] ?? null,
    }),
  );
  // Only what these tests need of a source: the same people whatever the choices, and no records.
  const source = { key: 'test', people: () => people, records: () => [] } as unknown as ImportSource;
  const request = {
    mode,
    cards: 'complete',
    doctors: [{ doctor, ownerIds: [] }],
  } as unknown as ImportRequest;
  const found = { path: '', form: '', missing: [] };
  const staged = { db: new Database(':memory:'), source, found, owners: [], problems: [] };
  // The order matters: the survey gets the empty staging database first, then the plan is started
  // in it, and only then are the people planned.
  surveyExport(staged, source, [everything], () => {});
  startPlan(staged.db, request, []);
  // Sorted as numbers, because as text reference 10 would come before 2 and the plans would no
  // longer line up with the cards.
  return inPieces(() => planPeople(staged, request)).then(() =>
    readPersonPlans(staged.db, sql`1`, 100_000).sort(
      (one, other) => Number(one.person.reference) - Number(other.person.reference),
    ),
  );
}

test('a deleted card comes with what is left on it, and stays behind without anything', () => {
  const card = { name: 'Léa', surname: 'Faber', matricule: '1985071412345' } as PatientCard;
  const people = ['empty', 'with notes'].map((reference) => ({ reference, card, isDeleted: true }));
  // Both cards are deleted and carry the same number; only the records, chosen by reference, tell
  // them apart.
  const source = {
    people: () => people,
    records: (_: unknown, { reference }: SourcePerson) =>
      reference === 'empty'
        ? []
        : [{ kind: 'memo', at: '2020-01-01 00:00:00', reference: 'm', text: 'Notes' }],
  } as unknown as ImportSource;
  const staged = { db: new Database(':memory:'), found: { path: '', form: '', missing: [] } };
  // The card with a memo counts as a patient, the empty one is listed by its number under the
  // reason for staying behind.
  expect(surveyExport(staged, source, [everything], () => {})).toMatchObject({
    counts: { patients: 1, memos: 1 },
    leftOut: { records: [{ because: 'deleted-card', what: '1985071412345' }] },
  });
});

test('the review names what stays behind because its doctor wasn’t chosen', () => {
  // Each person has an owner, or none, and a number of records written by doctor a and by doctor
  // b.
  const people = [
    { ownerId: 'a', written: { a: 3, b: 2 } },
    { ownerId: 'b', written: { a: 0, b: 5 } },
    { ownerId: null, written: { a: 0, b: 1 } },
  ].map(({ written, ...person }, index) => ({ ...person, written, reference: String(index), card: {} }));
  // With owners chosen, the source gives only the patients of a, with what a has written. Without
  // owners it gives everybody with all records, and the difference between the two is what stays
  // behind.
  const source = {
    people: (_: unknown, { ownerIds }: ImportChoices) =>
      people.flatMap(({ written: { a, b }, ...person }) => {
        // For the first person this is 3 with owners chosen and 3 + 2 = 5 without.
        const counts = { records: ownerIds.length ? a : a + b, documents: 0, invoices: 0 };
        return ownerIds.length && person.ownerId !== 'a' ? [] : { ...person, isOwn: true, counts };
      }),
    records: () => [],
    ownChoices: {},
  } as unknown as ImportSource;
  const leftOutOf = (choices: Partial<ImportChoices>) => {
    const staged = { db: new Database(':memory:'), found: { path: '', form: '', missing: [] } };
    return surveyExport(staged, source, [{ ...everything, ...choices }], () => {}).leftOut;
  };
  // Without chosen owners there is nothing to compare, so nothing is reported.
  expect(leftOutOf({}).counts).toEqual({});
  // The first person leaves 5 - 3 = 2 records behind. The third has no owner and counts as
  // nobody's patient. The second belongs to b, who wasn't chosen, and is passed over in silence.
  expect(leftOutOf({ ownerIds: ['a'] }).counts).toEqual({ 'written-by-others': 2, 'patient-of-nobody': 1 });
  // When a practice moves in, the second and the third person are both reported, whether they have
  // an owner or not.
  expect(leftOutOf({ ownerIds: ['a'], practice: [['a']] }).counts).toEqual({
    'written-by-others': 2,
    'patient-of-others': 2,
  });
  // Thousands of records are one line for each patient.
  people[0]!.written.b = 3000;
  // The fake source reads the numbers at each call, so the change counts: 3003 - 3 = 3000. The
  // second line is the patient of nobody.
  expect(leftOutOf({ ownerIds: ['a'] }).records).toMatchObject([{ count: 3000 }, {}]);
});

// The made-up cards know which person they really describe. Those of doctor 0 become the patients
// here, those of doctor 1 are the export, and the truth is used only to judge the plans.
test('of a difficult practice nobody becomes somebody else, and each new patient gets a number of his own', async () => {
  const { db, doctor } = testPractice();
  const cards = difficultPractice({ doctors: 2, cards: 3000 });
  const here = cards.filter((each) => each.doctor === 0);
  const exported = cards.filter((each) => each.doctor === 1);
  // Leads from the id of a stored patient back to his test card, and so to the real person.
  const idOf = new Map<number, TestCard>();
  for (const each of here) {
    const { matricule, noMatricule, birthDate = null, surname, maidenName = null, name, phone } = each.card;
    const { id } =
      db.run`INSERT INTO patients (uuid, title, address, matricule, no_matricule, birth_date, surname, maiden_name, name, phone)
      VALUES (make_uuid(), '', '', ${matricule}, ${noMatricule ? 1 : null}, ${birthDate}, ${surname}, ${maidenName}, ${name}, ${phone})`;
    idOf.set(id, each);
  }

  const plans = await planFor(
    doctor,
    exported.map(({ card }) => card),
  );

  expect(plans).toHaveLength(exported.length);
  const personOf = (reference: string) => exported[Number(reference)]!.person;
  // Wrong is an attachment to a patient who is somebody else, or a join with the exported card of
  // somebody else. A question or a new patient isn't counted here.
  const wrong = plans.filter(({ person, proposal }) => {
    const truth = personOf(person.reference);
    if (proposal?.kind === 'attach') return idOf.get(proposal.patientId)!.person !== truth;
    return proposal?.kind === 'join' && personOf(proposal.reference) !== truth;
  });
  expect(wrong).toEqual([]);
  // New numbers must differ among themselves and from those of the patients already here.
  const numbers = plans.flatMap(({ proposal }) => (proposal?.kind === 'new' ? proposal.card.matricule! : []));
  expect(new Set(numbers).size).toBe(numbers.length);
  expect(numbers.filter((number) => db.value`SELECT 1 FROM patients WHERE matricule = ${number}`)).toEqual(
    [],
  );
  // Without this limit a planner that asks about everybody would pass the checks above.
  const asked = plans.filter(({ proposal }) => !proposal);
  expect(asked.length).toBeLessThan(plans.length / 8);
});

// Each row has a title, the patient stored here, the exported card, and the expected proposal,
// where null stands for a question. The newborn's number is made of his birth date and the first
// free counter: 2020-02-03 gives 20200203 and 00000. In the last row the stored phone stays out of
// the expected changes, because only the email is lacking.
test.each<[string, PatientCard, PatientCard, object | null]>([
  [
    'a newborn under the number of the mother becomes a patient with a number of his own',
    { surname: 'Weber', name: 'Anna', matricule: '1985031512378' },
    { surname: 'Weber', name: 'Luc', matricule: '1985031512378', birthDate: '2020-02-03' },
    { kind: 'new', card: { matricule: '2020020300000', noMatricule: true } },
  ],
  [
    'a namesake without birth date and number is asked about',
    {
      surname: 'Weber',
      name: 'Anna',
      matricule: '1985031500000',
      noMatricule: true,
      birthDate: '1985-03-15',
    },
    { surname: 'Weber', name: 'Anna', matricule: '' },
    null,
  ],
  [
    'a patient of the same number and names gets what his card lacks',
    { surname: 'Weber', name: 'Anna', matricule: '1985031512378', phone: '26 10 10' },
    { surname: 'Weber', name: 'Anna', matricule: '1985031512378', phone: '1', email: 'anna@weber.lu' },
    { kind: 'attach', changes: { email: 'anna@weber.lu' } },
  ],
])('%s', async (_, stored, incoming, expected) => {
  // The row is inserted directly, so that the card is stored exactly as the table gives it.
  const { db, doctor } = testPractice();
  db.run`INSERT INTO patients (title, address, matricule, no_matricule, birth_date, surname, name, phone)
    VALUES ('', '', ${stored.matricule}, ${stored.noMatricule ? 1 : null}, ${stored.birthDate}, ${stored.surname}, ${stored.name}, ${stored.phone})`;
  // Makes sure that the patient can be read at all; otherwise a missing patient could look like a
  // planning result.
  expect(readCard(db, 1)).toBeDefined();
  const [plan] = await planFor(doctor, [incoming]);
  if (expected) expect(plan!.proposal).toMatchObject(expected);
  else expect(plan!.proposal).toBeNull();
});

test.each(pairs)('$title: the outcome is "$import"', async (pair) => {
  const here = testPractice();
  addPatient(here, { ...pair.card, address: '' } as PatientCard);
  const [plan] = await planFor(here.doctor, [pair.given as PatientCard]);
  // A question has no proposal, so its kind is undefined. The word "asks" of the shared pairs is
  // translated to that.
  const kind = { same: 'attach', asks: undefined, new: 'new' }[pair.import];
  expect(plan!.proposal?.kind).toBe(kind);
  // The stored patient is a candidate when he is attached as well as when somebody is asked; a new
  // patient has none.
  expect(plan!.candidates).toEqual(kind === 'new' ? [] : [{ patientId: 1, isRemoved: false }]);
});

// Patient 1 is the child with his own number, patient 2 the mother. The export has her twice, as
// Anne and as Anne Marie, and the child under her number.
test('the question about a child under his mother’s number offers his own card here too', async () => {
  const here = testPractice();
  const number = withCheckDigits('19850315123');
  const child = { surname: 'Weber', name: 'Luc', matricule: withCheckDigits('20200203123') };
  const anneMarie = { surname: 'Weber', name: 'Anne Marie', matricule: number };
  for (const card of [child, anneMarie]) addPatient(here, card);
  const mother = { ...anneMarie, name: 'Anne' };
  const plans = await planFor(here.doctor, [mother, { ...child, matricule: number }, anneMarie]);
  // The child could be patient 1 or belong to another card of the export, and which card that is
  // stays open here. Anne Marie matches patient 2 in full. The outcome for Anne isn't checked.
  expect(plans.slice(1)).toMatchObject([
    { proposal: null, candidates: [{ patientId: 1 }, { reference: expect.any(String) }] },
    { proposal: { kind: 'attach', patientId: 2 } },
  ]);
});

// The card comes with reference 0 both times, first by the import and then in the plan, so that
// the removed patient can be recognised.
test('a patient who came with an earlier import and was removed here stays behind, unless everything is replaced', async () => {
  const here = testPractice();
  const card = { surname: 'Weber', name: 'Anna', matricule: '1985031512378' };
  await runImport(planOf(here.doctor, [{ reference: '0', card }]), testTools());
  movePatientToDeleted(here, 1);
  const [plan] = await planFor(here.doctor, [card]);
  expect(plan!.proposal).toEqual({ kind: 'leave', because: 'removed' });
  // Replacing makes him a new patient again, and he keeps his real number.
  const [replacing] = await planFor(here.doctor, [card], 'replace');
  expect(replacing!.proposal).toMatchObject({ kind: 'new', card: { matricule: card.matricule } });
});

// All five come with a first import, then their cards are changed here, and the unchanged export
// is planned once more.
test('a card that was corrected or merged here since it came stays the same patient in the next import', async () => {
  const { doctor, db } = testPractice();
  const cards: PatientCard[] = [
    { surname: 'Weber', name: 'Anna', birthDate: '1980-03-07' },
    { surname: 'Klein', name: 'Rosa', matricule: withCheckDigits('19751130456') },
    { surname: 'Faber', name: 'Léa', birthDate: '1990-05-06' },
    { surname: 'Faber-Roth', name: 'Léa', phone: '621 123 456' },
    { surname: 'Thill', name: 'Jos', birthDate: '1960-01-02' },
  ];
  // Cards without a number get a made-up one that differs by index, from 9700010110000 on, since
  // here the decision is given directly instead of by the planner.
  const people = cards.map((card, index) => ({
    reference: String(index),
    card,
    decision: {
      kind: 'new' as const,
      card: card.matricule ? card : { ...card, matricule: `97000101${10_000 + index}`, noMatricule: true },
    },
  }));
  await runImport(planOf(doctor, people), testTools());
  const idOf = (surname: string) => db.value<number>`SELECT id FROM patients WHERE surname = ${surname}`!;
  const [anna, rosa, lea, married, jos] = cards.map(({ surname }) => idOf(surname!));
  // The corrections touch just what people are usually compared by: Anna gets another birth date,
  // Rosa another number, with 3 November in place of 30 November.
  db.run`UPDATE patients SET birth_date = '1980-03-17' WHERE id = ${anna}`;
  db.run`UPDATE patients SET matricule = ${withCheckDigits('19751103456')} WHERE id = ${rosa}`;
  mergePatients({ doctor, db }, lea!, married!);
  // Which of the two cards survives the merge is left to the merge; the one that can still be read
  // is taken as the remaining patient.
  const left = readCard(db, lea!) ? lea : married;
  // Somebody has written another person on the card: nobody can tell.
  db.run`UPDATE patients SET surname = 'Ries', name = 'Pol', birth_date = '1999-09-09' WHERE id = ${jos}`;
  // Shortens each plan to the id of the patient, to the kind of proposal if it names no patient,
  // or to null for a question. The changes are laid over every exported card.
  const outcomes = async (changes = {}) =>
    (
      await planFor(
        doctor,
        cards.map((card) => ({ ...card, ...changes })),
      )
    ).map(({ proposal }) => proposal && ('patientId' in proposal ? proposal.patientId : proposal.kind));
  // Both cards of the merged patient lead to the one that is left. Jos is asked about, because his
  // card now bears another name and birth date.
  expect(await outcomes()).toEqual([anna, rosa, left, left, null]);
  // Changed in both programs.
  expect((await outcomes({ phone: '691 000 111' })).slice(0, 2)).toEqual([null, null]);
});

// The first import joins the second card to the first. If both were attached to patient 1 next
// time, the phone of the second could replace that of the first.
test('two cards of one patient stay together in the next import, so that the worse one overwrites nothing', async () => {
  const { doctor } = testPractice();
  const card = { surname: 'Weber', name: 'Anna', matricule: withCheckDigits('19850315123') };
  const cards = ['621 111 111', '621 222 222'].map((phone) => ({ ...card, phone }));
  const people = cards.map((each, index) => ({ reference: String(index), card: each }));
  const joined = { ...people[1]!, decision: { kind: 'join', reference: '0' } as const };
  await runImport(planOf(doctor, [people[0]!, joined]), testTools());
  const plans = await planFor(doctor, cards);
  // Only the first card is attached; the second follows it by reference, as it did in the earlier
  // import.
  expect(plans.map(({ proposal }) => proposal)).toMatchObject([
    { kind: 'attach', patientId: 1 },
    { kind: 'join', reference: '0' },
  ]);
});

// Carole and two cards of Luc share one number made from her birth date.
test('a child under his mother’s number is asked about, and she keeps it, whoever came last', async () => {
  const { doctor } = testPractice();
  const number = withCheckDigits('19850315123');
  const cards: PatientCard[] = [
    { surname: 'Weber', name: 'Carole', matricule: number },
    { surname: 'Weber', name: 'Luc', matricule: number },
    { surname: 'Weber', name: 'Luc', matricule: number },
  ];
  // The child has the newest record and the mother the oldest, so a rule that gives the number to
  // the latest would fail here.
  const lastRecords = ['2020-01-01', '2024-01-01', '2023-01-01'];
  const [mother, child, second] = await planFor(doctor, cards, 'add', lastRecords);
  expect(mother!.proposal).toMatchObject({ kind: 'new', card: { matricule: number } });
  // No birth date is known for him, so the number offered for a new card starts with 99999999,
  // followed by the first counter. His mother is the candidate, as reference 0.
  expect(child).toMatchObject({
    proposal: null,
    candidates: [{ reference: '0' }],
    asNew: { matricule: '9999999900000', noMatricule: true, birthDate: null },
  });
  // The second card has the same names and number as the first Luc, and shares his outcome instead
  // of raising a second question.
  expect(second!.proposal).toEqual({ kind: 'join', reference: '1' });

  // He came alone, and an earlier version has noted him with the birth date of the number. He was corrected here since.
  const noted = { ...cards[1]!, birthDate: '1985-03-15' };
  // The exported card says 1985-03-15, which is his mother's date, while the card made of it here
  // has 2020-02-03.
  const asNew = { ...child!.asNew, birthDate: '2020-02-03' };
  const decision = { kind: 'new', card: asNew } as const;
  await runImport(planOf(doctor, [{ reference: '1', card: noted, decision }]), testTools());
  const [her, him] = await planFor(doctor, cards.slice(0, 2), 'add', lastRecords);
  expect(her!.proposal).toMatchObject({ kind: 'new', card: { matricule: number } });
  // He is recognised by his earlier import despite the different dates, and nothing on his card is
  // changed. He is patient 1 because he alone was imported.
  expect(him!.proposal).toEqual({ kind: 'attach', patientId: 1, seen: expect.any(String), changes: {} });
});

// The written birth date comes with the person, apart from his card, and may contradict the date
// on the card and in the number.
test('who stands under a relative’s number gets his own birth date or none, but a mistyped one doesn’t cost a number', async () => {
  const { doctor } = testPractice();
  const [leas, annas] = [withCheckDigits('20090315123'), withCheckDigits('19850701123')];
  const weber = (name: string): PatientCard => ({
    ...{ surname: 'Weber', name, matricule: leas, birthDate: '2009-03-15' },
  });
  const anna = { surname: 'Klein', name: 'Anna', matricule: annas, birthDate: '1985-07-01' };
  // Tom and Ben stand under Léa's number and have newer records than she does. Her second card and
  // Anna's have a written date that differs from the number only by a slip.
  const exported: [card: PatientCard, lastRecord: string, written: string | null][] = [
    [weber('Tom'), '2026-01-01', '2021-05-05'],
    [weber('Ben'), '2025-01-01', null],
    [weber('Léa'), '2020-01-01', '2009-03-15'],
    [weber('Léa'), '2019-01-01', '2009-05-13'],
    [anna, '2026-01-01', '1985-01-07'],
  ];
  const plans = await planFor(
    doctor,
    exported.map(([card]) => card),
    'add',
    exported.map(([, lastRecord]) => lastRecord),
    exported.map(([, , written]) => written),
  );
  // Tom's written date gives him 20210505 and 00000. Ben has no date of his own, so he is asked
  // about, with Léa as candidate. Léa's written date agrees with the number and she keeps it; her
  // other card joins her although 13 May is written there. Anna keeps number and birth date,
  // although 7 January stands in place of 1 July.
  expect(plans).toMatchObject([
    { proposal: { kind: 'new', card: { matricule: '2021050500000', birthDate: '2021-05-05' } } },
    { proposal: null, candidates: [{ reference: '2' }], asNew: { birthDate: null, noMatricule: true } },
    { proposal: { kind: 'new', card: { matricule: leas, birthDate: '2009-03-15' } } },
    { proposal: { kind: 'join', reference: '2' } },
    { proposal: { kind: 'new', card: { matricule: annas, birthDate: '1985-07-01' } } },
  ]);
});
