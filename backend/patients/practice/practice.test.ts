import { expect, test } from 'vitest';
import { dispatch } from '../../app/dispatch.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { setDoctorName } from '../../core/installation.ts';
import { readCard, writeCard } from '../cards/card.ts';
import { listPinnedPatients, pinPatient, unpinPatients } from '../search/recent-patients.ts';
import { jean } from '../testing.ts';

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
  const mine = writeCard(here.db, null, jean, { also: { updated_at: '2026-01-01 10:00:00' } });
  const theirs = writeCard(colleague.db, null, { ...jean, city: 'Wiltz' });
  const anna = writeCard(colleague.db, null, { ...jean, name: 'Anna', matricule: '1990010112345' });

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
  expect(readCard(here.db, mine)?.city).toBe('Wiltz');
  expect(await bring(anna)).toEqual({ patientId: mine + 1 });
  expect((await find('müller')).map(({ needsSync }) => needsSync)).toEqual([false, false]);
});

test('strangers who share a made-up number, or have none, stay apart', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const ask = asked(practice);
  const cards = { Luc: '1985071400000', Rui: '0' };
  for (const [name, matricule] of Object.entries(cards)) {
    writeCard(practice.here.db, null, { ...jean, name, matricule, noMatricule: true });
    writeCard(practice.colleague.db, null, { ...jean, name: `${name}as`, matricule, noMatricule: true });
  }
  const { persons } = await ask<Found>('search-practice-patients', { q: 'müller' });
  expect(persons).toHaveLength(4);
  const stranger = persons.find(({ label }) => label.includes('Lucas'))!;
  const bring = { fromDoctor: practice.colleague.doctor, patientId: stranger.bestRecord.id };
  await expect(ask('bring-patient', bring)).rejects.toThrow('patient_number_taken');
});

test('a baby under the number of his mother takes her card only when somebody has compared the two', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here, colleague } = practice;
  const ask = asked(practice);
  const mother = writeCard(here.db, null, { ...jean, name: 'Ana' }, { also: { updated_at: null } });
  const bring = { fromDoctor: colleague.doctor, patientId: writeCard(colleague.db, null, jean) };
  expect((await ask<Found>('search-practice-patients', { q: 'müller' })).persons).toMatchObject([
    { localPatientId: mother, needsSync: false },
    { localPatientId: null },
  ]);
  await expect(ask('bring-patient', bring)).rejects.toThrow('patient_number_taken');
  expect(readCard(here.db, mother)?.name).toBe('Ana');
  await ask('bring-patient', { ...bring, isCompared: true });
  expect(readCard(here.db, mother)?.name).toBe('Jean');
});

test('pinned and recent patients keep their order, each once', async () => {
  const practice = { here: testPractice(), colleague: addDoctor() };
  const { here } = practice;
  const ask = asked(practice);
  const ids = ['Luc', 'Eva'].map((name, index) =>
    writeCard(here.db, null, { ...jean, name, matricule: `198507141234${index}` }),
  ) as [number, number];
  for (const id of [ids[1], ids[0], ids[1]]) pinPatient(here, id);
  expect(listPinnedPatients(here.db).map(({ patient_name }) => patient_name)).toEqual(['Eva', 'Luc']);
  unpinPatients(here, ids[1]);
  expect(listPinnedPatients(here.db)).toHaveLength(1);
  unpinPatients(here);
  expect(listPinnedPatients(here.db)).toEqual([]);

  const open = (patientId: number, patientName: string) =>
    ask('add-recent-patient', { patientId, patientName });
  await open(1, 'Unknown doctor');
  setDoctorName('Dr Weber', here.doctor);
  for (const [id, name] of [
    [1, 'Luc'],
    [2, 'Eva'],
    [1, 'Luc'],
  ] as const)
    await open(id, name);
  expect(await ask('get-recent-patients', {})).toMatchObject([
    { patientName: 'Luc', doctorName: 'Dr Weber' },
    { patientName: 'Eva' },
  ]);
});
