/*
 * Exercises the offline agenda through its operations, as a page would call them, from the choice
 * of the agenda to bookings, edits, reasons, notes and working hours. Most tests take a ready
 * agenda from `testAgendas` and book through its helpers, then read the day again to see what was
 * really stored. Refusals are checked by their codes, often together with a read that shows that
 * nothing changed.
 */
import { expect, onTestFinished, test } from 'vitest';
import { addDoctor, testPractice } from '../app/testing.ts';
import { setIsServer } from '../core/data/installation.ts';
import { type Change, onChange } from '../core/events.ts';
import { writeSetting } from '../db/settings.ts';
import { at, testAgendas } from './testing.ts';

test('an agenda is chosen once for the practice, and a later doctor joins it when he opens it', async () => {
  const { ask, db, doctor } = testPractice();
  setIsServer(true);
  // Until an agenda is chosen, neither source can answer, so even a read is refused.
  await expect(ask('agenda-persons')).rejects.toThrow('agenda_not_set_up');
  expect(await ask('agenda-registration')).toMatchObject({ practiceMode: 'none', canChooseAgenda: true });
  await ask('choose-offline-agenda');

  const colleague = addDoctor();
  // The colleague shares the practice's choice, but has no agenda of his own until he opens the
  // calendar.
  expect(await colleague.ask('agenda-registration')).toMatchObject({ offlineAgendaOpened: false });
  const open = () => colleague.ask('agenda-registration', { openCalendar: true });
  expect(await open()).toMatchObject({ practiceMode: 'offline', offlineAgendaOpened: true });
  const { persons } = await ask('agenda-practice-persons');
  expect(persons.map(({ doctorCode }) => doctorCode)).toEqual([doctor, colleague.doctor]);

  // A person whom the doctor has deleted must not come back when he opens the calendar again.
  await colleague.ask('delete-agenda-person', { id: persons[1]!.id });
  await open();
  expect(await colleague.ask('agenda-persons')).toEqual([]);

  // During a transfer reads still answer from the doctor's own database, while writes are refused
  // so that the data stays still.
  writeSetting(db, doctor, 'calendarPracticeMode', 'transferring');
  expect(await ask('agenda-persons')).toHaveLength(1);
  await expect(ask('add-agenda-person', { name: 'Léa' })).rejects.toThrow('calendar_transferring');
});

test('a range holds whatever overlaps it, however long ago it began, and only at its own doctor', async () => {
  const [{ ask, book, day, person }, colleague] = await testAgendas();
  const noteTypeId = (await ask('add-note-type', { name: 'Congé', color: '#64748b' })).id;
  const times = { startDatetime: '2024-06-01T00:00:00+02:00', endDatetime: at('06:00') };
  // The note begins on 1 June 2024 and ends at 06:00 on the day that is read, so a filter on the
  // start alone would lose it.
  await book('00:00', { appointmentType: 'note', noteTypeId, ...times });
  // With the usual 30 minutes this ends at midnight, just as the day begins. Touching the range
  // isn't overlapping, so it must not appear below.
  await book('00:00', { startDatetime: at('23:30', '02') });
  await book('08:00');
  // Answers are in UTC: midnight on 1 June at +02:00 is 22:00 on 31 May. A note has no place in
  // the queue, hence its 0.
  expect(await day()).toMatchObject([
    { startAt: '2024-05-31T22:00:00.000Z', appointmentStatus: 'busy', eventColor: '#64748b', queueNumber: 0 },
    { startAt: at('08:00'), endAt: at('08:30'), appointmentStatus: 'approved', personId: person },
  ]);
  // The person exists, but at the other doctor, so his id means nothing here.
  await expect(colleague.day('03', person)).rejects.toThrow('agenda_person_missing');
});

test('queue numbers count within slots of 90 minutes, and follow a new start', async () => {
  const [{ ask, book, day }] = await testAgendas();
  const numbers = async (of?: string) => (await day(of)).map(({ queueNumber }) => queueNumber);
  await book('08:30');
  const id = await book('08:00', { appointmentStatus: 'cancelled' });
  await book('09:00');
  // The sixth slot runs from 07:30 to 09:00 and its two appointments get 6 and 7, the cancelled
  // one included. The appointment at 09:00 is the first of the seventh slot, so it has 7 as well.
  expect(await numbers()).toEqual([6, 7, 7]);
  await ask('update-appointment', { id, start_at: at('00:10', '04') });
  // The sixth slot has one appointment left, with the number 6. The moved one, at 00:10, is the
  // first in the first slot of its new day.
  expect([await numbers(), await numbers('04')]).toEqual([[6, 7], [1]]);
});

