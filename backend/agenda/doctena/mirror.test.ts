import { expect, test, vi } from 'vitest';
import { addTempPatient } from '#stand-ins/online/agenda.ts';
import { testPractice } from '../../app/testing.ts';
import { retryOutbox } from '../../db/outbox.ts';
import { testOnlineBackend } from '../../online/testing.ts';
import { at } from '../testing.ts';

async function connectedPractice() {
  // The failures are provoked, so their error messages would only clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  const { agenda } = backend;
  const person = Object.assign(agenda.persons[0]!, {
    ...{ doctenaPracticeId: 71, doctenaCalendarId: 72, doctenaApiKey: 'key' },
  });
  const patient = addTempPatient(backend, backend.doctors[0]!, { name: 'Anna', surname: 'Muster' });
  // `fields` is spread last and so overrides the defaults. The default key is fixed: two plain
  // `book()` calls count as the same request.
  const book = (fields: object = {}) =>
    here.ask('book-appointment', {
      ...{ personId: person.id, startDatetime: at('08:00'), patientTempId: patient.id },
      ...{ appointmentType: 'doctena', requestKey: 'key', ...fields },
    });
  /** Waits until nothing is left to do. */
  const settled = () =>
    vi.waitUntil(
      () => {
        // Each poll retries the outbox itself, then looks whether a row is left. An entry that
        // never gets through makes the test fail at the time limit.
        retryOutbox(here);
        return !here.db.get`SELECT 1 FROM outbox`;
      },
      { timeout: 60_000 },
    );
  // Characters 11 to 15 of the moment are its hour and minute, which gives texts such as '08:00
  // CONFIRMED'.
  const atPlatform = () =>
    agenda.doctenaAppointments.map((row) => `${row.start_date.slice(11, 16)} ${row.status}`);
  return { ...here, agenda, person, book, next: standIn.next, settled, atPlatform };
}

test('a visit is booked, moved, paid and cancelled at the platform as in the agenda', async () => {
  const { ask, agenda, book, atPlatform, settled } = await connectedPractice();
  const { appointmentId: id } = await book();
  expect(agenda.appointments).toMatchObject([
    { id, doctena_appointment_id: agenda.doctenaAppointments[0]!.id, doctena_practice_id: 71 },
  ]);
  // The steps build on each other, so their order matters. A note leaves the platform as it was.
  // The move to 10:00 during payment is not passed on at once: the platform stays at 09:00 and
  // learns the new time with the cancellation.
  const steps: [change: object, platform: string][] = [
    [{ start_at: at('09:00') }, '09:00 approved'],
    [{ doctor_note: 'Bras' }, '09:00 approved'],
    [{ appointment_status: 'paying' }, '09:00 confirmed'],
    [{ start_at: at('10:00') }, '09:00 confirmed'],
    [{ appointment_status: 'rejected' }, '10:00 CANCELLED'],
  ];
  for (const [change, platform] of steps) {
    await ask('update-appointment', { id, ...change });
    expect(atPlatform()).toEqual([platform]);
  }
  // Nothing left in the outbox may alter the result afterwards.
  await settled();
  expect(atPlatform()).toEqual(['10:00 CANCELLED']);
});

test('a visit goes on in the agenda when the platform has forgotten it, or its person was disconnected', async () => {
  const { ask, agenda, person, book, settled } = await connectedPractice();
  const { appointmentId: id } = await book();
  agenda.doctenaAppointments.length = 0;
  await ask('update-appointment', { id, appointment_status: 'in_progress' });
  Object.assign(person, { doctenaApiKey: null });
  await ask('update-appointment', { id, appointment_status: 'finished' });
  expect(agenda.appointments).toMatchObject([{ appointment_status: 'finished' }]);
  // Passes only if neither change leaves an entry that is retried forever.
  await settled();
});

test('a booking that the agenda refuses is taken back at the platform', async () => {
  const { agenda, book, atPlatform, settled } = await connectedPractice();
  await expect(book({ reasonId: 5 })).rejects.toThrow('agenda_service_refused');
  await settled();
  // The platform was booked first, so its booking is cancelled and stays in the list, while the
  // agenda has none.
  expect([agenda.appointments.length, atPlatform()]).toEqual([0, ['08:00 CANCELLED']]);
  // The same key again: a refused booking does not use it up, and a second one is made at the
  // platform.
  await book();
  expect(atPlatform()).toEqual(['08:00 CANCELLED', '08:00 CONFIRMED']);
});

