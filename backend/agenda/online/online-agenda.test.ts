import { expect, onTestFinished, test } from 'vitest';
import { addTempPatient, changeAppointment } from '#stand-ins/online/agenda.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { announce, onChange } from '../../core/events.ts';
import { testAccount, testOnlineBackend } from '../../online/testing.ts';
import { at } from '../testing.ts';

const elise = { surname: 'Muller', name: 'Élise', matricule: '1985031512377' };

async function onlinePractice() {
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  const [person, reason] = [backend.agenda.persons[0]!, backend.agenda.reasons[0]!];
  // Reads one person's whole day, by default that of the first person.
  const day = (of = person.id) =>
    here.ask('agenda-appointments', { person: of, from: at('00:00'), to: at('23:59') });
  // `fields` is spread last, so it can replace a default or take it away: a note passes `reasonId:
  // undefined`.
  const book = (time: string, fields: object = {}) =>
    here.ask('book-appointment', {
      ...{ personId: person.id, reasonId: reason.id, startDatetime: at(time) },
      ...fields,
    });
  return { ...here, backend, standIn, person, reason, day, book };
}

test('a patient is entered, found, booked once, moved in time and shown with his names', async () => {
  const { ask, db, book, day, reason, person, standIn } = await onlinePractice();
  const patientTempId = (await ask('add-temp-patient', elise)) as number;
  // Entering the patient has also made a local card, which keeps his id at the service. The later
  // answers must lead back to this card.
  const cardId = db.value<number>`SELECT id FROM patients WHERE remote_temp_id = ${patientTempId}`;
  expect(await ask('search-agenda-patients', { query: 'mull' })).toMatchObject([
    { source: 'patients_temp', id: patientTempId, displayName: 'Muller Élise', externalPatientId: cardId },
  ]);

  // The key stands for one intention. The second call with it returns the first appointment,
  // marked as repeated, instead of a second booking at 08:00.
  const requestKey = 'one press of the button';
  const { appointmentId: id } = await book('08:00', { patientTempId, requestKey });
  expect(await book('08:00', { patientTempId, requestKey })).toMatchObject({
    appointmentId: id,
    repeated: true,
  });
  // Only the start is sent. The appointment keeps its 30 minutes, so the end expected below is
  // 10:30.
  await ask('update-appointment', { id, start_at: at('10:00') });
  // The day and the first visits of the same range may cost one request between them. Counting
  // starts after the move, whose own requests don't matter here.
  const asked = standIn.requests.length;
  const range = { person: person.id, from: at('00:00'), to: at('23:59') };
  await day();
  expect(await ask('agenda-first-visits', range)).toEqual([{ id, isNewPatient: true, isNewToDoctor: true }]);
  expect(standIn.requests).toHaveLength(asked + 1);
  expect(await day()).toMatchObject([
    {
      ...{ id, startAt: at('10:00'), endAt: at('10:30'), appointmentStatus: 'approved', queueNumber: 1 },
      ...{ personId: person.id, appointmentReasonId: reason.id, eventColor: '#3b82f6' },
      ...{ patientFullName: 'Muller Élise', patientTempId, externalPatientId: cardId },
    },
  ]);
  const history = await ask('agenda-patient-history', { source: 'patients_temp', id: patientTempId });
  expect(history.appointments).toMatchObject([{ id, personId: person.id, personFullName: person.name }]);
});

test('an appointment leads to no deleted card, wherever it is read', async () => {
  const { ask, db, book, day } = await onlinePractice();
  const { appointmentId: id } = await book('08:00', { patientTempId: await ask('add-temp-patient', elise) });
  // The practice has a single card, so the query needs no condition. The service still holds the
  // card's number, and both ways of reading must replace it with null.
  await ask('delete-patient', { id: db.value<number>`SELECT id FROM patients`! });
  const read = [(await day())[0], await ask('agenda-appointment', { id })];
  expect(read).toMatchObject([{ externalPatientId: null }, { externalPatientId: null }]);
});

