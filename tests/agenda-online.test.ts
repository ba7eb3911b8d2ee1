import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addAppointment, addTempPatient } from '#stand-ins/online/agenda.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { type Application, startApplication } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { addPractice } from './practice.ts';

const backend = new Backend();
let services: Awaited<ReturnType<typeof startOnlineServices>>;
let application: Application;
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

const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });

test('while the online agenda is away, its day stays on screen, and a visit goes on once it is back', async () => {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  const patient = addTempPatient(backend, doctor, { name: 'Élise', surname: 'Muller' });
  const start = new Date().setHours(12, 0, 0, 0);
  const visit = addAppointment(backend, doctor, {
    ...{ person_ids: [person.id], patient_temp_id: patient.id },
    ...{ start_at: new Date(start).toISOString(), end_at: new Date(start + 1_800_000).toISOString() },
  });
  const first = await application.openPage('/calendar');
  const begin = `[data-queue-entry="${visit.id}"] button::-p-text(Commencer)`;
  await first.waitForSelector(`[data-queue-entry="${visit.id}"]`);

  backend.isDown = true;
  await first.reload();
  await first.waitForSelector('[data-testid=calendar-offline-copy-chip]');
  await see(first, 'Muller Élise');
  expect(await first.$(`${begin}, [data-new-appointment]`)).toBe(null);

  backend.isDown = false;
  await first.locator(begin).click();
  await expect.poll(() => visit.appointment_status).toBe('in_progress');
  await first.waitForSelector('[data-new-appointment]');
});
