/*
 * Checks through the doctors' own requests that a child's fixed texts stay readable when a card or
 * a doctor goes, comes back or is merged. The starting point is one card per doctor, with the
 * texts on the first doctor's, where the others read them. The tests then remove or restore cards,
 * and the flat lists from the read helper show whether a text was lost or left in an old state.
 * Where a request would be led to a colleague's card, rows go into a database directly.
 */
import { renameSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { onHook } from '../../core/data/hooks.ts';
import { insert, sql } from '../../core/database.ts';
import { installFeatures } from '../../core/feature.ts';
import { closeDatabase } from '../../db/doctor-databases.ts';
import { createDoctor } from '../../doctors/doctors.ts';
import { features } from '../../features.ts';

/** Three doctors who each have a card of the same child. The first one writes his allergies. */
async function practice() {
  const doctors = [testPractice(), addDoctor('20000002'), addDoctor('30000003')].map((here) => {
    // The matching matricule and names let a lookup from one database find the child's card in the
    // others.
    const patientId = insert(here.db, 'patients', {
      ...{ uuid: sql`make_uuid()`, matricule: '1893120105732' },
      ...{ title: '', name: 'Jean', surname: 'Muller', address: '' },
    });
    return { ...here, patientId };
  });
  const [first, second, third] = doctors as [Doctor, Doctor, Doctor];
  // The first write makes this card the home, the second moves 'Latex' to its history. From here a
  // read gives ['Latex, iode', 'Latex'].
  await write(first, 'Latex');
  await write(first, 'Latex, iode');
  return { first, second, third };
}
type Doctor = TestDoctor & { patientId: number };

/**
 * The item has no base_text, and without one saveFixedDataWithConflicts writes the text without
 * looking for a conflict.
 */
const write = ({ ask, patientId }: Doctor, text: string, fixed_data_type_id = 3) =>
  ask('save-fixed-data-by-patient-id', { patientId, data: [{ fixed_data_type_id, text }] });

/** The allergies as a doctor reads them, with what they replaced. */
async function read({ ask, patientId }: Doctor) {
  const texts = await ask('get-fixed-data-by-patient-id', { patientId });
  const history = await ask('get-fixed-data-history', { patientId });
  // Current texts come first, then the replaced ones from newest to oldest.
  return [
    ...texts.filter((row) => row.fixed_data_type_id === 3).map(({ text }) => text),
    ...history.filter((entry) => entry.fixed_data_type_id === 3).map(({ text }) => text),
  ];
}

test('the allergies survive the doctor who wrote them first, and are the same for everybody once he is back', async () => {
  const { first, second, third } = await practice();
  expect(await first.ask('get-fixed-data-keepers')).toEqual([second.doctor, third.doctor]);
  await first.ask('delete-doctor');
  // Asked as the third doctor, so it doesn't matter which of the two colleagues took the texts
  // over.
  expect(await read(third)).toEqual(['Latex, iode', 'Latex']);
  await write(third, 'Latex, iode, arachides');
  createDoctor(first.doctor, { title: 'Dr', name: 'Paul', surname: 'Weber' });
  // findFixedDataHome prefers a doctor's own card. Had 'Latex, iode' stayed on it, the returning
  // doctor would miss 'arachides'.
  for (const doctor of [first, second, third])
    expect(await read(doctor)).toEqual(['Latex, iode, arachides', 'Latex, iode', 'Latex']);
});

test('a doctor whose texts can’t be written elsewhere stays', async () => {
  const { first, second, third } = await practice();
  // The second doctor has no field for the child yet, so the move must insert one. The trigger
  // makes that step fail, while reading still works.
  second.db.script(
    `CREATE TRIGGER fail BEFORE INSERT ON fixed_data BEGIN SELECT raise(ABORT, 'failed'); END`,
  );
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(first.ask('delete-doctor')).rejects.toThrow('failed');
  await expect(first.ask('delete-patient', { id: first.patientId })).rejects.toThrow('failed');
  // giveTexts runs before dropTexts, so its failure leaves the first card as it was.
  for (const doctor of [first, second, third]) expect(await read(doctor)).toEqual(['Latex, iode', 'Latex']);
});

test('neither card nor doctor goes while a colleague who reads the allergies there can’t be reached', async () => {
  const { first, second, third } = await practice();
  await third.ask('delete-doctor');
  const file = second.db.file;
  // Closed before the file is moved: requireColleagues compares the colleagues held with those
  // whose databases are open.
  closeDatabase(second.doctor);
  renameSync(file, `${file}.away`);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(first.ask('delete-patient', { id: first.patientId })).rejects.toThrow('colleague_away');
  await expect(first.ask('delete-doctor')).rejects.toThrow('colleague_away');
  renameSync(`${file}.away`, file);
  expect(await read(second)).toEqual(['Latex, iode', 'Latex']);
});

test('a deleted card leaves its texts and lists to a colleague, below his own, once the deletion is sure', async () => {
  const { first, second, third } = await practice();
  first.db.run`INSERT INTO fixed_data_types (id, name, position) VALUES (5, 'Vaccins', 5), (6, 'Sport', 6)`;
  // Id 6 stands for different types at the two doctors, so 'Football' can't go under it there. Id
  // 5 is free and comes over with its name.
  second.db.run`INSERT INTO fixed_data_types (id, name, position) VALUES (6, 'Régime', 5)`;
  await write(first, 'Tétanos', 5);
  await write(first, 'Football', 6);
  const { ask, patientId } = first;
  const id = await ask('create-chronic-treatment-list', { patientId, name: 'A', texts: ['Ramipril'] });
  await ask('update-chronic-treatment-list', { id, name: 'B', texts: ['Amlodipine'] });
  // Through a request this text would land on the first doctor's card, which is still the home.
  second.db
    .run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${second.patientId}, 3, 'Pollen')`;
  // Without a card the third doctor can't be a keeper, which leaves the second.
  third.db.run`DELETE FROM patients`;
  expect((await ask('get-patient-usage', { id: patientId })).fixedDataKeepers).toEqual([second.doctor]);

  let isRefused = true;
  // Makes the deletion fail late. The colleague must still have just 'Pollen' then, so the texts
  // may move only after the deletion has held.
  const refusal = onHook('patient-changed', () => {
    if (isRefused) throw new Error('unsettled');
  });
  installFeatures([...features, { hooks: [refusal] }]);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(ask('delete-patient', { id: patientId })).rejects.toThrow('unsettled');
  expect(await read(second)).toEqual(['Pollen']);

  isRefused = false;
  await ask('delete-patient', { id: patientId });
  // 'Pollen' was replaced just now by the joined text; 'Latex' is the history that came along from
  // the deleted card.
  expect(await read(second)).toEqual(['Pollen\n\nLatex, iode', 'Pollen', 'Latex']);
  const theirs = { patientId: second.patientId };
  expect(await second.ask('get-fixed-data-by-patient-id', theirs)).toMatchObject([
    { fixed_data_type_name: 'Allergies' },
    { fixed_data_type_name: 'Vaccins', text: 'Tétanos' },
  ]);
  expect(await second.ask('get-chronic-treatment-lists', theirs)).toMatchObject([
    { name: 'B', lines: [{ text: 'Amlodipine' }] },
  ]);
  expect(await second.ask('get-chronic-treatment-list-history', theirs)).toMatchObject([
    { before: { name: 'A', lines: [{ text: 'Ramipril' }] } },
  ]);

  // What the colleague could not take in is still here.
  await ask('restore-patient', { id: patientId });
  // 'Football' alone doesn't make this card the home, because standard types are looked for first.
  // The other two texts are read at the colleague's.
  expect(await ask('get-fixed-data-by-patient-id', { patientId })).toMatchObject([
    { text: 'Pollen\n\nLatex, iode' },
    { text: 'Tétanos' },
    { text: 'Football' },
  ]);
});

test('a card that comes back after all were deleted finds its texts again', async () => {
  const { first, second, third } = await practice();
  // With the third card no live one is left to take the texts, so they wait on that deleted card.
  for (const { ask, patientId } of [first, second, third]) await ask('delete-patient', { id: patientId });
  // The first card to return fetches the texts from the deleted one. The third then finds them at
  // a colleague's and fetches nothing.
  for (const doctor of [first, third]) {
    await doctor.ask('restore-patient', { id: doctor.patientId });
    expect(await read(doctor)).toEqual(['Latex, iode', 'Latex']);
  }
  // Lands on the first doctor's card, so the second can read this state only if no older copy is
  // left on his own.
  await write(third, 'Latex');
  await second.ask('restore-patient', { id: second.patientId });
  expect(await read(second)).toEqual(['Latex', 'Latex, iode', 'Latex']);
});

test('a merged card adds its texts to those that the patient has at a colleague’s', async () => {
  const { first, second } = await practice();
  const patientId = insert(second.db, 'patients', {
    ...{ uuid: sql`make_uuid()`, matricule: '1893120100000', no_matricule: 1 },
    ...{ title: '', name: 'Jean', surname: 'Muller', address: '' },
  });
  await write({ ...second, patientId }, 'Asthme', 1);
  // The surviving card has no fields of its own, so joinTexts moves 'Asthme' to the first doctor's
  // card, where both doctors read it beside the allergies.
  await second.ask('merge-patients', { id: second.patientId, otherId: patientId });
  for (const { ask, ...doctor } of [first, second]) {
    const texts = await ask('get-fixed-data-by-patient-id', { patientId: doctor.patientId });
    expect(texts.map(({ text }) => text).sort()).toEqual(['Asthme', 'Latex, iode']);
  }
});
