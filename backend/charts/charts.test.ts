/*
 * Checks through the operations themselves that a perio exam can't be changed for another patient
 * or on a later day, and that an unknown percentile table is refused. The steps of the first test
 * build on one another, as they share one exam.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { addPatient } from '../patients/patients.ts';
import { jean } from '../patients/testing.ts';

test('an exam changes only on its day and for its patient', async () => {
  const practice = testPractice();
  const { ask, db } = practice;
  addPatient(practice, jean);
  const { lastInsertRowId: id } = await ask('add-perio-exam', { patientId: 1 });
  const update = (patientId: number, ppd = 4) =>
    ask('update-perio-exam', { id, patientId, data: { teeth: { 11: { sites: { b: { ppd } } } } } });
  // The wrong patient gets no error, just no change.
  expect([await update(2), await update(1)]).toEqual([{ changes: 0 }, { changes: 1 }]);
  await ask('update-perio-exam', { id, patientId: 1, examType: 'bpe' });
  // A depth of 20 is one above what the schema takes.
  await expect(update(1, 20)).rejects.toThrow('invalid_input');
  db.run`UPDATE perio_exams SET created_at = datetime('now', '-2 days')`;
  expect(await update(1, 5)).toEqual({ changes: 0 });
  // Still the 4 of the second update: changing only the type left the chart alone, and neither 20
  // nor 5 was stored.
  expect((await ask('get-perio-exam', { id })).data.teeth[11]!.sites).toEqual({ b: { ppd: 4 } });
});

test('an unknown percentile table is refused', async () => {
  await expect(testPractice().ask('set-growth-percentiles', { type: 'shoe-size', rows: [] })).rejects.toThrow(
    'not_found',
  );
});
