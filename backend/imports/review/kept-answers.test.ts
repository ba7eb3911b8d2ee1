/*
 * Drives whole reviews through the operations of a test practice, with a written sample export, to
 * see which earlier answers a new review takes over. Each review plans the people again, so
 * questions are listed anew and compared by name and choice. The first test follows one set of
 * answers through reloading, running, undoing, ageing and damage to their file; the second changes
 * the patients between two reviews. The steps depend on their order, since each starts from the
 * state that the last one left.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { insertImportedPatient, type PatientCard } from '../../patients/patients.ts';
import { discardLeftExport } from '../run-operations.ts';
import { writeMediproSample } from '../sample/medipro.ts';
import { forgetOldAnswers } from './kept-answers.ts';
import { wholeExport } from './request.ts';

test('answers outlast a colleague’s review, another choice, a restart and the import, for a month', async () => {
  const { doctor, db, ask, folder } = testPractice();
  const colleague = addDoctor();
  // Without a birth date, only the practice can tell whether they are the ones of the export.
  const people = Array.from({ length: 24 }, (_, index) => ({
    card: { surname: `Nom${String.fromCharCode(65 + index)}`, name: 'Anna' },
    doctor: 0,
  }));
  // The prefix of 8 digits and a counter from 10000 give 13 digits, different for each patient.
  // They are marked as made up, so they identify nobody in the export.
  for (const [index, { card }] of people.entries())
    insertImportedPatient(db, { ...card, matricule: `97000101${10_000 + index}`, noMatricule: true });
  const path = join(folder, 'export');
  const load = () => ask('load-import', { path });
  const requestOf = (of: DoctorCode) => wholeExport([{ doctor: of, ownerIds: [], isArchived: false }], {});
  const review = (changes = {}) => ask('review-import', { request: { ...requestOf(doctor), ...changes } });
  const questions = () => ask('list-import-people', { group: 'questions', q: '', most: 100 });
  const choices = async () => (await questions()).map(({ name, choice }) => [name, choice]);
  writeMediproSample(path, 'csv', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: doctor }],
    people,
  });

  await load();
  await review();
  const asked = await questions();
  expect(asked).toHaveLength(people.length);
  // The first 20 get an answer: 10 join a candidate, 8 become new, one is left out and one is new
  // with a typed number.
  for (const [index, { id, candidates }] of asked.slice(0, 20).entries())
    await ask('answer-import-person', {
      id,
      choice:
        index < 10
          ? candidates[0]!.choice
          : index < 18
            ? 'new'
            : index === 18
              ? 'leave'
              : 'number:1985071412345',
    });
  // This leaves somebody out through the selection, without an answer of his own; it has to
  // outlast a new review as well.
  await ask('choose-import-people', { id: asked[20]!.id, isTaken: false });
  // Taken back at once: open again.
  await ask('answer-import-person', { id: asked[21]!.id, choice: 'new' });
  // Together with the two who are never touched, this one makes the 3 open questions expected
  // below.
  await ask('answer-import-person', { id: asked[21]!.id, choice: null });
  const answered = await choices();

  await colleague.ask('review-import', { request: requestOf(colleague.doctor) });
  await review({ withInvoices: false });
  // The colleague's review came in between, and this one has other options, yet the choices must
  // be the same.
  expect(await choices()).toEqual(answered);
  const half = join(folder, 'imports', 'staged.part');
  writeFileSync(half, 'of an export that was being read');
  discardLeftExport();
  expect(existsSync(half)).toBe(false);
  expect(await ask('get-import')).toBeNull();
  await load();
  await review();
  // 21 are taken over: the 20 answers and the one who was left out by selection.
  expect(await choices()).toEqual(answered);
  expect(await ask('get-import')).toMatchObject({
    isReviewed: true,
    review: { takenOver: 21, people: { open: 3 } },
  });

  // Whoever has come isn't made a second patient, and whoever was left out is asked about again.
  const run = await ask('run-import');
  const count = () => db.value<number>`SELECT count(*) FROM patients`!;
  // The 8 who were answered with "new" and the one with a typed number are added; the 10 who
  // joined a candidate add nobody.
  expect(count()).toBe(people.length + 9);
  await review();
  // The 5 open ones are the 3 from before and the 2 who were left out.
  expect(await ask('get-import')).toMatchObject({ review: { people: { new: 0, leave: 0, open: 5 } } });
  await ask('undo-import', { id: run });
  expect(count()).toBe(people.length);
  await review();
  // Undoing makes the 9 new again, and with the 10 who joined a patient that is 19. The 2 who were
  // left out stay among the open ones.
  expect(await ask('get-import')).toMatchObject({ review: { takenOver: 19, people: { new: 9, open: 5 } } });

  const file = join(folder, 'imports', 'answers.db');
  // Only Date is faked, so that timers go on working; 32 days are longer than any month.
  vi.useFakeTimers({ now: Date.now() + 32 * 86_400_000, toFake: ['Date'] });
  forgetOldAnswers();
  vi.useRealTimers();
  expect(existsSync(file)).toBe(false);
  // This text is no database, so the review has to go on without earlier answers instead of
  // failing.
  writeFileSync(file, 'cut off');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await review();
  expect(await ask('get-import')).toMatchObject({ review: { takenOver: 0 } });

  // The file can still be opened, but its answers can't be read.
  await ask('answer-import-person', { id: (await questions())[0]!.id, choice: 'leave' });
  // The first 4096 bytes stay, which is one page at SQLite's default size and holds the header and
  // the schema. What follows is overwritten.
  writeFileSync(file, readFileSync(file).fill(0xff, 4096));
  await review();
  expect(await ask('get-import')).toMatchObject({ review: { takenOver: 0 } });
});

test('an answer gives way to a card that was written since, and follows one that was merged', async () => {
  const { doctor, db, ask, folder } = testPractice();
  const path = join(folder, 'export');
  const matricule = withCheckDigits('19800101101');
  const anna = { surname: 'Muller', name: 'Anna' };
  const people = [
    { ...anna, birthDate: '1980-01-01', matricule },
    { surname: 'Weber', name: 'Léa' },
    { surname: 'Ries', name: 'Pol' },
    { surname: 'Thill', name: 'Jos', birthDate: '1950-05-05' },
  ];
  const eva = { surname: 'Faber', name: 'Eva', birthDate: '1990-02-02' };
  writeMediproSample(path, 'csv', {
    doctors: [{ firstName: 'Jos', lastName: 'Thill', providerCode: doctor }],
    people: [...people, eva].map((card) => ({ card, doctor: 0 })),
  });
  let last = 9_999_999_900_000;
  // Birth date and real number are dropped on purpose: with the name alone, the practice has to be
  // asked who it is.
  const add = ({ surname, name }: PatientCard) =>
    insertImportedPatient(db, { surname, name, matricule: String(++last), noMatricule: true })!;
  for (const person of people) add(person);
  // Léa now has two records, and the answer below names the second, which is later merged into the
  // first.
  const lea = add(people[1]!);
  const request = wholeExport([{ doctor, ownerIds: [], isArchived: false }], {});
  const found = async () => {
    const all = await ask('list-import-people', { group: 'all', q: '', most: 10 });
    return Object.fromEntries(all.map((person) => [person.name, person]));
  };
  await ask('load-import', { path });
  await ask('review-import', { request });
  const first = await found();
  const answers = {
    'Muller Anna': 'new',
    'Weber Léa': `patient:${lea}`,
    'Ries Pol': 'new',
    'Thill Jos': 'patient:4',
  };
  for (const [name, choice] of Object.entries(answers))
    await ask('answer-import-person', { id: first[name]!.id, choice });
  const seen = (await ask('get-import'))!.review!.id;

  // This card carries the very number of the export, so it outweighs the answer "new".
  const own = insertImportedPatient(db, { ...anna, matricule })!;
  const { patientId } = await ask('merge-patients', { id: 2, otherId: lea });
  expect(patientId).toBe(2);
  // The name and the birth date in the number fit Jos better than record 4, which had only his
  // name.
  const jos = insertImportedPatient(db, { ...people[3]!, matricule: withCheckDigits('19500505101') })!;
  // Eva has married. Nobody was asked about her.
  const maiden = insertImportedPatient(db, { ...eva, matricule: '1990020200000', noMatricule: true })!;
  const married = insertImportedPatient(db, {
    ...{ surname: 'Kox', name: 'Eva', matricule: withCheckDigits('19900202101') },
  })!;
  // The export still says Faber, so she is found through the merged card and led to the record
  // that survived.
  await ask('merge-patients', { id: married, otherId: maiden });
  await ask('review-import', { request });
  expect(await found()).toMatchObject({
    'Muller Anna': { choice: `patient:${own}` },
    'Weber Léa': { choice: 'patient:2' },
    'Ries Pol': { choice: 'new' },
    'Faber Eva': { choice: `patient:${married}` },
    'Thill Jos': { choice: `patient:${jos}` },
  });

  // A window that still shows the earlier review decides about nobody of this one.
  const late = { id: first['Ries Pol']!.id, choice: 'leave' };
  // The id must select no row in the new plan, so ids of an earlier review may not be given out
  // again.
  await expect(ask('answer-import-person', late)).rejects.toMatchObject({ code: 'not_found' });
  // This request names no person, so the id of the review itself has to show that it is outdated.
  const all = { review: seen, choice: 'leave' as const };
  await expect(ask('answer-open-import-questions', all)).rejects.toMatchObject({
    code: 'import_not_reviewed',
  });
});