test('an empty answer wipes a filled day only if it is repeated', async () => {
  const { ask, backend, book, day, doctor } = await onlinePractice();
  await book('08:00', { patientTempId: await ask('add-temp-patient', elise) });
  expect(await day()).toHaveLength(1);
  const { appointments } = backend.agenda;
  // The round in which the rows come back must be first: the other leaves the agenda empty, and
  // there would be nothing left to take out.
  for (const isBack of [true, false]) {
    const rows = appointments.splice(0);
    // The rows were changed behind the back end's back, so the change has to be announced by hand.
    announce('appointments', doctor);
    const answer = day();
    // The rows return while `day()` is still waiting. It can give one appointment only if it
    // didn't settle for a first empty answer.
    if (isBack) setTimeout(() => appointments.push(...rows), 150);
    expect(await answer).toHaveLength(isBack ? 1 : 0);
  }
});

test('a booking whose answer was lost shows all the same', async () => {
  const { ask, book, day, standIn } = await onlinePractice();
  const patientTempId = await ask('add-temp-patient', elise);
  // Reading the empty day first matters: if that result were kept after the lost booking, the last
  // line would still find nothing.
  expect(await day()).toEqual([]);
  standIn.next('cut');
  const lost = book('08:00', { patientTempId, endDatetime: at('08:30') });
  await expect(lost).rejects.toThrow('service_outcome_unknown');
  expect(await day()).toHaveLength(1);
});

test('a patient is added once, though the answer was lost', async () => {
  const { ask, db, backend, standIn } = await onlinePractice();
  // The refused attempt leaves the local card behind, but no patient at the service.
  standIn.next('refuse');
  await expect(ask('add-temp-patient', elise)).rejects.toThrow('service_refused');
  const external_patient_id = db.value<number>`SELECT id FROM patients`;
  // Plays an earlier attempt that did reach the service: the patient carries the card's number, by
  // which the next attempt finds him and returns his id instead of adding another.
  const { id } = addTempPatient(backend, backend.doctors[0]!, { ...elise, external_patient_id });
  expect(await ask('add-temp-patient', elise)).toBe(id);
});

test('a patient whose addition failed is never taken for a namesake whom a colleague has added since', async () => {
  const { ask, backend, standIn } = await onlinePractice();
  const typed = { surname: 'Muller', name: 'Léa', phone: '621 111 111' };
  // The request is named so that a search sent before it isn't the one refused.
  standIn.next('refuse', 'POST /patients-temp');
  await expect(ask('add-temp-patient', typed)).rejects.toThrow('service_refused');
  // Same names and no card, but another phone. `listNamesakes` compares 621222222 with 621111111
  // and drops her, so the second attempt has to create a new patient.
  const namesake = addTempPatient(backend, backend.doctors[0]!, { ...typed, phone: '621 222 222' });
  expect(await ask('add-temp-patient', typed)).not.toBe(namesake.id);
});

