import { expect, test } from 'vitest';
import type { Fields } from '#shared/changes.ts';
import { asObject } from '#shared/json.ts';
import { mapService } from '#stand-ins/map.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { dispatch } from '../../app/dispatch.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { testOnlineBackend } from '../../online/testing.ts';
import { askOnlineAgenda } from '../online/request.ts';

async function onlinePractice() {
  const [doctor, colleague] = [testPractice(), addDoctor()];
  const service = await testOnlineBackend(doctor, colleague);
  const { agenda } = service.backend;
  // The word `lift` is not one that our pages know: reading the practice answers an empty
  // accessibility list, while the stored record keeps the word.
  agenda.practices.push({
    id: 4,
    doctorId: 1,
    name: 'Cabinet',
    latitude: 49.6,
    accessibility: ['lift'],
  });
  agenda.persons.push({ id: 8, doctorId: 1, practiceId: 4, name: 'Dr Muster' });
  return { doctor, colleague, ...service };
}

test('a practice’s page reads, saves and clears what patients see, and no other doctor can', async () => {
  const { doctor, colleague } = await onlinePractice();
  const stored = await doctor.ask('agenda-practice', { practiceId: 4 });
  expect(stored).toMatchObject({
    practiceName: 'Cabinet',
    accessibility: [],
    workingHours: null,
    description: {},
  });
  // The answer calls the practice `id`, but the edit expects `practiceId`. Everything else that
  // was read can be sent back as it came.
  const { id: practiceId, ...practice } = stored;
  const saved = await doctor.ask('update-agenda-practice', {
    ...practice,
    practiceId,
    website: ' ',
    phoneNumber: '26 12',
    accessibility: ['parking'],
    workingHours: [[{ start_hour: 8, start_minute: 0, end_hour: 12, end_minute: 0 }], [], [], [], [], [], []],
  });
  expect(saved).toMatchObject({ website: null, phoneNumber: '26 12', accessibility: ['parking'] });
  await expect(
    doctor.ask('update-agenda-practice', {
      ...practice,
      practiceId,
      workingHours: [[]],
      website: 'javascript:1',
    }),
  ).rejects.toMatchObject({ code: 'invalid_input' });
  await expect(colleague.ask('agenda-practice', { practiceId: 4 })).rejects.toThrow();
});

test('two people edit a practice or a profile, and what the service knows beyond our pages stays', async () => {
  const { doctor, backend } = await onlinePractice();
  const practice = backend.agenda.practices.at(-1)!;
  const slot = { start_hour: 8, start_minute: 0, end_hour: 12, end_minute: 0 };
  // Builds seven days from the open ones: `week({ 1: [slot] })` has the slot at index 1 and empty
  // lists at the other six.
  const week = (days: Record<number, object[]>) => Array.from({ length: 7 }, (_, day) => days[day] ?? []);
  Object.assign(practice, {
    description: { fr: 'Bienvenue', pt: 'Bem-vindo' },
    workingHours: week({}),
    phoneNumber: null,
    website: null,
    rooms: 3,
  });
  // The base goes with each save, since the merge needs it to tell a change from a value that was
  // only read.
  const save = (changes: object, base: Fields) =>
    doctor.ask('update-agenda-practice', { practiceId: 4, ...changes, base });
  // Both saves start from the same empty base, so the second doesn't know of the first. `parking`
  // and day 1 have to survive when `elevator` and day 4 arrive.
  await save(
    { accessibility: ['parking'], workingHours: week({ 1: [slot] }) },
    { accessibility: [], workingHours: week({}) },
  );
  await save(
    { accessibility: ['elevator'], workingHours: week({ 4: [slot] }) },
    { accessibility: [], workingHours: week({}) },
  );
  // At the same moment.
  await Promise.all([
    save(
      { description: { de: 'Willkommen' }, website: 'www.cabinet.lu' },
      { description: {}, website: null },
    ),
    save({ phoneNumber: '26 12' }, { phoneNumber: null }),
  ]);
  // The order of the accessibility words shows the merge: what was stored, then what the second
  // person added, then the word unknown to our pages. The French and Portuguese texts stay because
  // neither save touched them, and `rooms` because no edit holds it.
  expect(practice).toMatchObject({
    name: 'Cabinet',
    description: { fr: 'Bienvenue', de: 'Willkommen', pt: 'Bem-vindo' },
    accessibility: ['parking', 'elevator', 'lift'],
    workingHours: week({ 1: [slot], 4: [slot] }),
    website: 'https://www.cabinet.lu',
    phoneNumber: '26 12',
    rooms: 3,
  });
  // The stored practice has no city, which is neither the base nor the new value. With three
  // different versions of one plain text there is nothing to merge.
  await expect(save({ city: 'Mersch' }, { city: 'Kehlen' })).rejects.toThrow('changed_meanwhile');
});

test('a profile is changed field by field', async () => {
  const { doctor } = await onlinePractice();
  const texts = {
    Common: { fr: 'Généraliste', pt: 'Médico' },
    Awards: { fr: 'Prix' },
    Hobbies: { fr: 'Vélo' },
  };
  // Reads and writes the service's route directly, so that the test sees the raw record with its
  // Portuguese text, not what our operation makes of it.
  const stored = async () => asObject(await askOnlineAgenda(doctor, 'GET calendar/manage/doctor'));
  const profile = { ...(await stored()), description: texts };
  await askOnlineAgenda(doctor, 'PUT calendar/manage/doctor', { json: profile });
  await doctor.ask('update-agenda-doctor', { firstName: 'Anne' });
  expect(await stored()).toMatchObject({ firstName: 'Anne', description: texts });
  // Clearing the only text of `Awards` removes the whole part. `Hobbies` isn't mentioned and
  // stays, as does the Portuguese text beside the changed French one.
  await doctor.ask('update-agenda-doctor', {
    description: { Common: { fr: 'Gériatre' }, Awards: { fr: null } },
    base: { description: { Common: { fr: 'Généraliste' }, Awards: { fr: 'Prix' } } },
  });
  expect(await stored()).toHaveProperty('description', {
    Common: { fr: 'Gériatre', pt: 'Médico' },
    Hobbies: { fr: 'Vélo' },
  });
});

