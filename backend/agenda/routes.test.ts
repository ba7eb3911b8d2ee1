/*
 * Drives a running test server over HTTP through the life of one booking: the agenda is set to
 * offline, a caller is entered and booked, the appointment loses its patient and then goes to a
 * colleague. The steps share the persons and the appointment found on the way, so they can't be
 * reordered.
 */
import { expect, onTestFinished, test } from 'vitest';
import { othersHeader } from '../network/routes.ts';
import { startTestServer } from '../server/testing.ts';
import { at } from './testing.ts';

test("a workstation books over HTTP, and moves to a colleague only with that doctor's token", async () => {
  const { doctors, stop } = await startTestServer();
  onTestFinished(stop);
  const [own, colleague] = doctors;
  const withColleague = (token: string) => ({
    'x-other-doctors': othersHeader({ [colleague.doctor]: { token, password: null } }),
  });
  // The route is a method and a path with a space between. The status isn't checked, so refusals
  // are compared by their body, and an empty body becomes null.
  async function ask(route: string, body?: object, more = {}) {
    const [method, path] = route.split(' ');
    const headers = {
      authorization: own.token,
      ...(body && { 'content-type': 'application/json' }),
      ...more,
    };
    const answer = await fetch(`http://127.0.0.1:${own.port}/api/${path}`, {
      method,
      headers,
      body: JSON.stringify(body),
    });
    return JSON.parse((await answer.text()) || 'null');
  }

  await ask('POST calendar/practice-mode/offline');
  expect(await ask('GET calendar/practice-mode')).toMatchObject({ mode: 'offline', isServer: true });
  // Without the colleague's token the list has only the own doctor's person.
  expect(await ask('GET calendar/offline-practice-persons')).toHaveLength(1);
  expect(await ask('DELETE calendar/manage/doctor/reasons/0')).toEqual({
    error: 'Invalid reason identifier',
  });
  expect(await ask('POST calendar/manage/practices/0/specialities', { doctorSpecialityId: 1 })).toEqual({
    error: 'Invalid practice identifier',
  });
  // With the token there are two. The list is sorted by name, and the next line makes sure that
  // the second is the colleague's.
  const [from, to] = await ask('GET calendar/practices/1/persons', undefined, withColleague(colleague.token));
  expect(to).toMatchObject({ doctor_code: colleague.doctor, offline_agenda: 1 });

  const patientTempId = await ask('POST patients-temp', { surname: 'Lentz', name: 'Noémie' });
  expect(await ask('GET search/patients?q=noemie&limit=80')).toMatchObject([
    { display_name: 'Lentz Noémie' },
  ]);
  const booking = { personId: from.id, startDatetime: at('08:00'), patientTempId };
  const { appointmentId } = await ask('POST calendar/book-appointment', booking);
  const day = () => ask(`GET calendar/appointments/person/${from.id}?from=${at('00:00')}&to=${at('23:00')}`);
  expect(await day()).toMatchObject([{ id: appointmentId, patientSurname: 'Lentz' }]);
  // The code is looked for anywhere in the answer, whatever its shape.
  const withAccount = { ...booking, patientIds: [0, 7] };
  expect(JSON.stringify(await ask('POST calendar/book-appointment', withAccount))).toContain(
    'agenda_patient_missing',
  );
  // Empty strings clear the patient, and are read back as null.
  await ask(`PUT calendar/appointments/${appointmentId}`, { patient_id: '', patient_temp_id: '' });
  expect(await ask(`GET calendar/appointments/${appointmentId}`)).toMatchObject({
    patientTempId: null,
    person: { id: from.id, full_name: from.full_name },
  });
  for (const path of [
    'patients/queue-summaries?ids=3,x,-1',
    'patients/3/estimations',
    'patients/3/prefactures',
  ])
    expect(await ask(`GET calendar/${path}`)).toEqual([]);

  const move = { fromPersonId: from.id, toPersonId: to.id, targetDoctorCode: colleague.doctor };
  const moveWith = (headers: object) =>
    ask(`PUT calendar/appointments/${appointmentId}/person`, move, headers);
  // Neither a missing nor a wrong token may move anything, or the move with the right one would no
  // longer find the appointment with `from`.
  for (const headers of [{}, withColleague('guess')])
    expect(await moveWith(headers)).toMatchObject({ code: 'target_doctor_unauthorized' });
  expect(await moveWith(withColleague(colleague.token))).toMatchObject({ ok: true, crossDoctor: true });
  expect(await day()).toEqual([]);
});
