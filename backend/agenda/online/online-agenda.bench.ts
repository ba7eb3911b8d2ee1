import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import type { Desktop } from '#desktop/desktop.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { addAppointment, addTempPatient, appointmentAnswer } from '#stand-ins/online/agenda.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { timed } from '../../../tools/compare.ts';
import { addDoctor, openInstallation } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { activateInStandIn } from '../../online/testing.ts';
import { copyPeriods, refreshCalendarCopy } from './copy/refresh.ts';

/** Refreshes the copy of five persons with thirty appointments a day each: from nothing, and after all have changed. */
export async function bench() {
  const { close } = openInstallation();
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const here = addDoctor();
  const backend = new Backend();
  const doctor = activateInStandIn(backend, here);
  for (let person = 0; person < 5; person++) openAgenda(backend, doctor);

  // The service runs on another computer: here its long answers are ready before the clock starts.
  const answers = new Map<string, Buffer>();
  const serve = onlineBackend(backend);
  // The key is the start of the period alone, so whichever person is asked for, the same prepared
  // list comes back.
  const standIn = await startStandIn((request) =>
    request.url.pathname.startsWith('/appointments/person/')
      ? { body: answers.get(request.url.searchParams.get('from')!) }
      : serve(request),
  );
  process.env.VUZO_ONLINE_BACKEND = standIn.address;
  const refresh = async (name: string) => {
    const appointments = manyAppointments(backend, name);
    for (const { from, to } of copyPeriods()) {
      // The end is exclusive: an appointment that starts exactly at `to` isn't listed twice when
      // the next period begins there.
      const listed = appointments.filter(({ start_at }) => start_at >= from && start_at < to);
      answers.set(from, Buffer.from(JSON.stringify(listed)));
    }
    // Counts nothing until it is enabled, so neither the JSON made above nor the pause enters the
    // result.
    const held = monitorEventLoopDelay({ resolution: 1 });
    await delay(100);
    held.enable();
    const value = await timed(refreshCalendarCopy);
    held.disable();
    // The monitor counts in nanoseconds: 40,000,000 become 40 ms, a ratio of 0.8 to the 50
    // allowed.
    const longest = held.max / 1e6;
    return [
      {
        name: `${name}, longest hold of the back end`,
        value: longest,
        unit: 'ms',
        against: 50,
        ratio: longest / 50,
      },
      { name, value, unit: 'ms' },
    ];
  };
  try {
    const first = await refresh('copy of five persons, first time');
    const copied = here.db.value<number>`SELECT count(*) FROM calendar_copy_appointments`!;
    // Five persons with 91 × 30 appointments make 13,650. Three persons would give 8,190, so a
    // refresh that skipped two fails here instead of looking fast.
    if (copied < 9_000) throw new Error(`the copy has only ${copied} appointments`);
    return [...first, ...(await refresh('copy of five persons, all changed'))];
  } finally {
    await standIn.close();
    await close();
  }
}

/** One person's appointments of the three months that the copy holds. */
function manyAppointments(backend: Backend, doctor_note: string) {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  const contact = {
    phone: '621123456',
    email: 'jean@example.lu',
    street: 'rue de la Gare',
    city: 'Luxembourg',
  };
  const patient = addTempPatient(backend, doctor, { name: 'Jean', surname: 'Schmit', ...contact });
  const times = { start_at: new Date().toISOString(), end_at: new Date().toISOString() };
  const row = addAppointment(backend, doctor, {
    ...{ person_ids: [person.id], patient_temp_id: patient.id, doctor_note },
    ...times,
  });
  const answer = appointmentAnswer(backend, row, person);
  return Array.from({ length: 91 * 30 }, (_, index) => {
    // Index 31 is day 31 / 30 - 31 = -30, slot 1: 08:20 to 08:40 local time. The days run from 31
    // before today to 59 after.
    const opening = new Date(`${addDays(localDay(), Math.floor(index / 30) - 31)}T08:00:00`);
    const [start_at, end_at] = [index % 30, (index % 30) + 1].map((slot) =>
      new Date(+opening + slot * 20 * 60_000).toISOString(),
    );
    return { ...answer, id: index + 1, start_at: start_at!, end_at };
  });
}
