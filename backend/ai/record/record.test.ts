/*
 * Exercises the reading of a patient's record for a model, from the period's arguments to the
 * finished answer, against test practices with their own databases. Most tests insert rows or save
 * files for one or two doctors, then call the local `read`, which parses the period, gathers the
 * parts inside an operation and builds the answer. The same matricule is given to each inserted
 * patient, and that is how a colleague's record is recognised as the same person's. The last test
 * checks only the refusal of bad periods.
 */
import { expect, test } from 'vitest';
import { addMonths, localDay } from '#shared/dates.ts';
import { resultFiles } from '#stand-ins/lab-program.ts';
import { runOperation } from '../../app/dispatch.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { insert } from '../../core/database.ts';
import { type Call, operation } from '../../core/operation.ts';
import { saveRegiboxFileFromClient } from '../../labs/inbox/save-delivery.ts';
import { parseRecordPeriod, type RecordPeriod } from './period.ts';
import { buildRecordReadAnswer, readPatientRecordForAi } from './read-record.ts';

interface Answer {
  [section: string]: unknown;
  /**
   * `doctor` is there only when the answer joins the parts of more than one doctor.
   */
  consultations: { date: string; doctor?: string; fields: Record<string, string> }[];
  complete_since?: string;
}

/** Reads as the tool `read_record` does. */
function read(
  { doctor }: TestDoctor,
  patientId: number,
  period: object = {},
  workstation: Partial<Pick<Call, 'ofPractice'>> = {},
): Promise<Answer> {
  const parsed = parseRecordPeriod(period) as RecordPeriod;
  // A throwaway operation, because `ask` and `ofPractice` exist only on a running call.
  const asked = operation('GET test', {
    needs: 'user',
    // `workstation` is spread last, so a test can replace `ofPractice` with its own.
    run: (_, { ask, ofPractice }) =>
      readPatientRecordForAi({ ask, ofPractice, ...workstation }, patientId, parsed),
  });
  return runOperation(asked, {}, { window: 'w', address: null, doctor, password: null }).then(
    (record) => buildRecordReadAnswer(record, parsed, 'read_record') as Answer,
  );
}

const addPatient = ({ db }: TestDoctor) =>
  insert(db, 'patients', {
    ...{ matricule: 1985031512316, title: 'Madame', name: 'Élise', surname: 'Muller', address: '' },
    birth_date: '1985-03-15',
  });

const visit = ({ db }: TestDoctor, patientId: number, createdAt: string, data: object) =>
  insert(db, 'consultation_data', {
    patient_id: patientId,
    created_at: createdAt,
    data: JSON.stringify(data),
  });

/**
 * Relative to today, so that the visit stays within the default twelve months whenever the tests
 * run.
 */
const lastMonth = `${addMonths(localDay(), -1)} 09:30:00`;

test('a model reads the record of the whole practice, for the last year unless it asks for more', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const [patientId, theirs] = [addPatient(one), addPatient(other)];
  // One field of each kind: plain text, an "n" that must vanish, and measures stored as JSON.
  visit(one, patientId, lastMonth, { 1: 'Toux', 2: 'n', 4: '{"sys":"120","dia":"80"}' });
  // Older than the default period, so it may only show up in the `older` count until everything is
  // asked for.
  visit(one, patientId, '2015-02-01 10:00:00', { 1: 'Vertiges' });
  visit(other, theirs, `${localDay()} 08:00:00`, { 1: 'Fièvre' });
  await one.ask('save-fixed-data-by-patient-id', {
    patientId,
    data: [{ fixed_data_type_id: 3, text: 'Pénicilline' }],
  });

  const answer = await read(one, patientId);
  expect(answer).toMatchObject({
    patient: { name: 'Muller Élise', birth_date: '1985-03-15', sex: 'female', matricule: '1985031512316' },
    doctors: [{ doctor_id: '10000001' }, { doctor_id: '20000002' }],
    fixed_data: [{ text: 'Pénicilline', doctor: 'Dr Médecin 10000001' }],
    older: { consultations: 1, oldest: '2015-02-01' },
  });
  // Takes the field's name from the practice's own data types instead of fixing it here.
  const [here] = (await one.ask('get-patient-aggregate-history', { patientId })).consultationDataTypes;
  // The colleague's visit comes first because it is newer, although the own doctor's part leads
  // the list of parts.
  expect(answer.consultations.map(({ doctor, fields }) => [doctor, fields[here!.name]])).toEqual([
    ['Dr Médecin 20000002', 'Fièvre'],
    ['Dr Médecin 10000001', 'Toux'],
  ]);
  // Exactly two fields, which shows that the "n" was dropped.
  expect(Object.values(answer.consultations[1]!.fields)).toEqual([
    'Toux',
    'blood pressure systolic 120 mmHg, blood pressure diastolic 80 mmHg',
  ]);
  // Spaces and capitals around "all" don't matter; the visit of 2015 now joins the two recent
  // ones.
  expect((await read(one, patientId, { since: ' ALL ' })).consultations).toHaveLength(3);
});

