import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { addAppointment } from '#stand-ins/online/agenda.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { testPractice } from '../../../app/testing.ts';
import { onChange } from '../../../core/events.ts';
import { testOnlineBackend } from '../../../online/testing.ts';
import { refreshCalendarCopy, stopCalendarCopyJob } from './refresh.ts';

afterEach(stopCalendarCopyJob);

/** A moment of a day near today: the copy holds nothing else. */
const on = (days: number, hour = 0) => {
  // The hour is set first, in local time, and the day is shifted afterwards, so `on(1, 9)` is nine
  // o'clock tomorrow. `setDate` rolls over the end of a month by itself.
  const date = new Date();
  date.setHours(hour, 0, 0, 0);
  date.setDate(date.getDate() + days);
  return date.toISOString();
};

async function practice() {
  // Only these two functions are faked. `Date` stays real, and so does `delay`, which comes from
  // `node:timers/promises`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  const visit = (days: number, of = person) =>
    addAppointment(backend, doctor, { person_ids: [of.id], start_at: on(days, 9), end_at: on(days, 10) });
  const read = (from: number, to: number) =>
    here.ask('agenda-appointments', { person: person.id, from: on(from), to: on(to) });
  /** Lets the probes and their pauses pass. */
  async function settle<Answer>(asked: Promise<Answer>): Promise<Answer> {
    // Each turn passes 3,000 faked milliseconds and 20 real ones, as work that doesn't hang on a
    // faked timer needs real time to finish. A rejection ends the loop too, and returning `asked`
    // then hands it to the caller.
    let isSettled = false;
    const settled = () => {
      isSettled = true;
    };
    asked.then(settled, settled);
    while (!isSettled) {
      await vi.advanceTimersByTimeAsync(3_000);
      await delay(20);
    }
    return asked;
  }
  return { ...here, backend, standIn, doctor, person, visit, read, settle };
}

test('while the service is away, the copy shows the days that it knows, refuses changes, and gives way again', async () => {
  const { ask, backend, standIn, person, visit, read, settle } = await practice();
  const id = visit(1).id;
  await read(0, 3);
  // The two answers overlap and together cover days 0 to 5. The read of days 1 to 4 below fits in
  // neither alone, so the copy must join them.
  await read(2, 5);
  await ask('agenda-persons');
  backend.isDown = true;
  expect(await settle(read(1, 4))).toMatchObject([{ id, personId: person.id }]);
  expect(await ask('agenda-persons')).toMatchObject([{ id: person.id, name: person.name }]);
  expect(await ask('agenda-practice-status')).toMatchObject({ connection: { state: 'copy' } });
  // Day -1 lies before what was read, so the copy refuses instead of showing a day as empty that
  // it doesn't know.
  await expect(read(-1, 2)).rejects.toThrow('calendar_no_connection');
  // The count must stay the same: a change during the outage is refused without a request to the
  // service.
  const asked = standIn.requests.length;
  await expect(ask('update-appointment', { id, doctor_note: 'x' })).rejects.toThrow('calendar_no_connection');
  expect(standIn.requests).toHaveLength(asked);

  const told = vi.fn();
  onChange(({ kind }) => told(kind));
  backend.isDown = false;
  await settle(vi.waitUntil(() => told.mock.calls.flat().includes('appointments'), { timeout: 60_000 }));
  expect(await ask('agenda-practice-status')).toMatchObject({ connection: { state: 'online' } });
  await ask('update-appointment', { id, doctor_note: 'x' });
});

test('the copy doesn’t wait until a request on a dead line times out', async () => {
  const { backend, standIn, visit, read, settle } = await practice();
  const { id } = visit(1);
  await read(0, 3);
  backend.isDown = true;
  standIn.next('stall');
  const since = Date.now();
  expect(await settle(read(0, 2))).toMatchObject([{ id }]);
  expect(Date.now() - since).toBeLessThan(25_000);
});

test('a refusal and a short hiccup are no outage', async () => {
  const { ask, standIn, person, read, settle } = await practice();
  await expect(ask('agenda-appointment', { id: 1 })).resolves.toBeNull();
  standIn.next('refuse');
  await expect(settle(read(0, 1))).rejects.toMatchObject({ detail: { status: 503 } });
  // The next request is answered as usual, so one 503 hasn't switched the practice to the copy.
  expect(await ask('agenda-working-hours', { person: person.id })).toEqual([]);
  expect(await ask('agenda-practice-status')).toMatchObject({ connection: { state: 'online' } });
});

test('a refresh fills the copy without outside keys, and drops persons who are gone', async () => {
  const { ask, db, backend, doctor, person, visit, read, settle } = await practice();
  person.doctenaApiKey = 'key-of-the-practice';
  const nurse = openAgenda(backend, { ...doctor, name: 'Léa' }).person;
  for (const of of [person, nurse]) visit(40, of);
  await refreshCalendarCopy();
  const { connection } = await ask('agenda-practice-status');
  expect(Date.now() - Date.parse(connection.savedAt!)).toBeLessThan(60_000);
  // Searches the bytes of the whole database, so the key may not turn up in any table.
  expect(db.connection.serialize().includes('key-of-the-practice')).toBe(false);
  const copied = () => db.value<number>`SELECT count(*) FROM calendar_copy_appointments`;
  expect(copied()).toBe(2);

  // The next refresh reads a list of persons without the nurse, and the cleaning then drops her
  // visit: two rows become one.
  backend.agenda.persons.splice(backend.agenda.persons.indexOf(nurse), 1);
  await refreshCalendarCopy();
  expect(copied()).toBe(1);
  backend.isDown = true;
  // A refresh that meets the outage must leave the rows as they are, so the visit on day 40 can
  // still be read.
  await settle(refreshCalendarCopy());
  expect(await read(39, 42)).toHaveLength(1);
});