test('an edit keeps the length, saves what was emptied, and refuses an end before the start', async () => {
  const [{ ask, book, read, reason }] = await testAgendas();
  const patient = () => ask('add-temp-patient', { surname: 'Lentz' }) as Promise<number>;
  const fields = {
    endDatetime: at('08:45'),
    doctorNote: 'À jeun',
    reasonId: reason,
    patientTempId: await patient(),
  };
  const id = await book('08:00', fields);
  const other = await patient();

  // Only the start is sent. The 45 minutes from 08:00 to 08:45 move along, so the end becomes
  // 10:45, and the fields that aren't named stay.
  await ask('update-appointment', { id, start_at: at('10:00') });
  expect(await read(id)).toMatchObject({
    endAt: at('10:45'),
    doctorNote: 'À jeun',
    reasonName: 'Consultation',
  });
  // A blank text and null both mean emptied, unlike a field that is left out.
  await ask('update-appointment', {
    id,
    doctor_note: ' ',
    appointment_reason_id: null,
    patient_temp_id: other,
  });
  expect(await read(id)).toMatchObject({ doctorNote: null, reasonName: null, patientTempId: other });

  // The new end is compared with the saved start, which is 10:00 since the first edit.
  await expect(ask('update-appointment', { id, end_at: at('09:00') })).rejects.toThrow(
    'agenda_end_before_start',
  );
  await expect(book('08:00', { endDatetime: at('07:00') })).rejects.toThrow('agenda_end_before_start');
  await expect(ask('update-appointment', { id, patient_temp_id: 5 })).rejects.toThrow(
    'agenda_patient_missing',
  );
  // The id is that of an appointment, and deleting a note must not reach it.
  await expect(ask('delete-agenda-note', { id })).rejects.toThrow('appointment_missing');
});

test('linked appointments are booked together or not at all, and once per request key', async () => {
  const [{ ask, book, day, person }] = await testAgendas();
  const nurse = (await ask('add-agenda-person', { name: 'Léa', role: 2 })).id;
  // The doctor's part at 08:00 is the parent, and the nurse's at 08:30 is the one that `book`
  // returns.
  const pair = { personId: nurse, parent: { personId: person, startDatetime: at('08:00') }, requestKey: 'k' };

  // No patient has the id 5. The refusal must undo the parent too, and leave the key `k` free for
  // the booking that follows.
  await expect(book('08:30', { ...pair, patientTempId: 5 })).rejects.toThrow('agenda_patient_missing');
  expect(await day()).toEqual([]);

  const id = await book('08:30', pair);
  // The same key brings back the first booking's id instead of a second pair.
  const retry = await ask('book-appointment', { ...pair, startDatetime: at('08:30') });
  expect(retry).toMatchObject({ appointmentId: id, repeated: true });
  expect(await day()).toMatchObject([{ childAppointments: [{ id, personFullName: 'Léa' }] }]);
  expect(await day('03', nurse)).toMatchObject([{ id, parentAppointment: { personId: person } }]);
});

test('a change announces only its person, on the day that it leaves and the day that it reaches', async () => {
  const [{ ask, book, person }] = await testAgendas();
  const id = await book('08:00');
  const changes: Change[] = [];
  // Listens only from here on, so that the booking itself isn't among the changes.
  onTestFinished(onChange((change) => changes.push(change)));
  await ask('update-appointment', { id, start_at: at('09:00', '20') });
  // One scope starts at the old time and one at the new, each two hours long. The days between
  // them aren't announced.
  expect(changes.map(({ scope }) => scope)).toEqual([
    { person, from: at('08:00'), to: at('10:00') },
    { person, from: at('09:00', '20'), to: at('11:00', '20') },
  ]);
});

test('deleting a reason keeps its appointments, a note type takes its notes, and a booked person stays', async () => {
  const [{ ask, book, day, person }] = await testAgendas();
  const reason = await ask('add-agenda-reason', {
    reasonName: { de: 'Impfung', fr: '' },
    durationMinutes: 5,
  });
  expect(reason).toMatchObject({ reasonName: { de: 'Impfung' }, persons: [{ personId: person }] });
  const type = await ask('add-note-type', { name: 'Réunion' });
  // No end is given, so the reason's 5 minutes set it to 08:05.
  await book('08:00', { reasonId: reason.id });
  await book('12:00', { appointmentType: 'note', noteTypeId: type.id });
  expect(await ask('agenda-note-types')).toMatchObject([{ usageCount: 1 }]);

  await ask('delete-agenda-reason', { id: reason.id });
  await ask('delete-note-type', { id: type.id });
  // The appointment keeps the length that it took from the reason, although the reason is gone.
  // The note at 12:00 went with its type.
  expect(await day()).toMatchObject([{ endAt: at('08:05'), appointmentReasonId: null }]);
  await expect(ask('delete-agenda-person', { id: person })).rejects.toThrow('HAS_APPOINTMENTS');
});

test('working hours are checked, replaced as a whole, and changed only with the right', async () => {
  const [{ ask, person, userWithout }] = await testAgendas();
  const monday = { dayOfWeek: 1, startTime: '08:00', endTime: '12:00' };
  const { id } = await ask('add-working-hours', { person, ...monday });
  await ask('update-working-hours', { person, id, ...monday, endTime: '13:00' });
  // The first row is valid and the second ends before it starts. The refusal must leave the saved
  // hours untouched, as the read below shows with 13:00.
  const hours = [monday, { ...monday, endTime: '07:00' }];
  await expect(ask('replace-working-hours', { person, hours })).rejects.toThrow('agenda_end_before_start');
  // A time that no clock shows already fails the check of the input, hence the other code.
  await expect(ask('add-working-hours', { person, ...monday, endTime: '25:00' })).rejects.toThrow(
    'invalid_input',
  );
  expect(await ask('agenda-working-hours', { person })).toMatchObject([{ id, endTime: '13:00:00' }]);

  const leave = { person, status: 'unavailable', startAt: at('00:00'), endAt: at('00:00', '08') } as const;
  const saved = await ask('add-hours-exception', leave);
  // Without this right the secretary still reads the exceptions, but can't add one.
  const secretary = await userWithout('settings.access');
  expect(await secretary('agenda-hours-exceptions', { person })).toEqual([saved]);
  await expect(secretary('add-hours-exception', leave)).rejects.toThrow('permission_denied');
});