test('a model reads each part of a laboratory’s request, but no value that was replaced, and when a draft was begun', async () => {
  const practice = testPractice();
  const patientId = addPatient(practice);
  // The second potassium result replaces the partial one, while the smear under its own title adds
  // to the request and replaces nothing.
  const sent = [
    { status: 'Partiel', analysis: 'Potassium', value: 6.8 },
    { analysis: 'Potassium', value: 4.1 },
    { title: 'BACTERIOLOGIE', analysis: 'Frottis', value: 'négatif' },
  ] as const;
  // Saved one after the other, since the order of arrival decides which result is the later one.
  for (const [index, result] of sent.entries()) {
    const xml = { name: `${index}.xml`, bytes: resultFiles({ matricule: '1985031512316', ...result }).xml };
    await saveRegiboxFileFromClient(practice, { xml, patientId, contentType: 1 });
  }
  insert(practice.db, 'auto_savings', {
    ...{ patient_id: patientId, consultation_data_type_id: 1, text: 'Toux', begun_at: '2025-11-03 09:00:00' },
  });

  const { lab_results, drafts_not_saved_yet } = await read(practice, patientId, { since: 'all' });
  const values = (lab_results as { values: string }[]).map((result) => result.values).join();
  // Two remain of three: the final potassium and the smear. The replaced one moves to the
  // documents.
  expect([lab_results, values]).toMatchObject([{ length: 2 }, expect.stringContaining('4.1')]);
  expect(values).toContain('Frottis');
  expect(values).not.toContain('6.8');
  expect(drafts_not_saved_yet).toMatchObject([{ begun: '2025-11-03', text: 'Toux' }]);

  // File 1 is the first one saved, the partial result.
  await practice.ask('update-file', { fileId: 1, description: 'Rappeler' });
  const noted = await read(practice, patientId, { since: 'all' });
  // The note is shown with the mark of a replaced result, and the next line makes sure that it
  // doesn't bring the old value back.
  expect(noted.documents).toMatchObject([{ note: 'Rappeler', replaced_by_a_later_result: true }]);
  expect(JSON.stringify(noted)).not.toContain('6.8');
});

test('a long record is read in pieces that never split a moment, and together give everything', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const [patientId, theirs] = [addPatient(one), addPatient(other)];
  for (let index = 0; index < 60; index++) {
    // The day follows from the month, as 3 divides 12, so the 60 visits share twelve moments, five
    // to each: 0, 12, 24, 36 and 48 all fall on 2020-01-01. At some 4000 characters a visit, a
    // moment takes about 20,000, and an answer of 80,000 with its head has room for three.
    const at = `2020-${String(1 + (index % 12)).padStart(2, '0')}-0${1 + (index % 3)} 09:30:00`;
    // Every fourth visit belongs to the colleague, so the pieces must also fit together across two
    // doctors' parts.
    visit(index % 4 ? one : other, index % 4 ? patientId : theirs, at, { 1: `${index} ${'x'.repeat(4000)}` });
  }
  const seen: string[] = [];
  let before: string | undefined;
  // The limit ends the loop if `complete_since` ever stopped moving back; the check after it would
  // then fail.
  for (let pieces = 0; pieces < 20; pieces++) {
    const answer = await read(one, patientId, { since: 'all', before });
    // Each text begins with its index, which is enough to recognise the visit.
    seen.push(...answer.consultations.map(({ fields }) => Object.values(fields)[0]!.split(' ')[0]!));
    // `before` excludes its own moment, so passing on the last complete date neither repeats nor
    // skips a visit.
    before = answer.complete_since;
    if (!before) break;
  }
  expect(before).toBeUndefined();
  // Comparing the sorted numbers with 0 to 59 catches a lost visit as well as one given twice.
  expect(seen.map(Number).sort((a, b) => a - b)).toEqual(Array.from({ length: 60 }, (_, index) => index));
});

test('a model at a workstation that knows one doctor is told who else notes something', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const [patientId, theirs] = [addPatient(one), addPatient(other)];
  await other.ask('create-chronic-treatment-list', { patientId: theirs, texts: ['Xarelto'] });
  // Nobody answers and nobody fails, so the colleague's name can only come from the notes that the
  // own part reports elsewhere.
  const ofPractice = async () => ({ answers: [], failed: [] });
  expect(await read(one, patientId, {}, { ofPractice })).toMatchObject({
    fixed_data: [],
    doctors_not_reached: ['Dr Médecin 20000002'],
  });
  // With the real `ofPractice` the colleague is asked, and so no longer counts as unreached.
  expect(await read(one, patientId)).not.toHaveProperty('doctors_not_reached');
});

test.each([
  [{ since: 'yesterday' }, 'since must be a date like "2024-01-31", or "all".'],
  [{ before: '2024-02-31' }, expect.stringContaining('before must be a date')],
])('%o is refused with what it should be', (period, error) => {
  expect(parseRecordPeriod(period)).toEqual({ error });
});