test('two people who change a doctor’s specialities and languages keep both changes', async () => {
  const { doctor } = await onlinePractice();
  const speciality = (specialityId: number, isPrimary = false) => ({ specialityId, isPrimary });
  const choose = (
    mine: ReturnType<typeof speciality>[],
    base?: Partial<Record<'specialities', ReturnType<typeof speciality>[]>>,
  ) => doctor.ask('update-agenda-doctor-specialities', { specialities: mine, base });
  const start = [speciality(1, true), speciality(2)];
  await choose(start);
  await choose([speciality(1, true), speciality(2), speciality(3)], { specialities: start });
  // Against the base [1, 2] this removes 1 and makes 2 the principal one. The stored list is [1,
  // 2, 3] by now: 3 isn't in the base, so it counts as the other person's addition and stays.
  await choose([speciality(2, true)], { specialities: start });
  const stored = await doctor.ask('agenda-doctor-specialities');
  expect(stored).toMatchObject([speciality(2, true), speciality(3)]);
  // The principal one was 1 in the base, is 2 in the record and would become 3: two people chose
  // differently, so neither choice wins.
  await expect(choose([speciality(1), speciality(3, true)], { specialities: start })).rejects.toThrow(
    'changed_meanwhile',
  );

  await doctor.ask('update-agenda-doctor-languages', { languageIds: [1, 2] });
  // The first edit adds 3 and the second removes 1, both from [1, 2], which leaves [2, 3].
  for (const languageIds of [[1, 2, 3], [2]])
    await doctor.ask('update-agenda-doctor-languages', { languageIds, base: { languageIds: [1, 2] } });
  const spoken = await doctor.ask('agenda-doctor-languages');
  expect(spoken.map(({ languageId }) => languageId)).toEqual([2, 3]);
});

test('the service’s lists are answered whole, and a translation asks for no blank language', async () => {
  const { doctor, standIn } = await onlinePractice();
  expect((await doctor.ask('agenda-specialities'))[0]).toHaveProperty('name.de', 'Allgemeinmedizin');
  const texts = { text: 'Vaccin', sourceLanguage: 'fr' as const };
  await doctor.ask('translate-agenda-text', { ...texts, targetLanguages: ['de', ' '] });
  expect(JSON.parse(String(standIn.requests.at(-1)!.body))).toEqual({ ...texts, targetLanguages: ['de'] });
});

test('a reason keeps its texts in every language, although the service folds them', async () => {
  const { doctor } = await onlinePractice();
  const reason = {
    ...{ practiceId: 4, reasonName: { fr: 'Contrôle', de: 'Kontrolle', fallback: 'fr' as const } },
    ...{ durationMinutes: 15, color: null, isDefault: false, isPrivate: false, isAutoApprove: true },
    ...{ cancellationHoursBefore: 0, descriptionMessage: {}, isAttachmentRequired: false },
    ...{ attachmentRequirements: {}, patientType: 'all', maxPatientsPerSlot: 1 },
  };
  // Both calls below carry the same key, as a repetition after a lost answer would. The second
  // therefore has to answer the row of the first and not create another.
  const caller = { window: 'w', address: null, doctor: doctor.doctor, password: null, key: 'a' };
  const add = () => dispatch('add-practice-reason', reason, caller) as Promise<{ id: number }>;
  const { id } = await add();
  expect(await add()).toMatchObject({ id });
  await doctor.ask('update-practice-reason-persons', { practiceId: 4, id, personIds: [8] });
  const [listed] = await doctor.ask('practice-reasons', { practiceId: 4 });
  expect(listed).toMatchObject({
    reasonName: reason.reasonName,
    cancellationHoursBefore: 0,
    patientType: 'all',
    attachmentRequirements: {},
    persons: [{ personId: 8 }],
  });
  // The base says 15 minutes. After the first save the record says 20, so the same edit is refused
  // the second time, although it asks for what is already stored.
  const edit = { ...reason, id, durationMinutes: 20, base: listed! };
  await doctor.ask('update-practice-reason', edit);
  await expect(doctor.ask('update-practice-reason', edit)).rejects.toThrow('changed_meanwhile');
  await doctor.ask('delete-practice-reason', { practiceId: 4, id });
  expect(await doctor.ask('practice-reasons', { practiceId: 4 })).toEqual([]);
});

test('an address is found only by what it holds, and a silent service moves no marker', async () => {
  const { ask } = testPractice();
  // No map service is running yet, so the request fails and the answer is null instead of an
  // error.
  expect(await ask('geocode-practice-address', { city: 'Ettelbruck' })).toBe(null);
  const service = await testStandIn('VUZO_GEOCODER', mapService);
  // A house number without a street gives no search term, so the operation returns before it sends
  // anything, which the empty request list confirms.
  expect(await ask('geocode-practice-address', { houseNumber: '3' })).toBe(null);
  expect(service.requests).toEqual([]);
  // `L-9000` is not made of digits alone, so the postal code is left out of the search and the
  // city has to be enough.
  const found = await ask('geocode-practice-address', { city: 'Ettelbruck', postalCode: 'L-9000' });
  expect(found).toEqual({ lat: 49.8475, lng: 6.1042 });
  expect(service.requests[0]!.url.search).not.toContain('postalcode');
});
