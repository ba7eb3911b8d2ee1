/*
 * Tests moving an appointment to another person of the same doctor, and to another doctor, whose
 * agenda lies in a database of its own. The helper sets up two agendas and a move from the first
 * to the second; each test books at the source, moves, and compares what the days show afterwards.
 * Since no single transaction spans both databases, the last test breaks the move at several steps
 * and lets the outbox settle it.
 */
import { expect, test, vi } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { retryOutbox } from '../db/outbox.ts';
import { addPatient } from '../patients/patients.ts';
import { at, testAgendas } from './testing.ts';

/**
 * The number begins with the birth date that the twins test enters separately, 1985-03-15.
 */
const elise = { surname: 'Muller', name: 'Élise', matricule: withCheckDigits('19850315123') };

async function practice() {
  const [source, target] = await testAgendas();
  const toColleague = {
    fromPersonId: source.person,
    toPersonId: target.person,
    targetDoctorCode: target.doctor,
  };
  // The given fields come last and win over the defaults, so a test names only what differs.
  const move = (id: number, fields: object = {}) =>
    source.ask('move-appointment', { id, ...toColleague, ...fields });
  return { source, target, move };
}

test('within a doctor, only the dragged person is replaced, and both queues are renumbered', async () => {
  const { source, move } = await practice();
  const add = async (name: string) => (await source.ask('add-agenda-person', { name })).id;
  const [nurse, room] = [await add('Léa'), await add('Salle 2')];
  // The personId is emptied because bookEntry looks at personIds only when there is none.
  const id = await source.book('08:00', { personId: undefined, personIds: [source.person, room] });
  await source.book('08:30');
  const times = { startAt: at('00:10', '04'), endAt: at('00:20', '04') };
  // A null doctor code keeps the move within the source doctor.
  expect(await move(id, { toPersonId: nurse, targetDoctorCode: null, ...times })).toMatchObject({ ok: true });
  // A queue number is no plain count: the 08:30 appointment is now alone on this day and has 6.
  expect(await source.day()).toMatchObject([{ queueNumber: 6 }]);
  // The nurse has taken the place of the dragged person, while the room keeps its link. Both show
  // the same appointment at its new time.
  for (const person of [nurse, room])
    expect(await source.day('04', person)).toMatchObject([{ id, queueNumber: 1, ...times }]);
});

test("at another doctor, the patient gets that doctor's card, or none, never the old card's id", async () => {
  const { source, target, move } = await practice();
  const patientTempId = await source.ask('add-temp-patient', elise);
  // Both appointments share one card at the source, so the two moves differ only in what the
  // target knows by then.
  const [first, second] = [
    await source.book('08:00', { patientTempId }),
    await source.book('09:00', { patientTempId }),
  ];
  // An unrelated patient takes id 1 at the target, so an id carried over without comparing the
  // person could hit him.
  target.db.run`INSERT INTO patients (id, title, name, surname, matricule, address)
    VALUES (1, '', 'Paul', 'Weber', 1970010112345, '')`;

  expect(await move(first)).toEqual({ ok: true, appointmentId: first, crossDoctor: true });
  // Her own card appears between the two moves. Only the second appointment gets it; the first one
  // stays without.
  target.db.run`INSERT INTO patients (id, title, name, surname, matricule, address)
    VALUES (2, '', ${elise.name}, ${elise.surname}, ${elise.matricule}, '')`;
  await move(second);
  expect(await source.day()).toEqual([]);
  expect(await target.day()).toMatchObject([
    { id: first, patientSurname: 'Muller', externalPatientId: null },
    { id: second, patientSurname: 'Muller', externalPatientId: 2 },
  ]);
});