test('wherever the line is cut, the agenda and the platform agree in the end', async () => {
  const { ask, agenda, book, next, atPlatform, settled } = await connectedPractice();
  for (const failure of ['cut', 'refuse'] as const) {
    for (const path of ['POST /doctena/appointments', 'POST /book-appointment']) {
      // Each pair of failure and path has its own key. Two times two gives the four bookings
      // expected below.
      const requestKey = `${failure} ${path}`;
      next(failure, path);
      await expect(book({ requestKey })).rejects.toThrow('doctena_booking_pending');
      await settled();
      // Asking again with the same key finds the finished booking and adds none.
      expect(await book({ requestKey })).toMatchObject({ repeated: true });
    }
  }
  expect(agenda.appointments).toHaveLength(4);
  expect(atPlatform()).toEqual(Array(4).fill('08:00 CONFIRMED'));

  const { id } = agenda.appointments[0]!;
  for (const [hour, path] of [
    ['09:00', 'PATCH /doctena'],
    ['10:00', 'PUT /appointments'],
  ] as const)
    for (const failure of ['refuse', 'cut'] as const) {
      next(failure, path);
      await expect(ask('update-appointment', { id, start_at: at(hour) })).rejects.toThrow();
      await settled();
      // Compares the two sides with each other and not with `hour`: either time will do, as long
      // as both have the same.
      expect(atPlatform()[0]).toContain(agenda.appointments[0]!.start_at.slice(11, 16));
    }
});

test('a retry that was changed since books nothing else at the platform than in the agenda', async () => {
  const { agenda, book, next, atPlatform, settled } = await connectedPractice();
  const inAgenda = () => agenda.appointments.map(({ start_at }) => start_at.slice(11, 16));
  const later = { startDatetime: at('09:00') };
  next('cut', 'POST /doctena/appointments');
  await expect(book()).rejects.toThrow('doctena_booking_pending');
  // Same key, other time: the first booking at 08:00 is the answer, and 09:00 is booked nowhere.
  expect(await book(later)).toMatchObject({ repeated: true });
  await settled();
  expect([inAgenda(), atPlatform()]).toEqual([['08:00'], ['08:00 CONFIRMED']]);

  const plain = { requestKey: 'plain', appointmentType: 'Arvelo' };
  next('cut', 'POST /book-appointment');
  await expect(book(plain)).rejects.toThrow();
  // The first try was for the agenda alone and did arrive there. The retry books 09:00 at the
  // platform, learns that the agenda keeps 08:00, and cancels 09:00 again before it returns.
  expect(await book({ ...plain, ...later, appointmentType: 'doctena' })).toMatchObject({ repeated: true });
  expect([inAgenda(), atPlatform()]).toEqual([
    ['08:00', '08:00'],
    ['08:00 CONFIRMED', '09:00 CANCELLED'],
  ]);
});

test('a change that the platform refuses for good names its patient, and can be put aside', async () => {
  const { ask, agenda, book, next, settled, ...here } = await connectedPractice();
  const { appointmentId: id } = await book();
  agenda.doctenaAppointments[0]!.isClosed = true;
  // The first request is cut, so the change goes to the outbox. Its retries then meet the closed
  // appointment.
  next('cut', 'PATCH /doctena');
  await expect(ask('update-appointment', { id, start_at: at('09:00') })).rejects.toThrow();
  // Retries until the entry is reported as stuck. The poll's first truthy value is that entry
  // itself.
  const stuck = await vi.waitUntil(async () => {
    retryOutbox(here);
    return (await ask('get-stuck-outbox-entries'))[0];
  });
  expect(stuck).toMatchObject({ canBePutAside: true, detail: { patient: 'Muster Anna' } });
  await ask('put-outbox-entry-aside', { id: stuck.id });
  // Would run into its time limit if the entry put aside still lay in the outbox.
  await settled();
  expect(await ask('get-stuck-outbox-entries')).toEqual([]);
});