test('whatever is added to the agenda is there once though the answer was lost, and again if it is wanted again', async () => {
  const { ask, backend, person, standIn } = await onlinePractice();
  Object.assign(person, { doctenaPracticeId: 71, doctenaCalendarId: 72, doctenaApiKey: 'key' });
  const reason = { reasonName: 'Vaccin', durationMinutes: 15 };
  const leave = { status: 'unavailable' as const, startAt: at('08:00'), endAt: at('18:00') };
  const hours = { dayOfWeek: 1, startTime: '08:00', endTime: '12:00' };
  const practiceReason = {
    ...{ practiceId: backend.agenda.practices[0]!.id, reasonName: { fr: 'Vaccin' }, durationMinutes: 15 },
    ...{ color: '#123456', isDefault: false, isPrivate: false, isAutoApprove: false },
    ...{ cancellationHoursBefore: null, descriptionMessage: {}, isAttachmentRequired: false },
    ...{ attachmentRequirements: {}, patientType: 'all', maxPatientsPerSlot: 1 },
  };
  const creations = [
    [
      'POST /patients-temp',
      'tempPatients',
      () => ask('add-temp-patient', { surname: 'Muller', name: 'Léa', phone: '621 111 111' }),
    ],
    [
      'POST /doctena/patients',
      'tempPatients',
      () =>
        ask('create-doctena-patient', { personId: person.id, patient: { surname: 'Weber', name: 'Luc' } }),
    ],
    ['POST /calendar/manage/doctor', 'reasons', () => ask('add-agenda-reason', reason)],
    ['POST /calendar/manage/doctor', 'noteTypes', () => ask('add-note-type', { name: 'Réunion' })],
    ['POST /calendar/appointment', 'persons', () => ask('add-agenda-person', { name: 'Léa', role: 2 })],
    [
      'POST /calendar/persons',
      'workingHours',
      () => ask('add-working-hours', { person: person.id, ...hours }),
    ],
    [
      'POST /calendar/persons',
      'exceptions',
      () => ask('add-hours-exception', { person: person.id, ...leave }),
    ],
    ['POST /calendar/manage/practices', 'reasons', () => ask('add-practice-reason', practiceReason)],
  ] as const;
  // With two rows before, the first call makes three and the cut one four. The next call must
  // recognise the lost row and stay at four, though an equal one from the first call is there too.
  // The last call is a new wish and makes five.
  for (const [request, table, create] of creations) {
    const rows = backend.agenda[table];
    const before = rows.length;
    await create();
    standIn.next('cut', request);
    await expect(create()).rejects.toThrow('service_outcome_unknown');
    await create();
    expect(rows).toHaveLength(before + 2);
    await create();
    expect(rows).toHaveLength(before + 3);
  }
});

test('an app account, a note and a linked pair read like the offline agenda’s', async () => {
  const { ask, backend, book, day } = await onlinePractice();
  const account = testAccount({ birthDate: '1980-01-01T00:00:00.000Z' });
  backend.accounts.push(account);
  const parentEntry = { personId: backend.agenda.persons[0]!.id, startDatetime: at('08:00') };
  // A pair is a parent appointment at 08:00 and a child booked with it. Both belong to the same
  // account of the patient app.
  const pair = {
    ...{ patientId: account.id, requestKey: 'pair' },
    parent: { ...parentEntry, patientId: account.id },
  };
  const parentAppointmentId = expect.any(Number);
  // The unknown reason makes the child fail after the parent has been booked, so the error carries
  // the parent's id.
  await expect(book('09:00', { ...pair, reasonId: 999 })).rejects.toMatchObject({
    detail: { parentAppointmentId },
  });
  // The same request key carries on with the parent that exists. The day below holds three
  // entries: parent, child and note; a second parent would shift them.
  const { appointmentId } = await book('09:00', pair);
  const noteTypeId = (await ask('add-note-type', { name: 'Réunion', color: '#ff0000' })).id;
  const note = { appointmentType: 'note', noteTypeId, noteText: 'Salle 2', reasonId: undefined };
  const { appointmentId: noteId } = await book('12:00', note);
  const [parent, child, written] = await day();
  expect(parent).toMatchObject({ childAppointments: [{ id: appointmentId }], patientSource: 'patients' });
  // The account's birth date is a full timestamp, of which the agenda shows the day alone.
  expect(child).toMatchObject({
    id: appointmentId,
    parentId: parent!.id,
    patientPublicKey: account.publicKey,
    patientBirthDate: '1980-01-01',
  });
  expect(written).toMatchObject({
    noteTypeName: 'Réunion',
    eventColor: '#ff0000',
    appointmentStatus: 'busy',
  });
  await ask('delete-agenda-note', { id: noteId });
  // The command deletes notes and treats an appointment's id as missing, so parent and child both
  // remain.
  await expect(ask('delete-agenda-note', { id: appointmentId })).rejects.toThrow('appointment_missing');
  expect(await day()).toHaveLength(2);
});

