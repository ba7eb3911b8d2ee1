/*
 * Drives the application the way a user would, to check what the demo shows, what it leaves behind
 * and who can reach it. Two tests click through a browser page, from the button that creates the
 * demo to a patient of its practice; the third starts without a window and talks to the demo's
 * ports with plain requests. Each test puts its own application into the shared variable, and the
 * hook after it stops that one, so a test must assign the variable rather than keep the
 * application to itself.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { testStandIn } from '#stand-ins/testing.ts';
import { monographs } from '#stand-ins/vidal.ts';
import { type Application, startApplication } from './application.ts';

let application: Application;
afterEach(() => application.stop());

test('one click on the first page leads into a practice to try, and it goes without a trace', async () => {
  application = await startApplication();
  const page = await application.open();
  await page.locator('button ::-p-text(Try the demo)').click();
  await page.waitForSelector('nav ::-p-text(Dolvan)');
  await page.locator('main input').fill('hoffmann');
  await page.waitForSelector('[role=option] ::-p-text(Hoffmann)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-patient-header] ::-p-text(Hoffmann)');

  await page.locator('header a[href="/demo"]').click();
  await page.waitForSelector('::-p-text(Sylvie Marchal)');
  await page.locator('button ::-p-text(Remove the demo)').click();
  await page.locator('[role=dialog] button ::-p-text(Remove)').click();
  await page.waitForSelector('button ::-p-text(Add a doctor)');
  // Serialising the storage puts its keys and values into one string, so the typed name is looked
  // for in both.
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('hoffmann');

  // Going back through the window's history must not recreate the demo.
  for (let steps = 0; steps < 3; steps++) {
    await page.goBack();
    await page.waitForSelector('button ::-p-text(Add a doctor)');
  }
  // The folder itself must still exist, because readdirSync throws for a missing one; it just may
  // not hold an entry.
  expect(readdirSync(join(application.data, 'doctors'))).toEqual([]);
});

test('the page of a medicine has its look and runs its scripts, but reaches nothing of the application', async () => {
  await testStandIn('VUZO_VIDAL_MONOGRAPHS', monographs);
  application = await startApplication();
  const page = await application.open();
  await page.locator('button ::-p-text(Try the demo)').click();
  await page.locator('main input').setTimeout(90_000).fill('hoffmann');
  await page.waitForSelector('[role=option] ::-p-text(Hoffmann)');
  await page.keyboard.press('Enter');
  await page.locator('[aria-label="Add a medicine"]').fill('paracetamol');
  await page.locator('[role=option] button[title=Vidal]').click();
  const frame = await (await page.waitForSelector('iframe[title^=Vidal]'))!.contentFrame();
  await frame.waitForSelector('::-p-text(Posologie d’exemple)');
  // The function runs inside the frame and can't see the variables of the test, which is why the
  // origin is handed over as an argument.
  const [look, ...reached] = await frame.evaluate(async (application) => {
    // With no-cors, a request that goes through resolves even if its answer can't be read. A
    // rejection therefore means that the frame couldn't make the request, not that the answer
    // merely lacked a header.
    const tries = [
      () => parent.document.title,
      () => localStorage.length,
      () => fetch(`${application}/color-scheme.js`, { mode: 'no-cors' }),
    ];
    // The async wrapper turns an error thrown at once, as by reading the parent's document, into a
    // rejected promise. Without it, the first such error would end the whole evaluation.
    const outcomes = await Promise.allSettled(tries.map(async (attempt) => attempt()));
    return [getComputedStyle(document.querySelector('h1')!).color, ...outcomes.map(({ status }) => status)];
  }, new URL(page.url()).origin);
  expect(look).toBe('rgb(0, 80, 160)');
  expect(reached).toEqual(['rejected', 'rejected', 'rejected']);
  await frame.locator('a[href="#end"]').click();
  await expect.poll(() => frame.evaluate(() => scrollY)).toBeGreaterThan(0);
  // Its own script handles this link.
  await frame.locator('#end a').click();
  expect(await frame.evaluate(() => scrollY)).toBeGreaterThan(0);
});

test('without a window, the demo serves its doctors at their ports, to this computer alone', async () => {
  application = await startApplication(undefined, ['--demo']);
  const file = join(application.data, 'multiPorts.json');
  /** Read anew each time: where a port was taken, the doctor has moved to another one. */
  const ask = (path: string, host = '127.0.0.1') => {
    const ports: { port: number; codePrestataire: string }[] = Object.values(
      JSON.parse(readFileSync(file, 'utf8')),
    );
    // While the file or the doctor's entry isn't there yet, this throws, and the poll below simply
    // asks again.
    const { port } = ports.find(({ codePrestataire }) => codePrestataire === '99000001')!;
    return fetch(`http://${host}:${port}/api/${path}`);
  };
  await expect
    .poll(() => ask('doctor/name').then((answer) => answer.json()))
    .toMatchObject({ title_name_surname: 'Dr Kestra Dolvan' });
  expect((await ask('patients')).status).toBe(403);
  for (const { address, internal, family } of Object.values(networkInterfaces())
    .flat()
    .map((each) => each!)) {
    // The loopback address counts as internal and is skipped. Since fetch resolves for whatever
    // HTTP status it gets, even 403, a rejection here means that no answer came from that address.
    if (!internal && family === 'IPv4') await expect(ask('doctor/name', address)).rejects.toThrow();
  }
});
