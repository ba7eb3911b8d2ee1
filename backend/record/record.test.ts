/*
 * Runs the medical record's operations by their names, as a client does, and uses bare SQL where a
 * state can't be reached that way or the stored row itself matters. Most tests start from
 * withPatient. Those across doctors add withColleague, whose card has the same matricule under
 * another id. Several steps of a test often build on the rows that the earlier ones left, so their
 * order matters. Listeners and fake clocks are taken down by onTestFinished, or they would reach
 * into the next test.
 */
import { renameSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import { chronicLineTexts, type MedicationBlock } from '#shared/records/chronic-lists.ts';
import { addDoctor, askAs, type TestDoctor, testPractice } from '../app/testing.ts';
import { installHooks, onHook } from '../core/data/hooks.ts';
import { Database, insert, sql } from '../core/database.ts';
import { onChange } from '../core/events.ts';
import { closeDatabase } from '../db/doctor-databases.ts';
import { holdWrites } from '../db/hold-writes.ts';
import { startTestServer } from '../server/testing.ts';
import { mergeIntoDraft } from './consultations/drafts.ts';
import { consultationExists, writeTaskConsultation } from './consultations/task-notes.ts';
import { importChronicTreatmentList } from './fixed-data/chronic-lists.ts';
import { saveFixedDataWithConflicts } from './fixed-data/fixed-data.ts';

/**
 * Cards get this number unless a test gives another. It is what links a patient's cards in the
 * databases of two doctors.
 */
const matricule = '1893120105732';
/**
 * The given card is spread last, so it can override each default, the matricule and the name
 * included.
 */
const addCard = ({ db }: Pick<TestDoctor, 'db'>, card: object = {}) =>
  insert(db, 'patients', {
    ...{ uuid: sql`make_uuid()`, matricule, title: '', name: 'Jean', surname: 'Muller', address: '' },
    ...card,
  });

function withPatient(card?: object) {
  const here = testPractice();
  return { ...here, patientId: addCard(here, card) };
}

/** A colleague who knows the patient under another id. */
function withColleague(card?: object) {
  // The fixed id of 40 differs from the id of the patient's own card, so code that took one
  // doctor's patient id for the other's would miss the card.
  const colleague = addDoctor();
  return { ...colleague, patientId: addCard(colleague, { id: 40, ...card }) };
}

/**
 * Type 3 is the allergies. The base is the text that the writer had before him; left out, it stays
 * undefined, and the save is made without a comparison.
 */
const allergy = (text: string, base_text?: string) => [{ fixed_data_type_id: 3, text, base_text }];

test('a visit stores only its texts, takes its drafts along, and announces its patient; drafts announce nothing', async () => {
  const { ask, patientId, doctor } = withPatient();
  const changes: unknown[] = [];
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  await ask('update-auto-saving', { patientId, consultation_data_type_id: 2, text: 'Tou' });
  await ask('update-auto-saving', { patientId, prescription_type_id: 1, text: 'Repos' });
  // None of these three entries counts as a text: one is blank, one has a key that isn't a number,
  // and one has the key 0. So no visit is made, the answer is null, and both drafts stay.
  const blank = { 4: '  ', x: 'text', 0: 'a' };
  expect(await ask('insert-consultation-data', { patientId, data: blank, drafts: {} })).toBeNull();
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toHaveLength(2);
  expect(changes).toEqual([]);

  // The type named inside the entry wins over its key: the text is sent under 7 and stored under
  // 2.
  const data = { 7: { text: 'Toux', consultation_data_type_id: 2 } };
  await ask('insert-consultation-data', { patientId, data, drafts: { 2: 'Tou' } });
  expect(await ask('get-consultation-data-by-patient-id', { patientId })).toMatchObject([
    { data: '{"2":"Toux"}' },
  ]);
  // Only the draft of type 2 was named by the visit, so the prescription's draft is still there.
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toMatchObject([{ text: 'Repos' }]);
  // Exactly one change for the whole test so far: neither the two drafts nor the blank visit may
  // add one.
  expect(changes).toEqual([{ kind: 'record', doctor, scope: { patientId } }]);
  await expect(ask('insert-consultation-data', { patientId: 99, data })).rejects.toThrow('patient_missing');
});

test('what is being written on two cards stands on the surviving one after a merge', async () => {
  const { ask, patientId, db } = withPatient();
  // The card that will give way has a generated number, which no_matricule marks.
  const twice = addCard({ db }, { matricule: '1893120100000', no_matricule: 1 });
  const write = (id: number, type: object, text: string) =>
    ask('update-auto-saving', { patientId: id, ...type, text });
  const [visit, findings] = [{ consultation_data_type_id: 2 }, { consultation_data_type_id: 4 }];
  const [medicines, kind] = [{ prescription_type_id: 2 }, { prescription_type_id: 4 }];
  const block = (line1: string) => JSON.stringify([{ line1 }]);
  // Each kind of draft is joined in its own way. Texts are put below each other, the survivor's
  // first. Medicines become one JSON list. Of two kinds of prescription, the survivor's stays,
  // since "letter" and "analyses" can't both hold.
  for (const [type, kept, gone] of [
    [visit, 'Toux', 'Fièvre'],
    [medicines, block('Tisane'), block('Miel')],
    [kind, 'letter', 'analyses'],
  ] as const) {
    await write(patientId, type, kept);
    await write(twice, type, gone);
  }
  // This draft has no counterpart on the surviving card, so it must move there unchanged.
  await write(twice, findings, 'Gorge rouge');
  expect(await ask('merge-patients', { id: patientId, otherId: twice })).toEqual({ patientId });
  const drafts = await ask('get-auto-savings-by-patient-id', { patientId });
  // Both sides are sorted because the order of the drafts isn't what is tested here.
  expect(drafts.map(({ text }) => text).sort()).toEqual(
    ['Gorge rouge', 'Toux\nFièvre', '[{"line1":"Tisane"},{"line1":"Miel"}]', 'letter'].sort(),
  );
  expect(await ask('get-auto-savings-by-patient-id', { patientId: twice })).toEqual([]);

  // Who still has a card open that is gone is led to the one that has its record by now.
  const third = addCard({ db }, { matricule: '1893120100001' });
  db.run`UPDATE patients SET no_matricule = 1 WHERE id = ${patientId}`;
  expect(await ask('merge-patients', { id: third, otherId: patientId })).toEqual({ patientId: third });
  // The first card went into the second and that one into the third, so the answer must follow
  // both merges and not stop at a card that is gone itself.
  expect(await ask('get-deleted-patient', { id: twice })).toMatchObject({ survivorId: third });
  // A live card has no survivor.
  expect(await ask('get-deleted-patient', { id: third })).toBeNull();
});

test('a prescription that is being written stays one when its card is merged with another’s letter', async () => {
  const { ask, patientId, db } = withPatient();
  const twice = addCard({ db }, { matricule: '1893120100000', no_matricule: 1 });
  const write = (id: number, prescription_type_id: number, text: string) =>
    ask('update-auto-saving', { patientId: id, prescription_type_id, text });
  await write(patientId, 1, 'Repos');
  await write(twice, 1, 'Chère consœur');
  // Type 4 holds the kind of the text in type 1. The surviving card has a text without a kind, so
  // the other card's "letter" must be dropped at the merge. Otherwise "Repos" would become part of
  // a letter, and a second draft would show up in the list below.
  await write(twice, 4, 'letter');
  await ask('merge-patients', { id: patientId, otherId: twice });
  const drafts = await ask('get-auto-savings-by-patient-id', { patientId });
  expect(drafts.map(({ text }) => text)).toEqual(['Repos\nChère consœur']);
});

test('a draft knows when it was begun, also once it was typed on or joined with another', async () => {
  const { ask, patientId, db } = withPatient();
  const twice = addCard({ db }, { matricule: '1893120100000', no_matricule: 1 });
  const write = (id: number, typeId: number, text: string) =>
    ask('update-auto-saving', { patientId: id, consultation_data_type_id: typeId, text });
  const begun = async () =>
    (await ask('get-auto-savings-by-patient-id', { patientId })).map(({ begun_at }) => begun_at);
  // Only the date is faked. Real timers go on running, so whatever waits for one during the calls
  // still ends.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-12T09:00:00') });
  onTestFinished(() => void vi.useRealTimers());
  await write(twice, 2, 'Toux');
  vi.setSystemTime(new Date('2026-03-13T10:00:00'));
  await write(patientId, 2, 'Fièvre');
  await write(patientId, 4, 'Gorge rouge');
  await ask('merge-patients', { id: patientId, otherId: twice });
  vi.setSystemTime(new Date('2026-03-14T11:00:00'));
  await write(patientId, 2, 'Fièvre\nToux sèche');
  // The text of type 2 was begun on the 12th on one card and on the 13th on the other. The merge
  // keeps the earlier time, and typing on the 14th doesn't move it. Type 4 was begun on the 13th
  // alone.
  expect(await begun()).toEqual(['2026-03-12 09:00:00', '2026-03-13 10:00:00']);

  // What a colleague has typed since the visit was read belongs to the next one.
  const drafts = { 2: 'Fièvre', 4: 'Gorge rouge' };
  // The draft of type 2 holds more by now than the "Fièvre" that the visit names, so a rest stays
  // behind. That rest counts as begun on the 14th, not on the 12th. "Gorge rouge" is taken whole
  // and leaves nothing.
  await ask('insert-consultation-data', { patientId, data: drafts, drafts });
  expect(await begun()).toEqual(['2026-03-14 11:00:00']);
});

test('a weight that waits in a draft is of the day on which it was typed, whatever else is typed since', async () => {
  const { ask, patientId } = withPatient();
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const days = [];
  // On the second day the measures gain two values, but the weight stays 84, so their draft keeps
  // its first day. On the third day the weight becomes 57, and the draft is dated anew. Otherwise
  // the new weight would be stored as one from a year earlier.
  for (const [day, measures, reason] of [
    ['2025-03-12', { poi: '84' }, 'Toux'],
    ['2026-03-13', { sys: '128', tai: '165', poi: '84' }, 'Toux et fièvre'],
    ['2026-03-14', { sys: '128', tai: '165', poi: '57' }, 'Fièvre'],
  ] as const) {
    vi.setSystemTime(new Date(`${day}T09:00:00`));
    const texts = { 1: reason, 4: JSON.stringify(measures) };
    for (const [typeId, text] of Object.entries(texts))
      await ask('update-auto-saving', { patientId, consultation_data_type_id: Number(typeId), text });
    const drafts = await ask('get-auto-savings-by-patient-id', { patientId });
    days.push(drafts.map(({ begun_at }) => begun_at?.slice(0, 10)));
  }
  // The first day of each pair belongs to the reason, the second to the measures. The reason keeps
  // its day even when its text is replaced altogether.
  expect(days).toEqual([
    ['2025-03-12', '2025-03-12'],
    ['2025-03-12', '2025-03-12'],
    ['2025-03-12', '2026-03-14'],
  ]);
});

test('two people who save one draft at once store it once, and a late repetition doesn’t bring it back', async () => {
  const { ask, patientId, doctor, db } = withPatient();
  // The attempt names one try at writing. A repetition with the same attempt is recognised, while
  // the same text under a new attempt is a new draft.
  const draft = { patientId, consultation_data_type_id: 2, text: 'Toux\nFièvre', base: '', attempt: 'one' };
  const save = (text: string) =>
    ask('insert-consultation-data', { patientId, data: { 2: text }, drafts: { 2: text } });
  await ask('update-auto-saving', draft);
  expect(await save('Toux\nFièvre')).toMatchObject({ changes: 1 });
  // The first save took the draft along. The second finds none that it could store, so it answers
  // null instead of making a twin of the visit.
  expect(await save('Toux\nFièvre')).toBeNull();
  expect(await ask('update-auto-saving', draft)).toBe('');
  // A second connection to the same file stands for a restarted program. The attempt must be known
  // there as well, so it can't be remembered by the first connection alone.
  const restarted = { doctor, db: new Database(db.file) };
  expect(mergeIntoDraft(restarted, patientId, 'consultation_data_type_id', 2, draft)).toBe('');
  restarted.db.close();
  // The next visit may say the same.
  expect(await ask('update-auto-saving', { ...draft, attempt: 'two' })).toBe('Toux\nFièvre');
  expect(await save('Toux\nFièvre')).toMatchObject({ changes: 1 });
});

test('what is typed on after a lost answer goes into the stored visit, except what became a visit of its own', async () => {
  const { ask, patientId } = withPatient();
  const write = (text: string, base: string) =>
    ask('update-auto-saving', { patientId, consultation_data_type_id: 2, text, base });
  const save = (text: string) =>
    ask('insert-consultation-data', { patientId, data: { 2: text }, drafts: { 2: text } });
  const visits = async () =>
    (await ask('get-consultation-data-by-patient-id', { patientId })).map(({ data }) => JSON.parse(data)[2]);
  await write('Toux\nFièvre', '');
  const { lastInsertRowid: id } = (await save('Toux\nFièvre'))!;
  // Adds to a visit that is already stored, as a window does which has learnt only late that its
  // first save went through.
  const saveOn = (text: string) => ask('add-drafts-to-consultation-data', { id, drafts: { 2: text } });
  await write('Toux\nFièvre 39', '');
  // The visit already has "Toux" and "Fièvre". The longer line must take the place of the shorter
  // one instead of being added below it, whereas "Repos" afterwards is new and gets a line of its
  // own.
  await saveOn('Toux\nFièvre 39');
  await write('Repos', '');
  await saveOn('Repos');
  expect(await visits()).toEqual(['Toux\nFièvre 39\nRepos']);
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toEqual([]);

  await write('Contrôle', '');
  await save('Contrôle');
  // The draft went into its own visit just before, so there is nothing left to add. Without that
  // check, "Contrôle" would stand in both visits.
  await saveOn('Contrôle');
  expect(await visits()).toEqual(['Contrôle', 'Toux\nFièvre 39\nRepos']);
  await ask('delete-consultation-data', { id });
  // A deleted visit takes nothing in, and the answer says so with 0 changes.
  expect(await saveOn('Vaccin')).toEqual({ changes: 0 });
});

test('a draft that is typed on keeps what somebody else typed, and a saved visit takes only its own', async () => {
  const { ask, patientId, doctor } = withPatient();
  const changes: unknown[] = [];
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  const write = (text: string, base: string, type: object = { consultation_data_type_id: 2 }) =>
    ask('update-auto-saving', { patientId, text, base, ...type });
  // Both writers started from an empty field. The second answer holds both texts, so that the
  // second window learns what the first one typed.
  expect([await write('Toux', ''), await write('Fièvre', '')]).toEqual(['Toux', 'Toux\nFièvre']);
  const medicines = { prescription_type_id: 2 };
  await write('[{"line1":"A"}]', '', medicines);
  expect(changes).toEqual([]);
  // It was printed: the other windows' composers must learn of it.
  await write('', '[{"line1":"A"}]', medicines);
  expect(changes).toEqual([{ kind: 'record', doctor, scope: { patientId } }]);

  // The visit's text mentions "Fièvre", but its drafts name only "Toux". What is taken from the
  // draft goes by the drafts and not by the stored text, so "Fièvre" stays.
  const data = { 2: 'Toux, sans Fièvre' };
  await ask('insert-consultation-data', { patientId, data, drafts: { 2: 'Toux' } });
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toMatchObject([{ text: 'Fièvre' }]);
});

test('two windows that draft one field of fixed data leave both texts for whoever finds the draft', async () => {
  const { ask, patientId } = withPatient();
  const draft = (text: string, base: string) =>
    ask('update-fixed-data-draft', { patientId, typeId: 3, text, base });
  const stored = async () => (await ask('get-auto-savings-by-patient-id', { patientId }))[0]?.text;
  // The first two writers both start from "Latex" and each add a line, which gives three lines.
  // The first one then goes on from his own version, so "Pénicil" becomes "Pénicilline" and the
  // other's "Iode" stays below it.
  await draft('Latex\nPénicil', 'Latex');
  await draft('Latex\nIode', 'Latex');
  await draft('Latex\nPénicilline', 'Latex\nPénicil');
  expect(await stored()).toBe('Latex\nPénicilline\nIode');
  // Emptying the field removes only the lines that this window knew. The other window's line
  // survives.
  await draft('', 'Latex\nPénicilline');
  expect(await stored()).toBe('Iode');
});

test('a task’s note goes under the notes, else under the main text, and is deleted once', async () => {
  const { patientId, ...here } = withPatient();
  const { db, ask } = here;
  // The blanks around the description are there to show that it is trimmed before it is stored.
  db.run`INSERT INTO files (id, description) VALUES (1, ' Scan 2 ')`;
  const task = { patient_id: patientId, file_id: 1, description: 'not this' };
  // The note is blank, so the file's description is used, and not the task's own.
  writeTaskConsultation(here, task, ' ');
  // Type 9 holds the notes. Once it is switched off, the next note must fall back to type 1.
  db.run`UPDATE consultation_data_types SET is_active = 0 WHERE id = 9`;
  const id = writeTaskConsultation(here, { ...task, file_id: null, description: null }, 'Rappeler')!;
  expect(await ask('get-consultation-data-by-patient-id', { patientId })).toMatchObject([
    { data: '{"1":"Rappeler"}' },
    { data: '{"9":"Scan 2"}' },
  ]);

  const removed: number[] = [];
  installHooks([onHook('consultation-removed', (_, { consultationId }) => removed.push(consultationId))]);
  await ask('delete-consultation-data', { id });
  // The second deletion reaches no row, so the hook mustn't run again: the list below holds the id
  // once.
  await ask('delete-consultation-data', { id });
  expect([consultationExists(db, id), removed]).toEqual([false, [id]]);
  // A correction that arrives after the deletion changes nothing and doesn't bring the visit back.
  expect(await ask('update-consultation-data', { id, data: { 1: 'Late' } })).toEqual({ changes: 0 });
});

test('two people correct one visit: both texts are there, or the second one gets both versions', async () => {
  const { ask, db, patientId } = withPatient();
  const texts = { 1: 'Toux\nFièvre', 2: 'Repos', 4: '{"tai":"172"}' };
  const { lastInsertRowid: id } = (await ask('insert-consultation-data', { patientId, data: texts }))!;
  // Puts a value into the visit that isn't a text, as an import may leave one. The corrections
  // below must carry it along unharmed.
  db.run`UPDATE consultation_data SET data = json_insert(data, '$.7', json('{"imported":1}'))`;
  const correct = (start: Record<string, string>, data: Record<string, string | null>) =>
    ask('update-consultation-data', { id, data, base: { data: start } });
  const stored = () => JSON.parse(db.value<string>`SELECT data FROM consultation_data`!);

  // Both corrections start from the same version. The texts are joined line by line, as one
  // changes the first line and the other the second. The measures are joined value by value: the
  // height comes from the first, the weight from the second. The index is worked out from the
  // joined values: 70 / 1.75² = 22.86.
  await correct({ 1: texts[1], 4: texts[4] }, { 1: 'Toux grasse\nFièvre', 4: '{"tai":"175"}' });
  await correct({ 1: texts[1], 4: texts[4] }, { 1: 'Toux\nFièvre 39', 4: '{"tai":"172","poi":"70"}' });
  const both = {
    1: 'Toux grasse\nFièvre 39',
    2: 'Repos',
    4: '{"tai":"175","poi":"70","imc":"22.86"}',
    7: { imported: 1 },
  };
  expect(stored()).toEqual(both);

  // Both have now changed the same line, so the correction is refused with both versions. The
  // refusal covers all of it: the removal of field 2, which nobody disputes, isn't carried out
  // either.
  await expect(
    correct({ 1: texts[1], 2: 'Repos' }, { 1: 'Toux sèche\nFièvre', 2: null }),
  ).rejects.toMatchObject({
    code: 'changed_meanwhile',
    detail: { conflicts: [{ field: 'data.1', theirs: both[1], mine: 'Toux sèche\nFièvre' }] },
  });
  expect(stored()).toEqual(both);

  // Other programs name no start: what they send is written, and what they leave out stays.
  await ask('update-consultation-data', { id, createdAt: '2026-01-05 08:30' });
  expect(stored()).toEqual(both);
  // Without a base, the data replace all the texts, so 2 and 4 are gone. The imported value isn't
  // a text and stays.
  await ask('update-consultation-data', { id, data: { 1: 'Rhume' } });
  expect(stored()).toEqual({ 1: 'Rhume', 7: { imported: 1 } });
  // With a base, a null removes the field, even the imported one.
  await correct({ 7: '{"imported":1}' }, { 7: null });
  expect(stored()).toEqual({ 1: 'Rhume' });
});

// Each row gives the text that is written over an existing draft, and what is left of it. Spaces
// alone are kept as typed, but an empty text, a lone line break, an empty list or a line without a
// name removes the draft.
test.each([
  ['  ', ['  ']],
  ['', []],
  ['\n', []],
  [[], []],
  [[{ line1: '', tmp: true, medicationId: null }], []],
  [[{ line1: 'A' }], ['[{"line1":"A"}]']],
])('the draft %j leaves %j', async (text, stored) => {
  const { ask, patientId } = withPatient();
  await ask('update-auto-saving', { patientId, prescription_type_id: 2, text: 'before' });
  await ask('update-auto-saving', { patientId, prescription_type_id: 2, text });
  // An empty list in a batch mustn't clear a draft. The rows that expect one after this call would
  // fail otherwise.
  await ask('batch-update-auto-savings', { patientId, data: { medicationBlocks: [] } });
  expect((await ask('get-auto-savings-by-patient-id', { patientId })).map((draft) => draft.text)).toEqual(
    stored,
  );
});

test('the history’s search finds the texts of documents and their twins, with an excerpt', async () => {
  const { ask, db, patientId } = withPatient();
  // The word has 800 characters on either side, so the excerpt of fewer than 400 can hold it only
  // if it is cut around the match.
  const page = `${'mot '.repeat(200)}une sarcoïdose connue ${'mot '.repeat(200)}`;
  const add = (id: number, content: string, parent: number | null = null) =>
    db.run`INSERT INTO files (id, patient_id, parent_id, content) VALUES (${id}, ${patientId}, ${parent}, ${content})`;
  add(1, 'Rien');
  // The match is in the child, but the answer names the parent, since that is the file which the
  // history lists.
  add(2, page, 1);
  // This content is structured data and not a document's text. It holds the word, but must not be
  // found.
  add(3, '{"sections":["Sarcoïdose"]}');
  // Case and accents don't matter. "Fièvre" stands in none of the files, so one matching word is
  // enough.
  const found = await ask('find-document-texts', { patientId, query: 'SARCOIDOSE fièvre' });
  expect(Object.keys(found)).toEqual(['1']);
  expect(found[1]).toContain('sarcoïdose connue');
  expect(found[1]!.length).toBeLessThan(400);
});

test('templates belong to active text types, with one name each', async () => {
  const { ask } = testPractice();
  const add = (consultation_data_type_id: number, name: string) =>
    ask('add-consultation-data-template', { consultation_data_type_id, name, text: 'x' });
  // The same name under two types is allowed. Within type 2, "ORL" and "orl" count as one name, so
  // the third call is refused.
  await add(2, 'orl');
  await add(1, 'ORL');
  await expect(add(2, 'ORL')).rejects.toThrow('consultation_template_name_taken');
  // Type 4 holds measures and not text, so it can't have templates.
  await expect(add(4, 'tension')).rejects.toThrow('active text blocks');
  expect(await ask('get-consultation-data-templates-by-type', { typeId: 2 })).toMatchObject([
    { name: 'orl' },
  ]);
  expect(await ask('get-consultation-data-templates')).toMatchObject([{ name: 'ORL' }, { name: 'orl' }]);
});

test('the second writer of a fixed text gets a conflict, and every replaced text can be restored', async () => {
  const { ask, db, patientId } = withPatient();
  const save = async (text: string, base?: string) =>
    (await ask('save-fixed-data-by-patient-id', { patientId, data: allergy(text, base) })).conflicts;
  // A base that differs only by a blank at its end is no conflict. Nor is the third save, although
  // its base is outdated: the text it wants is already there.
  expect([await save('A', ''), await save('B', 'A '), await save('B', 'A')]).toEqual([[], [], []]);
  db.run`INSERT INTO auto_savings (patient_id, fixed_data_type_id, text) VALUES (${patientId}, 3, 'old draft')`;
  // The writer started from "A", but "B" is stored. He gets "B" back with its time, and "C" isn't
  // stored; nor does it appear in the history below.
  expect(await save('C', 'A')).toEqual([
    { fixed_data_type_id: 3, text: 'B', changed_at: expect.any(String) },
  ]);
  await save(' \n');
  const history = await ask('get-fixed-data-history', { patientId });
  // Clearing the field keeps what was lost by it: the stored "B" and also the draft that nobody
  // had saved. The newest stands first.
  expect(history.map(({ text }) => text)).toEqual(['old draft', 'B', 'A']);

  const historyId = history[2]!.id;
  const stranger = addCard({ db }, { matricule: 5 });
  // An entry of the history is restored only for the patient to whom it belongs.
  await expect(ask('restore-fixed-data', { historyId, patientId: stranger })).rejects.toThrow('not found');
  // Makes the restoring fail halfway. The history must be the same afterwards, so whatever was
  // written before the failure has to be undone.
  db.script(`CREATE TRIGGER fail BEFORE UPDATE ON fixed_data BEGIN SELECT raise(ABORT, 'failed'); END`);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(ask('restore-fixed-data', { historyId, patientId })).rejects.toThrow('failed');
  expect(await ask('get-fixed-data-history', { patientId })).toEqual(history);
  db.script('DROP TRIGGER fail');
  await ask('restore-fixed-data', { historyId, patientId });
  expect(await ask('get-fixed-data-by-patient-id', { patientId })).toMatchObject([{ text: 'A' }]);
});

test('the doctors of a computer share the fixed data of whoever wrote first', async () => {
  const [own, colleague] = [withPatient(), withColleague()];
  const { patientId } = own;
  await colleague.ask('save-fixed-data-by-patient-id', { patientId: 40, data: allergy('Latex') });
  // The doctor writes under his own patient id, but the text goes into the colleague's row, as the
  // patient id of 40 in the answer shows. A row of his own would split the allergies in two.
  await own.ask('save-fixed-data-by-patient-id', { patientId, data: allergy('Latex, iode', 'Latex') });
  expect(await own.ask('get-patient-aggregate-fixed-data', { patientId })).toMatchObject({
    fixedData: [{ patient_id: 40, text: 'Latex, iode' }],
    fixedDataHistoryTypeIds: [3],
    fixedDataHomeDoctorCode: colleague.doctor,
    failed: [],
  });
  // The usage tells this only where the data are kept: the colleague's card is seen by the other
  // doctor, and not the reverse.
  expect((await colleague.ask('get-patient-usage', { id: 40 })).fixedDataSeenBy).toEqual([own.doctor]);
  expect((await own.ask('get-patient-usage', { id: patientId })).fixedDataSeenBy).toEqual([]);
});

// All three rows use the id 5 for the added type. What differs is whether the colleague has that
// id, and under which name.
test.each<[string, theirType: string | null, isShared: boolean]>([
  ['that the colleague lacks', null, false],
  ['whose id is another type there', 'Sport', false],
  ['that both have', 'Vaccins', true],
])('a text of an added type %s stays under its own heading', async (_, theirType, isShared) => {
  const [own, colleague] = [withPatient(), withColleague()];
  const { patientId } = own;
  const addType = ({ db }: typeof own | typeof colleague, name: string) =>
    db.run`INSERT INTO fixed_data_types (id, name, position) VALUES (5, ${name}, 5)`;
  addType(own, 'Vaccins');
  if (theirType) addType(colleague, theirType);
  // Their "Allergies" has another name, but is the same.
  colleague.db.run`UPDATE fixed_data_types SET name = 'Intolérances' WHERE id = 3`;
  const text = (text: string, base_text?: string) => ({ fixed_data_type_id: 5, text, base_text });
  const ofColleague = theirType ? 'Theirs' : 'Lost';
  await colleague.ask('save-fixed-data-by-patient-id', {
    patientId: 40,
    data: [...allergy('Latex'), text(ofColleague)],
  });
  const textsOf = async (ask: typeof own.ask, id: number) =>
    (await ask('get-patient-aggregate-fixed-data', { patientId: id })).fixedData
      .filter((row) => row.fixed_data_type_id !== null)
      .map((row) => row.text);
  // Only where 5 means "Sport" at the colleague is the text held back, because it would show up
  // under "Vaccins". "Lost" has no heading there at all, so it is shown here.
  const before = theirType && !isShared ? '' : ofColleague;
  expect(await textsOf(own.ask, patientId)).toEqual(['Latex', ...(before ? [before] : [])]);

  const save = (data: object[]) =>
    own.ask('save-fixed-data-by-patient-id', { patientId, data: data as ReturnType<typeof allergy> });
  // One save may write to two databases: the allergies go to the colleague, while a type that he
  // lacks or uses otherwise goes to the doctor's own.
  expect(await save([text('Grippe', before), ...allergy('Latex, iode', 'Latex')])).toMatchObject({
    conflicts: [],
  });
  await save([text('Tétanos', 'Grippe')]);
  expect(await textsOf(own.ask, patientId)).toEqual(['Latex, iode', 'Tétanos']);
  // A shared type changes at the colleague, too. "Sport" keeps its text, as it was never this
  // doctor's to change. "Lost" has moved to the database that knows its heading.
  const theirs = isShared ? ['Tétanos'] : theirType ? ['Theirs'] : [];
  expect(await textsOf(colleague.ask, 40)).toEqual(['Latex, iode', ...theirs]);

  const history = await own.ask('get-fixed-data-history', { patientId });
  const { id: historyId } = history.find((entry) => entry.text === 'Grippe')!;
  // The restored text must come back in the database where it was replaced, which isn't the same
  // one in all three rows.
  await own.ask('restore-fixed-data', { historyId, patientId, typeId: 5 });
  expect(await textsOf(own.ask, patientId)).toEqual(['Latex, iode', 'Grippe']);
});

test('a locum without access to the colleague who noted the allergies first reads and notes them, and nothing else of his', async () => {
  const [own, colleague] = [withPatient(), withColleague()];
  const { patientId } = own;
  await colleague.ask('save-fixed-data-by-patient-id', { patientId: 40, data: allergy('Latex') });
  await colleague.ask('create-chronic-treatment-list', { patientId: 40, texts: ['Ramipril'] });
  await colleague.userWithout();
  // He has left the practice for now.
  await colleague.ask('archive-doctor', { archived: true });
  const locum = await own.userWithout();
  const edit = { patientId, data: allergy('Latex, iode', 'Latex') };
  // The secretary lacks the right to the profile, and the helper asks without a user. Neither may
  // write. They differ in reading: the secretary is refused, while the helper gets the text
  // further down.
  const [secretary, ai] = [await own.userWithout('patients.profile'), askAs(own.doctor, null, 'helper')];
  for (const ask of [secretary, ai])
    await expect(ask('save-fixed-data-by-patient-id', edit)).rejects.toThrow('permission_denied');
  await expect(secretary('get-fixed-data-by-patient-id', { patientId })).rejects.toThrow('permission_denied');

  const changes: unknown[] = [];
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  expect(await locum('save-fixed-data-by-patient-id', edit)).toMatchObject({ conflicts: [] });
  // A window that knows this doctor alone.
  const scope = expect.objectContaining({ patientId });
  // The row lies in the colleague's database, but the change is announced under the own doctor as
  // well. A window that listens only for him would otherwise keep the old allergies on the screen.
  expect(changes).toContainEqual({ kind: 'fixedData', doctor: own.doctor, scope });
  expect(await ai('get-fixed-data-by-patient-id', { patientId })).toMatchObject([{ text: 'Latex, iode' }]);
  const [former] = await locum('get-fixed-data-history', { patientId });
  await locum('restore-fixed-data', { historyId: former!.id, patientId, typeId: 3 });
  // The allergies come from the colleague, yet his chronic list stays hidden, and nothing counts
  // as failed.
  expect(await locum('get-patient-aggregate-fixed-data', { patientId })).toMatchObject({
    fixedData: [{ patient_id: 40, text: 'Latex' }],
    chronicTreatmentLists: [],
    failed: [],
  });
  // Neither the edit nor the restoring may have left a copy in the doctor's own database.
  expect(own.db.value`SELECT count(*) FROM fixed_data`).toBe(0);
  expect(await locum('get-colleagues-fixed-data', { patientId })).toMatchObject({
    colleagues: [],
    isRestricted: true,
  });
});

// Type 2 stands for the chronic list and type 3 for the allergies. Null for the lines makes no
// list, whereas an empty array makes one without content, which isn't worth telling. "Latex "
// differs from "Latex" only by a blank and counts as the same.
test.each<[string, own: string, theirs: string, lines: string[] | null, typeIds: number[]]>([
  ['a list', '', '', ['Xarelto 20 mg'], [2]],
  ['another text and a list', 'Latex', 'Sulfamides', ['Xarelto 20 mg'], [3, 2]],
  ['another text', 'Latex', 'Sulfamides', null, [3]],
  ['the same text', 'Latex', 'Latex ', null, []],
  ['a text that is shown as the doctor’s own', '', 'Sulfamides', null, []],
  ['a list without lines', 'Latex', '', [], []],
])('a record tells that a colleague notes %s, but not what', async (_, text, theirs, lines, typeIds) => {
  const [own, colleague] = [withPatient(), withColleague()];
  const { patientId } = own;
  // An empty text means that this doctor has none, and then the colleague's is shown as his. That
  // is why such a row expects no type 3.
  if (text) saveFixedDataWithConflicts(own, patientId, allergy(text));
  if (theirs) saveFixedDataWithConflicts(colleague, 40, allergy(theirs));
  const changes: unknown[] = [];
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  const listId =
    lines && (await colleague.ask('create-chronic-treatment-list', { patientId: 40, texts: lines }));
  // A workstation that knows this doctor alone hears of it, too.
  if (lines) expect(changes).toContainEqual(expect.objectContaining({ doctor: own.doctor }));
  const read = async () => (await own.ask('get-patient-aggregate-fixed-data', { patientId })).notesElsewhere!;
  const origin = { doctorCode: colleague.doctor, doctorName: 'Dr Médecin 20000002' };
  expect(await read()).toEqual(typeIds.length ? [{ ...origin, typeIds }] : []);

  if (!listId) return;
  await colleague.ask('delete-chronic-treatment-list', { id: listId });
  // Once the list is deleted, its type 2 must go, while a differing text at the colleague is still
  // told.
  expect((await read()).flatMap((notes) => notes.typeIds)).toEqual(typeIds.filter((id) => id !== 2));
});

test('once a card has its number, open records hear that a colleague notes more', async () => {
  // Without a number, the card can't be linked to the colleague's. Only the update below joins the
  // two.
  const [own, colleague] = [withPatient({ matricule: 0 }), withColleague()];
  const changes: unknown[] = [];
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  const card = { id: own.patientId, title: 'Monsieur', name: 'Jean', surname: 'Muller' };
  await own.ask('update-patient', { ...card, matricule, confirmSameNumberOwner: true });
  // Both doctors must hear of it, each with his own patient id, since each of the two records now
  // has more to show.
  for (const { doctor, patientId } of [own, colleague])
    expect(changes).toContainEqual(
      expect.objectContaining({ kind: 'fixedData', doctor, scope: expect.objectContaining({ patientId }) }),
    );
});

test('allergies at a colleague are read while his database takes in an import, and are never empty because it is away', async () => {
  const [{ ask, db, patientId }, colleague] = [withPatient(), withColleague()];
  await colleague.ask('save-fixed-data-by-patient-id', { patientId: 40, data: allergy('Latex') });
  const texts = () => ask('get-fixed-data-by-patient-id', { patientId });
  const save = () =>
    ask('save-fixed-data-by-patient-id', { patientId, data: allergy('Latex, iode', 'Latex') });
  let saving: Promise<unknown> | undefined;
  await holdWrites([colleague.doctor], async () => {
    // The save isn't awaited in here. It needs the colleague's database, whose writes are held
    // until this function ends, so waiting for it would never end. The own memo and the reading
    // must work meanwhile.
    saving = save();
    await ask('add-memo', { patientId, text: 'Own' });
    expect(await texts()).toMatchObject([{ text: 'Latex' }]);
  });
  await saving;
  expect(await texts()).toMatchObject([{ text: 'Latex, iode' }]);

  closeDatabase(colleague.doctor);
  // The closed database is moved away, so that it can't be opened again.
  renameSync(colleague.db.file, `${colleague.db.file}.away`);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The empty list comes with an entry in "failed", and the type ids are null instead of an empty
  // array. A reader can thus tell "unknown" from "no allergies".
  expect(await ask('get-patient-aggregate-fixed-data', { patientId })).toMatchObject({
    fixedData: [],
    notesElsewhere: [{ doctorCode: colleague.doctor, typeIds: null }],
    failed: ['fixedData', 'fixedDataHistoryTypeIds'],
  });
  // The save is refused and not diverted into the doctor's own database, where it would later
  // stand against the colleague's text.
  await expect(save()).rejects.toThrow('database_missing');
  expect(db.value`SELECT count(*) FROM fixed_data`).toBe(0);
});

test('a chronic list records each change and its deletion', async () => {
  const { ask, patientId } = withPatient();
  // The blank line and the blank text are dropped, and " Bas " is trimmed, which leaves the two
  // lines that the history shows.
  const blocks = [{ line1: ' ' }, { line1: 'Ramipril', line2: 'le matin' }];
  const id = await ask('create-chronic-treatment-list', {
    patientId,
    name: 'A',
    blocks,
    texts: [' ', ' Bas '],
  });
  const save = async (body: object) =>
    (await ask('update-chronic-treatment-list', { id, ...body })).historyRecorded;
  // The first save sends what is already stored, so it records nothing. A new name alone is a
  // change.
  expect([await save({ blocks, texts: ['Bas'] }), await save({ name: 'B' })]).toEqual([false, true]);
  // The matricule matches no card, so the list isn't changed, although its id is right.
  await expect(save({ matricule: '1985071412341', name: 'C' })).rejects.toThrow('patient_missing');
  await ask('delete-chronic-treatment-list', { id });
  await expect(save({ name: 'C' })).rejects.toThrow('chronic_list_missing');
  const lines = [
    { position: 1, kind: 'med', full_name: 'Ramipril', instructions: 'le matin' },
    { position: 2, kind: 'text', text: 'Bas' },
  ];
  // The newest comes first: the deletion, which has nothing after it, and then the renaming with
  // the same lines on both sides.
  expect(await ask('get-chronic-treatment-list-history', { patientId })).toMatchObject([
    { before: { name: 'B', lines }, after: null },
    { before: { name: 'A', lines }, after: { name: 'B', lines } },
  ]);
  // The list is gone, but its type stays among those with a history, so that it can still be
  // looked up.
  expect(await ask('get-patient-aggregate-fixed-data', { patientId })).toMatchObject({
    chronicTreatmentLists: [],
    fixedDataHistoryTypeIds: [2],
  });
});

test('texts and lists from earlier keep the days on which they changed', async () => {
  const { ask, patientId, ...here } = withPatient();
  saveFixedDataWithConflicts(here, patientId, allergy('Latex'));
  // The given time becomes the day on which "Latex" was replaced, instead of today.
  saveFixedDataWithConflicts(here, patientId, allergy('Latex, iode'), '2011-02-03 09:30:00');
  expect(await ask('get-fixed-data-history', { patientId })).toMatchObject([
    { text: 'Latex', changed_at: '2011-02-03 09:30:00' },
  ]);

  const [first, second] = [[{ line1: 'Ramipril' }], [{ line1: 'Amlodipine' }]];
  // The versions are out of order on purpose and must be sorted by date. Those of 2009 and 2012
  // are the same, so four versions give only two changes: to Amlodipine in 2015 and to the text in
  // 2018.
  const versions = [
    { date: '2015-01-01', blocks: second },
    { date: '2009-01-01', blocks: first },
    { date: '2012-01-01', blocks: first },
    { date: '2018-01-01', texts: ['Arrêté'] },
  ] as const;
  expect(importChronicTreatmentList(here, patientId, { name: 'A', versions })).toMatchObject({
    historyCount: 2,
  });
  expect(await ask('get-chronic-treatment-list-history', { patientId })).toMatchObject([
    {
      changed_at: '2018-01-01 00:00:00',
      before: { lines: [{ full_name: 'Amlodipine' }] },
      after: { lines: [{ text: 'Arrêté' }] },
    },
    { changed_at: '2015-01-01 00:00:00', before: { lines: [{ full_name: 'Ramipril' }] } },
  ]);
});

test('two people change a chronic list, and no medicine is lost', async () => {
  const { ask, patientId } = withPatient();
  const start = [
    { line1: 'Ramipril', line2: '5 mg' },
    { line1: 'Metformine', line2: '850 mg' },
  ] as const;
  const id = await ask('create-chronic-treatment-list', { patientId, blocks: [...start], texts: ['Régime'] });
  const stored = async () => (await ask('get-chronic-treatment-lists', { patientId }))[0]!.lines;
  // What both people see when they open the list. Each save below names it as its base, however
  // much has been stored since.
  const opened = (await stored()).filter(({ kind }) => kind === 'med').map((line) => blockOf(line));
  const save = (blocks: MedicationBlock[]) =>
    ask('update-chronic-treatment-list', { id, blocks, base: { blocks: opened } });
  // The second round sends the same again. Its base doesn't know of Warfarine, but the line
  // mustn't be added twice.
  const [ramipril, metformin] = opened as [MedicationBlock, MedicationBlock];
  // Its answer may get lost.
  for (const _ of [1, 2]) await save([ramipril, metformin, { line1: 'Warfarine' }]);
  // Changes one dose and adds a medicine, still from the old base. Warfarine is missing from this
  // save only because its writer never saw it, so it must stay. The text line stays, too, as no
  // texts are sent.
  await save([{ ...ramipril, line2: '10 mg' }, metformin, { line1: 'Aspirine' }]);
  const both = ['Ramipril 10 mg', 'Metformine 850 mg', 'Warfarine', 'Aspirine', 'Régime'];
  expect(chronicLineTexts(await stored())).toEqual(both);
  // The dose was 5 mg in the base and is 10 mg by now. A third value for the same line can't be
  // joined, so nothing is stored.
  await expect(save([{ ...ramipril, line2: '2,5 mg' }, metformin])).rejects.toThrow('changed_meanwhile');
  expect(chronicLineTexts(await stored())).toEqual(both);
});

test('a line written into a colleague’s list doesn’t take our medication id along', async () => {
  const [own, colleague] = [withPatient(), withColleague()];
  const id = await colleague.ask('create-chronic-treatment-list', {
    patientId: 40,
    blocks: [{ line1: 'Warfarine' }],
  });
  // In the colleague's database this id means Warfarine. If the write used it as it came, the line
  // would show Warfarine instead of Ramipril.
  const medicationId = colleague.db.value<number>`SELECT max(id) FROM medications`;
  const data = { blocks: [{ line1: 'Ramipril', medicationId }] };
  await own.ask('update-chronic-treatment-list-for-doctor', {
    doctorCode: colleague.doctor,
    matricule,
    id,
    ...data,
  });
  expect((await own.ask('get-colleagues-fixed-data', { patientId: own.patientId })).colleagues).toMatchObject(
    [{ doctorCode: colleague.doctor, chronicTreatmentLists: [{ lines: [{ full_name: 'Ramipril' }] }] }],
  );
});

test('the history leaves out bulky texts, and names a part that can’t be read', async () => {
  const { ask, db, patientId } = withPatient();
  const patient_id = patientId;
  insert(db, 'certificates_maternite', {
    patient_id,
    estimated_due_date: '2027-03-01',
    cns_response: 'BULK',
  });
  insert(db, 'demandes_adapto', { patient_id, data_json: '{"a":1}' });
  // A deleted row beside a live one: only the live one may appear, with its JSON already parsed.
  insert(db, 'demandes_adapto', { patient_id, data_json: '{}', deleted_at: '2026-01-01' });
  const parent_id = insert(db, 'files', { patient_id, name: 'scan.pdf', content: 'BULK' });
  // The extracted text belongs to the scan. It is named on the parent's row and isn't listed as a
  // file.
  insert(db, 'files', { patient_id, parent_id, name: 'scan.txt', content: 'BULK' });
  // Breaks one part of the history. The others must still come, with the broken one named in
  // "failed".
  db.script('DROP TABLE patient_memos');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const history = await ask('get-patient-aggregate-history', { patientId });
  expect(history).toMatchObject({
    certificatesMaternite: [{ estimated_due_date: '2027-03-01' }],
    demandesAdapto: [{ data: { a: 1 } }],
    files: [{ name: 'scan.pdf', child_file_name: 'scan.txt' }],
    failed: ['memos'],
  });
  // Looks through the whole answer, so a bulky text would be noticed under whichever field it
  // came.
  expect(JSON.stringify(history)).not.toContain('BULK');
});

// The number at the end says how many memos and allergies of the colleague are shown. A shared
// number isn't enough: the name must fit, and neither card's number may be generated.
test.each([
  ['the same person', {}, {}, 1],
  ['a stranger under that number', {}, { name: 'Ana', surname: 'Kirsch' }, 0],
  ['a generated number here', { no_matricule: 1 }, {}, 0],
  ['a generated number there', {}, { no_matricule: 1 }, 0],
])('a colleague’s record of %s', async (_, ownCard, theirCard, shown) => {
  const [{ ask, patientId }, colleague] = [withPatient(ownCard), withColleague(theirCard)];
  await ask('add-memo', { patientId, text: 'Own' });
  await colleague.ask('add-memo', { patientId: 40, text: 'Theirs' });
  await colleague.ask('save-fixed-data-by-patient-id', { patientId: 40, data: allergy('Latex') });
  const { colleagues } = await ask('get-colleagues-history', { patientId });
  expect(colleagues.flatMap(({ memos }) => memos)).toHaveLength(shown);
  expect(await ask('get-fixed-data-by-patient-id', { patientId })).toHaveLength(shown);
});

test('a colleague’s record of "Jean Paul" is asked about, and shown with its allergies once it is Jean’s', async () => {
  const [{ ask, patientId, doctor }, colleague] = [withPatient(), withColleague({ name: 'Jean Paul' })];
  await colleague.ask('save-fixed-data-by-patient-id', { patientId: 40, data: allergy('Latex') });
  const texts = () => ask('get-fixed-data-by-patient-id', { patientId });
  const doubtful = async () =>
    (await ask('get-doubtful-colleague-cards', { patientId })).colleagues.flatMap(
      ({ patientIds }) => patientIds,
    );
  // The cards share the number, but the first names differ. Until somebody answers, no allergy is
  // shown, and the card is listed as doubtful.
  expect([await texts(), await doubtful()]).toEqual([[], [40]]);

  const other = { doctorCode: colleague.doctor, patientId: 40 };
  await ask('answer-same-person', { patientId, other, isSame: true });
  expect([await texts(), await doubtful()]).toMatchObject([[{ text: 'Latex' }], []]);
  // The colleague's window gets the same answer.
  await colleague.ask('answer-same-person', {
    patientId: 40,
    other: { doctorCode: doctor, patientId },
    isSame: false,
  });
  // The later answer holds, also from the other side. The allergies are hidden again, and the card
  // isn't asked about once more, since "no" is an answer, too.
  expect([await texts(), await doubtful()]).toEqual([[], []]);
});

test('without the right at a colleague, nothing is written there, and no failure is told', async () => {
  const [{ ask, patientId }, colleague] = [withPatient(), withColleague()];
  const { id: memoId } = await colleague.ask('add-memo', { patientId: 40, text: 'Theirs' });
  const secretary = await colleague.userWithout('patients.profile');
  await expect(secretary('get-patient-aggregate-history', { patientId: 40 })).rejects.toThrow(
    'permission_denied',
  );

  const doctorCode = colleague.doctor;
  await expect(ask('delete-memo-for-doctor', { doctorCode, memoId })).rejects.toThrow(
    'target_doctor_unauthorized',
  );
  await expect(
    ask('save-colleague-fixed-data', { doctorCode, patientId: 40, data: allergy('') }),
  ).rejects.toThrow('target_doctor_unauthorized');
  // Missing rights aren't a failure: "failed" stays empty, and only isRestricted tells that there
  // may be more.
  expect(await ask('get-colleagues-history', { patientId })).toEqual({
    matricule,
    colleagues: [],
    failed: [],
    isRestricted: true,
  });
});

// The first row loses "Asthme" altogether and is reported. The second keeps it, and the third has
// it back by now. The fourth is like the first, except that the patient's other field still holds
// a text, and isn't reported.
test.each([
  ['an overwrite', 'Asthme', 'Goutte', 'Goutte', null, 1],
  ['an edit', 'Asthme', 'Asthme\nGoutte', 'Goutte', null, 0],
  ['a restored overwrite', 'Asthme', 'Goutte', 'Asthme', null, 0],
  ['a change beside a kept field', 'Asthme', 'Goutte', 'Goutte', 'Latex', 0],
])('the incident report on %s', async (_, before, after, current, otherField, count) => {
  const { ask, db, patientId } = withPatient();
  const fixed_data_id = insert(db, 'fixed_data', {
    patient_id: patientId,
    fixed_data_type_id: 1,
    text: current,
  });
  insert(db, 'fixed_data', { patient_id: patientId, fixed_data_type_id: 3, text: otherField });
  // Each entry holds the text that was replaced at that time. The two together give the change
  // from the first text to the second, and the one from there to the current text counts as the
  // later change.
  insert(db, 'fixed_data_history', { fixed_data_id, text: before, changed_at: '2025-01-01 10:00:00' });
  insert(db, 'fixed_data_history', { fixed_data_id, text: after, changed_at: '2025-02-01 10:00:00' });
  const { incidents } = await ask('get-fixed-data-incident-report');
  const incident = { matricule, changes: [{ oldText: before, newText: after }], laterChanges: [{}] };
  expect(incidents).toMatchObject(count ? [incident] : []);
});

test('other programs reach the record by its routes', async () => {
  const practice = await startTestServer();
  onTestFinished(() => practice.stop());
  const [{ port, token, db }, colleague] = practice.doctors;
  addCard({ db });
  // Her allergies are at the colleague, whose token isn't sent.
  const anna = { matricule: '1990010112345', name: 'Anna' };
  // The second card of this database, which the routes below reach as patient 2.
  addCard({ db }, anna);
  saveFixedDataWithConflicts(colleague, addCard(colleague, anna), allergy('Iode'));
  const type = { id: 1, name: 'Motif', position: 1, is_main: 1, is_active: 1, is_health_parameters: null };
  // The calls run in this order on one database and build on each other. The first makes the visit
  // that the last one reads, and the "Latex" written by matricule is what the next call runs into.
  const cases: [call: string, body: unknown, status: number, answer: unknown][] = [
    ['PUT consultation-data/patient/1', { data: { 1: 'Toux' } }, 200, { changes: 1, lastInsertRowid: 1 }],
    ['PUT consultation-data/types', { data: [type] }, 200, { success: true }],
    ['POST memos/patient/abc', { text: 'x' }, 400, { error: 'Invalid patient ID' }],
    ['DELETE memos/0', undefined, 200, { success: true }],
    ['POST auto-savings/patient/1/reset', { type: 'id' }, 422, { refusal: { code: 'invalid_input' } }],
    [`PUT fixed-data/patient/${matricule}`, { data: { 3: allergy('Latex')[0] } }, 200, { conflicts: [] }],
    [
      'PUT fixed-data/patient-id/1',
      { data: [{ fixed_data_type_id: 3, base_shown_text: null }] },
      200,
      { conflicts: [{ text: 'Latex' }] },
    ],
    ['PUT fixed-data/patient-id/2', { data: allergy('Iode, latex', 'Iode') }, 200, { conflicts: [] }],
    ['GET fixed-data/patient-id/2', undefined, 200, [{ text: 'Iode, latex' }]],
    ['POST fixed-data/restore', {}, 400, { error: 'historyId is required' }],
    [`POST chronic-treatment-lists/by-matricule/${matricule}`, { texts: ['Bas'] }, 201, 1],
    ['GET patient-aggregate/history/0', undefined, 400, { error: 'Invalid patient ID' }],
    [
      `GET patient-aggregate/history/by-matricule/${matricule}?person={"name":"Jean","surname":"Muller"}`,
      undefined,
      200,
      { consultations: [{ id: 1 }], invoices: [], failed: [] },
    ],
  ];
  for (const [call, body, status, answer] of cases) {
    const [method, path] = call.split(' ');
    // Only a call with a body names a content type.
    const response = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
      method,
      headers: { authorization: token, ...(body !== undefined && { 'content-type': 'application/json' }) },
      body: JSON.stringify(body),
    });
    // The call is passed along as the message, so that a failure tells which row it was. An
    // expected answer names only the fields that matter, as others may be there, too.
    expect([response.status, await response.json()], call).toMatchObject([status, answer]);
  }
});