test('persons, hours, reasons and leaves are kept by the service', async () => {
  const { ask, person, backend } = await onlinePractice();
  person.doctenaApiKey = 'key-of-the-practice';
  // A change of name must leave the stored key alone. The answer tells that there is a key, and
  // neither it nor the list of persons may contain the key itself.
  const renamed = await ask('update-agenda-person', { id: person.id, name: 'Dr Livia' });
  expect(renamed).toMatchObject({ name: 'Dr Livia', role: 1, hasDoctenaKey: true });
  expect(backend.agenda.persons[0]).toMatchObject({ doctenaApiKey: 'key-of-the-practice' });
  expect(JSON.stringify(await ask('agenda-persons'))).not.toContain('key-of');

  const nurse = await ask('add-agenda-person', { name: 'Léa', role: 2 });
  const hours = { dayOfWeek: 1, startTime: '08:00', endTime: '12:00' };
  const { id } = await ask('add-working-hours', { person: nurse.id, ...hours });
  await ask('update-working-hours', { person: nurse.id, id, ...hours, endTime: '13:00' });
  // Added last but starting first, so the exact list below also checks the order by start. The
  // times come back with seconds.
  const early = await ask('add-working-hours', {
    person: nurse.id,
    ...hours,
    startTime: '07:00',
    endTime: '07:30',
  });
  expect(await ask('agenda-working-hours', { person: nurse.id })).toEqual([
    early,
    { id, dayOfWeek: 1, startTime: '08:00:00', endTime: '13:00:00' },
  ]);
  const leave = { status: 'unavailable' as const, startAt: at('08:00'), endAt: at('18:00') };
  await ask('add-hours-exception', { person: nurse.id, ...leave });
  expect(await ask('agenda-hours-exceptions', { person: nurse.id })).toMatchObject([leave]);

  // A plain name is stored as the French one.
  const reason = await ask('add-agenda-reason', { reasonName: 'Vaccin', personIds: [nurse.id] });
  expect(await ask('agenda-person-reasons', { person: nurse.id })).toMatchObject([
    { id: reason.id, reasonName: { fr: 'Vaccin' }, persons: [{ personId: nurse.id }] },
  ]);
  // Each update sends one field and must keep the others: the first keeps the name, the second the
  // persons. `[{}, {}]` checks that there are exactly two.
  const shared = await ask('update-agenda-reason', { id: reason.id, personIds: [nurse.id, person.id] });
  expect(shared).toMatchObject({ reasonName: { fr: 'Vaccin' }, persons: [{}, {}] });
  expect(await ask('update-agenda-reason', { id: reason.id, durationMinutes: 25 })).toMatchObject({
    ...{ reasonName: { fr: 'Vaccin' }, durationMinutes: 25 },
    persons: [{}, {}],
  });
});

test('what the service refuses reaches the user in his words, or in its own', async () => {
  const { ask, book, person, backend } = await onlinePractice();
  const patientTempId = (await ask('add-temp-patient', elise)) as number;
  // For things that don't exist the user gets the agenda's own error codes. The booking without a
  // patient passes on the service's status and sentence.
  await expect(ask('update-appointment', { id: 1, doctor_note: 'x' })).rejects.toThrow('appointment_missing');
  await expect(ask('agenda-working-hours', { person: 1 })).rejects.toThrow('agenda_person_missing');
  await expect(book('08:00')).rejects.toMatchObject({
    code: 'agenda_service_refused',
    detail: { status: 400, error: 'A patient is required' },
  });
  // The person can't be deleted once he has an appointment, and the error names him.
  await book('08:00', { patientTempId });
  await expect(ask('delete-agenda-person', { id: person.id })).rejects.toMatchObject({
    code: 'HAS_APPOINTMENTS',
    detail: { name: person.name },
  });
  // Comes last, because without the signed agreements the service refuses this doctor from here
  // on.
  backend.doctors[0]!.signed = [];
  await expect(ask('agenda-persons')).rejects.toMatchObject({ detail: { code: 'agreements_required' } });
});

test('after a change whose answer is lost, the pages show whether it was made', async () => {
  const { ask, person, backend, standIn } = await onlinePractice();
  const told: string[] = [];
  // `onChange` returns what ends the listening, which must happen even if the test fails.
  onTestFinished(onChange(({ kind }) => void told.push(kind)));
  standIn.next('cut', 'POST /calendar/manage/doctor/reasons');
  await expect(ask('add-agenda-reason', { reasonName: 'Vaccin', personIds: [person.id] })).rejects.toThrow(
    'service_outcome_unknown',
  );
  // The reason was stored beside the one from the setup although the command failed. The pages
  // therefore have to be told, or they would go on showing the old list.
  expect(backend.agenda.reasons).toHaveLength(2);
  expect(told).toContain('agendaSetup');
});

