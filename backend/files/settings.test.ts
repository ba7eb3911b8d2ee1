/*
 * Tests the file labels that doctors share and the document categories of the patient app, through
 * the operations of a test practice.
 */
import { expect, test } from 'vitest';
import { addDoctor, testPractice } from '../app/testing.ts';
import { runHooks } from '../core/data/hooks.ts';

const label = { name: ' Cardio ', icon: 'IconHeart', color: '#ef4444', sort_order: 5 };

test('a label has one id at every doctor, also at one who joins later', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const { id } = await one.ask('create-file-label', label);
  await other.ask('update-file-label', { id, color: '#000000' });
  const newcomer = addDoctor('30000003');
  // Runs after the other doctor's change, so the newcomer must receive the black label and not the
  // red one first created.
  runHooks('doctor-created', newcomer.db, { doctor: newcomer.doctor });
  for (const { ask } of [one, other, newcomer])
    expect((await ask('get-file-labels'))[0]).toEqual({ ...label, id: 4, name: 'Cardio', color: '#000000' });

  await one.ask('delete-file-label', { id });
  expect(await other.ask('get-file-labels')).toHaveLength(3);
  // The deleted label had id 4, and its id isn't given out again.
  expect(await other.ask('create-file-label', label)).toEqual({ id: 5 });
  await expect(one.ask('update-file-label', { id, name: 'X' })).rejects.toMatchObject({ code: 'fileType' });
  await expect(one.ask('delete-file-label', { id: 1 })).rejects.toMatchObject({ code: 'fileType' });
});

test('the categories of the patient app are completed with their defaults', async () => {
  const { ask } = testPractice();
  await ask('set-patient-mobile-documents', { value: { scans: 'no', uploads: false, other: true } });
  const stored = await ask('get-patient-mobile-documents');
  expect(Object.keys(stored)).toHaveLength(8);
  // 'no' isn't a boolean, so `scans` gets its default, while the valid false stays and the absent
  // `remarkable` is filled in.
  expect(stored).toMatchObject({ scans: true, uploads: false, remarkable: false });
});
