import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { testAccount } from '#backend/online/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { requestBooking } from '#stand-ins/online/waiting.ts';
import type { Application } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { startServer, startWorkstation } from './practice.ts';

/**
 * The tests choose an account by its position: 0 is Élise Muller, 1 is Nora Kayser, who has an id
 * of her own and no matricule.
 */
const backend = new Backend({
  accounts: [
    testAccount({ firstName: 'Élise', lastName: 'Muller', matricule: '1985031512345', phone: '621 000 001' }),
    testAccount({ id: 502, firstName: 'Nora', lastName: 'Kayser', matricule: undefined }),
  ],
});
let services: Awaited<ReturnType<typeof startOnlineServices>>;
let server: Application;
let workstation: Application;

beforeAll(async () => {
  services = await startOnlineServices(backend);
  // The port is chosen beforehand because both programs must be given the same one.
  const port = await freePort();
  server = await startServer(port, (data) => goOnline(data, backend));
  workstation = await startWorkstation(port);
});
// What was started last stops first. If a start failed, the later variables are still undefined
// and are passed over.
afterAll(async () => {
  await workstation?.stop();
  await server?.stop();
  await services?.close();
});

/** One red pixel. */
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Makes a request for today at the full hour, local time, even if that hour has passed. The person
 * and the reason are the backend's first ones, whichever account asks. The row it returns is
 * looked at again after the decision.
 */
function request(patient: number, hour: number) {
  const [person] = backend.agenda.persons;
  const [reason] = backend.agenda.reasons;
  const startAt = new Date();
  startAt.setHours(hour, 0, 0, 0);
  const files = [{ filename: 'ordonnance.png', mimeType: 'image/png', bytes: picture }];
  return requestBooking(backend, backend.doctors[0]!, backend.accounts[patient]!, {
    person: person!,
    reason,
    startAt,
    files,
  });
}

const waiting = (page: Page, count: number) => page.waitForSelector(`[data-waiting-count="${count}"]`);

test('a patient’s request shows on every computer without a reload, with its picture, and is decided once', async () => {
  const pages = [await server.openPage('/calendar'), await workstation.openPage('/calendar')] as const;
  // Both pages must have shown an empty list before the requests are made, so that the count of 2
  // can only come from an update of the open page.
  for (const page of pages) await waiting(page, 0);
  const rows = [request(0, 9), request(1, 10)];
  for (const page of pages) {
    await waiting(page, 2);
    await page.waitForSelector('nav a[href="/calendar"] ::-p-text(2)');
    await page.locator('[data-waiting-count]').click();
    await page.waitForSelector(`[data-waiting-request="${rows[0]!.id}"] img[src^="data:image/png"]`);
  }
  const [here, there] = pages;
  await here.locator(`[data-waiting-request="${rows[0]!.id}"] button ::-p-text(Approuver)`).click();
  // Once the approved request has gone from the other computer, the only button to refuse that is
  // left there belongs to the second request. Clicked sooner, it could hit the first.
  await there.waitForSelector(`[data-waiting-request="${rows[0]!.id}"]`, { hidden: true });
  await there.locator('button ::-p-text(Refuser)').click();
  await here.waitForSelector('[role=dialog] ::-p-text(Aucune demande n’attend votre réponse.)');
  for (const page of pages) await waiting(page, 0);
  // The rows keep the order in which they were requested: 9 o'clock was approved on one computer,
  // 10 o'clock rejected on the other.
  expect(rows.map((row) => row.appointment_status)).toEqual(['approved', 'rejected']);
});

test('on a small laptop, the agenda’s header takes two rows, and the choice of view stays in place', async () => {
  const page = await server.openPage('/calendar');
  await page.setViewport({ width: 911, height: 460 });
  await waiting(page, 0);
  // Rounded to whole pixels, so that a fraction does not make two controls of one row unequal.
  const topOf = (selector: string) =>
    page.$eval(selector, (control) => Math.round(control.getBoundingClientRect().top));
  for (const view of ['Semaine', 'Mois', 'File']) {
    await page.locator(`[aria-label=Vue] ::-p-text(${view})`).click();
    await page.waitForSelector(`[aria-label=Vue] [data-active] ::-p-text(${view})`);
    // The second row is told by its top edge: the choice of view must lie lower than the period
    // and exactly level with the button for a new appointment, in each view.
    const second = await topOf('[aria-label=Vue]');
    expect(second).toBeGreaterThan(await topOf('[data-period]'));
    expect(await topOf('[data-new-appointment]')).toBe(second);
  }
});

test('when the online agenda is away, the last requests stay and the doctor is named', async () => {
  const page = await server.openPage('/calendar');
  // Setting the length empties the same array that the backend holds, so the requests of earlier
  // tests no longer count.
  backend.agenda.appointments.length = 0;
  request(0, 11);
  await waiting(page, 1);
  await page.locator('[data-waiting-count]').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Muller Élise)');
  // The backend fails before the click, so the approval cannot get through and the request must
  // still be listed afterwards.
  backend.isDown = true;
  await page.locator('[role=dialog] button ::-p-text(Approuver)').click();
  await page.waitForSelector('::-p-text(Impossible d’approuver le rendez-vous)');
  await page.waitForSelector('[role=dialog] [role=alert] ::-p-text(Dr Anna Weber)');
  await page.waitForSelector('[role=dialog] ::-p-text(Muller Élise)');
  backend.isDown = false;
  await page.waitForSelector('[role=dialog] [role=alert]', { hidden: true });
});

test('a practice’s view names the doctor whose server is away, and catches up once it is back', async () => {
  const page = await workstation.open();
  // Only the path is replaced; the host and port stay those at which the workstation opened its
  // page.
  await page.goto(new URL('/calendar', page.url()).href);
  backend.agenda.appointments.length = 0;
  await waiting(page, 0);
  await page.locator('[aria-keyshortcuts=N]').click();
  await page.locator('[role=dialog] [role=radiogroup] ::-p-text(Note)').click();
  // This note is never saved. It is still in its field at the end only if the page has caught up
  // without a reload.
  await page.locator('[name=noteText]').fill('Réunion');
  await server.kill();
  const lost = '::-p-text(Pas de réponse pour l’agenda de Dr Anna Weber)';
  await page.waitForSelector(lost);
  // The request comes while the server is dead, so the server has to fetch it after its start for
  // the count to reach 1.
  request(0, 12);
  await server.start();
  await page.waitForSelector(lost, { hidden: true });
  await waiting(page, 1);
  expect(await page.$eval('[name=noteText]', (field) => (field as HTMLTextAreaElement).value)).toBe(
    'Réunion',
  );
});