test('a move to a colleague takes the patient along, under the colleague’s own card', async () => {
  const source = testPractice();
  const target = addDoctor();
  const { backend, standIn } = await testOnlineBackend(source, target);
  const [from, to] = backend.agenda.persons;
  // The card number 9 belongs to the source doctor. The target has the same person as card 2, and
  // the moved appointment must show that number.
  const patient = addTempPatient(backend, backend.doctors[0]!, { ...elise, external_patient_id: 9 });
  const booking = { personId: from!.id, startDatetime: at('08:00'), patientTempId: patient.id };
  const { appointmentId: id } = await source.ask('book-appointment', booking);
  target.db.run`INSERT INTO patients (id, title, name, surname, matricule, address)
    VALUES (2, '', ${elise.name}, ${elise.surname}, ${elise.matricule}, '')`;
  const move = { id, fromPersonId: from!.id, toPersonId: to!.id, targetDoctorCode: target.doctor };
  // The refused move must leave things so that the very same command can succeed afterwards.
  standIn.next('refuse');
  await expect(source.ask('move-appointment', move)).rejects.toMatchObject({ detail: { status: 503 } });
  expect(await source.ask('move-appointment', move)).toEqual({
    ok: true,
    appointmentId: id,
    crossDoctor: true,
  });
  const range = { person: to!.id, from: at('00:00'), to: at('23:59') };
  expect(await target.ask('agenda-appointments', range)).toMatchObject([{ id, externalPatientId: 2 }]);

  // Changed directly at the service, so the back end learns of the finished status only when it
  // tries the move.
  changeAppointment(backend, backend.agenda.appointments[0]!, { appointment_status: 'finished' });
  const back = { id, fromPersonId: to!.id, toPersonId: from!.id, targetDoctorCode: source.doctor };
  // Listening begins after the first move, so only the second attempt is recorded. It is answered
  // with `ok: false`, not with an error, and both persons' columns are still announced, first the
  // one moved from.
  const told: unknown[] = [];
  onTestFinished(onChange(({ scope }) => void told.push(scope)));
  expect(await target.ask('move-appointment', back)).toMatchObject({ ok: false, code: 'status_not_movable' });
  expect(told).toEqual([{ person: to!.id }, { person: from!.id }]);
});

test('a person whom two doctors share is one column of the practice', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const { backend } = await testOnlineBackend(one, other);
  const [shared, own] = backend.agenda.persons;
  // The same person id now stands there twice, once for each doctor. Three rows must become two
  // columns, and each doctor who asks must find himself as the doctor of the shared one.
  backend.agenda.persons.push({ ...shared!, doctorId: own!.doctorId });
  for (const { ask, doctor } of [one, other]) {
    const { persons } = await ask('agenda-practice-persons');
    expect(persons).toHaveLength(2);
    expect(persons.find(({ id }) => id === shared!.id)!.doctorCode).toBe(doctor);
  }
});

test('other programs read a practice’s persons and practices, with the doctors that are here', async () => {
  const { ask, doctor, backend, person } = await onlinePractice();
  const practiceId = person.practiceId;
  // This doctor has an agenda in the same practice but no installation here. He is listed by name,
  // with null as his code.
  const elsewhere = { id: 9, name: 'Dr Muster', activationCode: '' };
  openAgenda(backend, elsewhere);
  expect(await ask('agenda-persons-of-practice', { practiceId })).toMatchObject([
    { id: person.id, doctor_code: doctor, offline_agenda: 0 },
    { full_name: elsewhere.name, doctor_code: null },
  ]);
  expect(await ask('agenda-practices-of-doctors', { doctorIds: [9] })).toMatchObject([{ id: practiceId }]);
  expect(await ask('agenda-doctor-id')).toEqual({ doctorExternalId: '1' });
});
