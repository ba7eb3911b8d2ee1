import { expect, test, vi } from 'vitest';
import { onlineStorage } from '#stand-ins/online/storage.ts';
import { requestBooking } from '#stand-ins/online/waiting.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';
import { testAccount, testOnlineBackend } from '../../online/testing.ts';
import { addPatient, setPatientBackendId } from '../../patients/patients.ts';
import { jean } from '../../patients/testing.ts';

/** A doctor with an online agenda, and a patient who asks for an appointment there. */
async function practiceWithRequest() {
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  const storage = await testStandIn('VUZO_ONLINE_STORAGE', onlineStorage);
  const [doctor] = backend.doctors;
  const [person] = backend.agenda.persons;
  const account = testAccount();
  backend.accounts.push(account);
  // No request exists until this is called. Each call adds one for the same person at the same
  // time, so two calls give a count of 2.
  const book = (files?: Parameters<typeof requestBooking>[3]['files']) =>
    requestBooking(backend, doctor!, account, {
      person: person!,
      startAt: new Date('2026-03-04T09:00'),
      files,
    });
  return { ...here, backend, standIn, storage, person: person!, account, book };
}

test('a request comes with the patient’s card, the marks of a new patient and what he attached', async () => {
  const { book, storage, ...here } = await practiceWithRequest();
  const { ask, userWithout } = here;
  book([{ filename: 'lettre.txt', mimeType: 'text/plain', bytes: Buffer.from('Bonjour') }]);
  const first = (await ask('waiting-appointments'))[0]!;
  // No card has been added yet, so all three lookups of `visitorOf` come back empty.
  expect(first).toMatchObject({ patientFullName: 'Muster Anna', localPatientId: null, isNewPatient: true });

  // The card that is linked to the patient's account wins over the one of the matricule.
  const anna = { ...jean, name: 'Anna', surname: 'Muster', matricule: '1980010112345' };
  // The same request now finds a card, which shows that the match is made on each reading and not
  // kept from the first.
  const ofMatricule = addPatient(here, anna);
  expect((await ask('waiting-appointments'))[0]!.localPatientId).toBe(ofMatricule);
  const linked = addPatient(here, jean) as number;
  // Once this card carries the account's id, the first lookup hits and the matricule, which still
  // leads to Anna's card, is not consulted.
  setPatientBackendId(here, linked, 501);
  expect((await ask('waiting-appointments'))[0]!.localPatientId).toBe(linked);

  const [attachment] = first.attachments;
  const opened = await ask('load-appointment-attachment', attachment!);
  expect(String(Buffer.from(opened.data, 'base64'))).toBe('Bonjour');
  const asNurse = await userWithout('patients.profile');
  await expect(asNurse('load-appointment-attachment', attachment!)).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // An empty key, no key, and a key of unchanged length whose last nine characters are
  // overwritten. Either code is accepted, as the refusal may concern the input or the opening of
  // the file.
  for (const keyWrappedForDoctor of [
    '',
    null,
    attachment!.keyWrappedForDoctor!.replace(/.{9}$/, 'AAAAAAAA='),
  ])
    await expect(
      ask('load-appointment-attachment', { ...attachment!, keyWrappedForDoctor }),
    ).rejects.toMatchObject({
      code: expect.stringMatching('appointment_attachment_unavailable|invalid_input'),
    });
  // Only the successful opening reached the storage. The call without permission and the three
  // with a bad key were refused before any file was fetched.
  expect(storage.requests).toHaveLength(1);
});

test('a request is approved once, and one that was withdrawn is refused', async () => {
  const { ask, backend, person, book } = await practiceWithRequest();
  const [wanted, withdrawn] = [book(), book()];
  const counts = {
    isOnline: true,
    total: 2,
    byPerson: [{ personId: person.id, personFullName: person.name, count: 2 }],
  };
  expect(await ask('waiting-counts')).toEqual(counts);
  expect(await ask('practice-waiting-counts', { practiceId: person.practiceId })).toEqual(counts);

  await ask('approve-waiting-appointment', { id: wanted.id });
  withdrawn.appointment_status = 'cancelled';
  // An approved request no longer waits, so rejecting it gets the same answer as rejecting a
  // withdrawn one.
  for (const { id } of [wanted, withdrawn])
    await expect(ask('reject-waiting-appointment', { id })).rejects.toMatchObject({
      code: 'waiting_request_gone',
    });
  // The late rejections must leave both statuses as they were.
  expect(backend.agenda.appointments.map((row) => row.appointment_status)).toEqual(['approved', 'cancelled']);
  expect(await ask('waiting-appointments')).toEqual([]);
});

test('a service that can’t be reached is a failure, and a doctor without an online agenda has no requests', async () => {
  const { ask, standIn } = await practiceWithRequest();
  await standIn.close();
  for (const call of ['waiting-appointments', 'waiting-counts'] as const)
    await expect(ask(call)).rejects.toMatchObject({ code: 'calendar_no_connection' });
  // The outcome is ignored: the service is already closed, and the checks below use another
  // practice.
  await ask('choose-offline-agenda').catch(() => {});
  vi.stubEnv('VUZO_ONLINE_BACKEND', '');
  const other = testPractice('30000003');
  expect(await other.ask('waiting-appointments')).toEqual([]);
  expect(await other.ask('waiting-counts')).toMatchObject({ total: 0, byPerson: [] });
});
