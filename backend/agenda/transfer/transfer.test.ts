import { afterEach, expect, test } from 'vitest';
import { getPractice, setIsServer } from '../../core/data/installation.ts';
import { onChange } from '../../core/events.ts';
import { readSetting, writeSetting } from '../../db/settings.ts';
import { testOnlineBackend } from '../../online/testing.ts';
import { addPatient, readCard, updatePatient } from '../../patients/patients.ts';
import { insertEntry } from '../offline/entries.ts';
import { testAgendas } from '../testing.ts';
import { getCalendarTransferStatus, setCalendarTransferStatus } from './progress.ts';
import { recoverInterruptedCalendarTransfer } from './transfer.ts';

// A status left at 'running' would make the next test's start be refused.
afterEach(() => setCalendarTransferStatus({ state: 'idle', done: 0, total: 0 }));

type Agenda = Awaited<ReturnType<typeof testAgendas>>[number];

/** Two doctors who are ready to move: 450 appointments, of which the last is linked to the first, and 3 of a colleague. */
async function readyPractice() {
  // Both agendas start offline. The operation refuses to start unless this computer is the server,
  // and each doctor who moves needs his id and his seed.
  const [one, other] = (await testAgendas()) as [Agenda, Agenda];
  setIsServer(true);
  const service = await testOnlineBackend(one, other);
  const cardId = addPatient(one, { surname: 'Muster', name: 'Anna', birthDate: '1980-01-01' }) as number;
  const { tempPatientId } = await one.ask('add-temp-patient-from-card', { localPatientId: cardId });
  const parentId = await one.book('08:00', { patientTempId: tempPatientId, reasonId: one.reason });
  // The linked appointment begins an hour before its parent, so an order by start time would put
  // it ahead of the row it refers to.
  await one.book('07:00', { patientTempId: tempPatientId, parentId });
  one.db.transaction(() => {
    // 448 rows and the two booked above make 450. They go straight into the table in one
    // transaction, which spares 448 bookings through the operation.
    for (let index = 0; index < 448; index++) {
      const row = { start_at: '2025-04-01 08:00:00', end_at: '2025-04-01 09:00:00' };
      insertEntry(one.db, { ...row, patient_temp_id: tempPatientId, doctor_note: `${index}` }, [one.person]);
    }
  });
  for (const time of ['10:00', '11:00', '12:00']) await other.book(time);
  return { one, other, cardId, ...service };
}

/** Runs a transfer to its end. */
async function transfer(here: Agenda, onProgress: (done: number) => void = () => {}) {
  // The listener is in place before the start, so that no change of status is missed, not even
  // that of a very short run.
  const ended = new Promise<void>((resolve) => {
    const stop = onChange(() => {
      const { state, done } = getCalendarTransferStatus();
      // Any announced change leads here, so the same count can be reported more than once. The
      // callers guard against that with a flag of their own.
      if (state === 'running') return onProgress(done);
      stop();
      resolve();
    });
  });
  // The answer comes as soon as the work has begun, and only the listener tells when it has ended.
  expect(await here.ask('start-calendar-transfer')).toEqual({ ok: true });
  await ended;
  return getCalendarTransferStatus();
}

// Eight runs fail, one for each kind of failure at each point, and a ninth has to finish what they
// left.
test('however often a transfer is cut, every appointment is online once in the end', async () => {
  const { one, other, cardId, backend, standIn } = await readyPractice();
  const noteTypeId = (await one.ask('add-note-type', { name: 'Réunion' })).id;
  const note = await one.book('06:00', { appointmentType: 'note', noteTypeId });
  for (const failure of ['cut', 'refuse'] as const)
    for (const point of [0, 201, 401, 451]) {
      let isArmed = false;
      const status = await transfer(one, (done) => {
        // Only the first report at or past the point arms the failure. A later one in the same run
        // would arm another, which could then hit the next run.
        if (isArmed || done < point) return;
        isArmed = true;
        standIn.next(failure);
      });
      expect(status.state).toBe('interrupted');
      // The count is kept when a run breaks off, and the failure was armed only once it had
      // reached the point.
      expect(status.done).toBeGreaterThanOrEqual(point);
      // The practice works on meanwhile.
      await one.book('13:00', { doctorNote: `${failure} ${point}` });
      // The note goes away between two runs. If the first has sent it already, a later one must
      // take it back, since the comparison below expects only what the databases still hold.
      if (point === 0 && failure === 'cut') await one.ask('delete-agenda-note', { id: note });
    }
  // 450 and 3 appointments, the note and the 8 bookings made between the runs are 462, less the
  // deleted note 461.
  expect(await transfer(one)).toEqual({ state: 'done', done: 461, total: 461 });

  // The local rows are written as the service shows them, with the doctor's place in the list as
  // his online id. The first doctor's row at '2025-04-01 08:00:00' with note 0 becomes '1
  // 2025-04-01T08:00:00.000Z 0'.
  const expected = [one, other].flatMap(({ db }, index) =>
    db.all<{
      start: string;
      note: string | null;
    }>`SELECT start_at AS start, doctor_note AS note FROM calendar_appointments`.map(
      ({ start, note }) => `${index + 1} ${start.replace(' ', 'T')}.000Z ${note}`,
    ),
  );
  const online = backend.agenda.appointments.map(
    (row) => `${row.doctorId} ${row.start_at} ${row.doctor_note}`,
  );
  // Both lists are sorted because the order of arrival doesn't matter. An appointment sent twice
  // or left out would still make them differ.
  expect(online.sort()).toEqual(expected.sort());
  expect(backend.agenda.persons).toHaveLength(2);
  // The person has a new id online and keeps the offline one as `formerId`.
  expect((await one.ask('agenda-persons')).map(({ formerId }) => formerId)).toEqual([one.person]);
  expect(backend.agenda.reasons).toHaveLength(2);
  const [parent] = backend.agenda.appointments.filter(({ start_at }) => start_at.startsWith('2025-03-03T08'));
  // The link must point to the parent's online id, as its local id means nothing there.
  expect(backend.agenda.appointments.filter(({ parent_id }) => parent_id === parent!.id)).toHaveLength(1);
  const [patient] = backend.agenda.tempPatients;
  expect(patient).toMatchObject({ surname: 'Muster', external_patient_id: cardId });
  // The card has to follow to the online id too, or it would point to a temporary patient of the
  // former agenda.
  expect(readCard(one.db, cardId)!.remote_temp_id).toBe(patient!.id);
  expect(getPractice()).toEqual({
    practiceId: backend.agenda.practices[0]!.id,
    practiceName: 'Cabinet Exemple',
  });
  // The colleague started nothing himself, but the mode changes in all databases.
  expect((await other.ask('agenda-practice-status')).mode).toBe('transferred');
});

