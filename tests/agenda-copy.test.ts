import { afterAll, beforeAll, expect, test } from 'vitest';
import { addAppointment, addTempPatient } from '#stand-ins/online/agenda.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { type Application, startApplication } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { addPractice } from './practice.ts';

const backend = new Backend();
let application: Application;
let services: Awaited<ReturnType<typeof startOnlineServices>>;
beforeAll(async () => {
  services = await startOnlineServices(backend);
  application = await startApplication(async (data) => {
    addPractice(data);
    await goOnline(data, backend);
  });
});
afterAll(async () => {
  await application.stop();
  await services.close();
});

test('while the service is away the agenda shows its copy, refuses changes, and comes back by itself', async () => {
  const [doctor] = backend.doctors;
  const patient = addTempPatient(backend, doctor!, { surname: 'Muller', name: 'Élise' });
  const at = (hour: number) => new Date(new Date().setHours(hour, 0, 0, 0)).toISOString();
  const person_ids = [backend.agenda.persons[0]!.id];
  addAppointment(backend, doctor!, {
    ...{ patient_temp_id: patient.id, person_ids, start_at: at(10), end_at: at(11) },
  });
  const page = await application.openPage('/calendar');
  await page.waitForSelector('[data-queue-entry] ::-p-text(Muller)');

  backend.isDown = true;
  // Reloading drops what the page held in memory, so the entry seen next can't be left over from
  // before the outage.
  await page.reload();
  await page.waitForSelector('[data-testid=calendar-offline-copy-chip]');
  await page.waitForSelector('[data-queue-entry] ::-p-text(Muller)');
  expect(await page.$('[data-new-appointment]')).toBe(null);

  // Nothing reloads the page from here on: the button has to return on the open page.
  backend.isDown = false;
  await page.waitForSelector('[data-new-appointment]');
});