test("a twin's appointment under the number of his sister never becomes hers", async () => {
  const { source, target, move } = await practice();
  // Enters a card with name and phone first, and adds the number and birth date by an update. The
  // twins then differ in nothing but the first name.
  const enter = async ({ ask }: typeof source, name: string) => {
    const id = (await ask('add-temp-patient', {
      surname: elise.surname,
      name,
      phone: '621 00 00 00',
    })) as number;
    await ask('update-temp-patient', { id, matricule: elise.matricule, birth_date: '1985-03-15' });
    return id;
  };
  await enter(target, elise.name);
  const patientTempId = await enter(source, 'Tom');
  const moveAt = async (time: string) => move(await source.book(time, { patientTempId }));
  // At this point the target knows the sister only from her agenda card. Before the second move
  // she also gets a patient card with the same number.
  await moveAt('08:00');
  addPatient(target, elise);
  await moveAt('09:00');
  const tom = { patientFirstName: 'Tom', externalPatientId: null };
  expect(await target.day()).toMatchObject([tom, tom]);
});

test('a move that may not happen names its reason and changes nothing', async () => {
  const { source, target, move } = await practice();
  const noteTypeId = (await source.ask('add-note-type', { name: 'Réunion' })).id;
  // Each case has the expected code, the fields of the booking and, where needed, the fields of
  // the move.
  const cases: [code: string, booking: object, move?: object][] = [
    ['person_required', {}, { toPersonId: 0 }],
    ['invalid_time', {}, { startAt: at('09:00') }],
    ['target_doctor_not_on_server', {}, { targetDoctorCode: '30000003' }],
    ['target_person_not_found', {}, { targetDoctorCode: null }],
    ['not_found', { appointmentStatus: 'cancelled' }],
    ['status_not_movable', { appointmentStatus: 'finished' }],
    ['note_other_doctor', { appointmentType: 'note', noteTypeId }],
    ['linked_appointments', { parentId: await source.book('07:00') }],
    ['reason_not_available', { reasonId: source.reason }],
  ];
  for (const [code, booking, fields] of cases)
    expect(await move(await source.book('08:00', booking), fields)).toMatchObject({ ok: false, code });

  // Comes after the table because it changes the target for all later moves.
  await target.userWithout();
  expect(await move(await source.book('08:00'))).toMatchObject({ code: 'target_doctor_unauthorized' });
  expect(await target.day()).toEqual([]);
  // Refused moves leave their bookings in place: nine from the table, the parent at 07:00 and the
  // last one, so eleven.
  expect(await source.day()).toHaveLength(cases.length + 2);
});

test('a move that is cut off at either database ends in exactly one of them', async () => {
  const { source, target, move } = await practice();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const id = await source.book('08:00');
  const counts = async () => [(await source.day()).length, (await target.day()).length];
  // The trigger makes SQLite abort the named statement, which stands in for a failure at exactly
  // that step.
  const failOn = (event: string) =>
    `CREATE TRIGGER cut BEFORE ${event} BEGIN SELECT RAISE(ABORT, 'cut'); END`;

  // The target fails while it notes the move in its outbox, so its copy of the appointment must be
  // rolled back too.
  target.db.script(failOn('INSERT ON outbox'));
  await expect(move(id)).rejects.toThrow('cut');
  expect(await counts()).toEqual([1, 0]);
  target.db.script('DROP TRIGGER cut');

  // Now the copy exists but the source cannot let go of its row. The target can still delete, so
  // the copy is taken back, and the retry finds nothing left to move.
  source.db.script(failOn('DELETE ON calendar_appointments'));
  await expect(move(id)).rejects.toThrow('cut');
  source.db.script('DROP TRIGGER cut');
  retryOutbox(target);
  expect(await counts()).toEqual([1, 0]);

  // Neither finished nor undone, as after a crash between the two databases.
  for (const { db } of [source, target]) db.script(failOn('DELETE ON calendar_appointments'));
  await expect(move(id)).rejects.toThrow('cut');
  // Moving it back now would let the pending removal delete the only copy.
  const back = {
    id,
    fromPersonId: target.person,
    toPersonId: source.person,
    targetDoctorCode: source.doctor,
  };
  expect(await target.ask('move-appointment', back)).toMatchObject({ code: 'already_assigned' });
  source.db.script('DROP TRIGGER cut');
  // The source can delete again, so the retry carries out the pending removal and only the
  // target's copy remains.
  retryOutbox(target);
  expect(await counts()).toEqual([0, 1]);
});