test('a card that changes during the transfer is online as it is now', async () => {
  const { one, backend, cardId } = await readyPractice();
  let isChanged = false;
  await transfer(one, (done) => {
    // At 300 of 453 the run is under way. The transfer sends a doctor again as long as his
    // patients have changed since its start, so the new surname still has to arrive, and in the
    // same row.
    if (isChanged || done < 300) return;
    isChanged = true;
    updatePatient(one, cardId, { surname: 'Weber' });
  });
  expect(backend.agenda.tempPatients.map(({ surname }) => surname)).toEqual(['Weber']);
});

test('after a crash the agenda goes back offline, or on if a database had already changed over', async () => {
  const [one, other] = (await testAgendas()) as [Agenda, Agenda];
  // Sets up what a crash leaves: a mode for each database and the same run in both, by which the
  // recovery sees that they belong together.
  const crashed = (modes: string[]) => {
    for (const [index, { db, doctor }] of [one, other].entries()) {
      writeSetting(db, doctor, 'calendarPracticeMode', modes[index]!);
      writeSetting(db, doctor, 'calendarTransferRun', 'run');
    }
    recoverInterruptedCalendarTransfer();
    return [one, other].map(({ db }) => readSetting(db, 'calendarPracticeMode'));
  };
  expect(crashed(['transferring', 'transferring'])).toEqual(['offline', 'offline']);
  // The counts were in memory and are lost with the process, so they start again at zero.
  expect(getCalendarTransferStatus()).toEqual({ state: 'interrupted', done: 0, total: 0 });
  // One database that has changed over proves that everything was online, so the other follows it
  // instead of going back.
  expect(crashed(['transferred', 'transferring'])).toEqual(['transferred', 'transferred']);
});

// The checks are made in a fixed order, and each step here clears one obstacle to reach the next.
test('only a practice that is ready starts, and nobody with coming appointments stays behind', async () => {
  const [one, other] = (await testAgendas()) as [Agenda, Agenda];
  const start = (...excludedCodes: string[]) => one.ask('start-calendar-transfer', { excludedCodes });
  const refused = (reason: string) => ({ ok: false, reason });
  expect(await start()).toEqual(refused('not_server'));
  setIsServer(true);
  expect(await start(one.doctor, other.doctor)).toEqual(refused('empty'));
  expect(await start()).toEqual(refused('not_ready'));
  // Only the first doctor is made ready. The second stays at step 'id', so he can only be left
  // behind.
  await testOnlineBackend(one);
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString();
  const id = await other.book('08:00', { startDatetime: tomorrow });
  expect(await one.ask('list-transfer-doctors')).toMatchObject([
    { code: one.doctor, step: 'ready', appointmentCount: 0, hasFutureAppointments: false },
    { code: other.doctor, step: 'id', appointmentCount: 1, hasFutureAppointments: true },
  ]);
  expect(await start(other.doctor)).toEqual(refused('future_appointments'));
  // A rejected appointment no longer counts as coming, so its doctor may now stay behind.
  await other.ask('update-appointment', { id, appointment_status: 'rejected' });
  const cardId = addPatient(other, { surname: 'Muster', name: 'Anna', birthDate: '1980-01-01' }) as number;
  await other.ask('add-temp-patient-from-card', { localPatientId: cardId });
  expect(await start(other.doctor)).toEqual({ ok: true });
  expect(await start()).toEqual(refused('running'));
  // His agenda is closed for writing as well, though he was left out: the mode is set in all
  // databases of the practice.
  await expect(other.book('09:00')).rejects.toThrow('calendar_transferring');
  await expect.poll(() => getCalendarTransferStatus().state).toBe('done');
  // His patients aren't online, where their ids are other people's.
  expect(readCard(other.db, cardId)!.remote_temp_id).toBeNull();
});
