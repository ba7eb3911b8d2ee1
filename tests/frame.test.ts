/*
 * Tests what surrounds the daily pages: settings, the print dialog, duty mode, the question for an
 * address and the alerts. The first two tests share one application over a practice's data,
 * together with a local server that plays the host of the training video. The other three each
 * start an application on data of their own and stop it when the test finishes, so they can't
 * disturb the shared one.
 */
import { once } from 'node:events';
import { mkdtempSync, renameSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

const videoHost = createServer((_, response) =>
  response.setHeader('content-type', 'text/html').end('<p>Lesson one</p>'),
);
let application: Application;
beforeAll(async () => {
  // Port 0 lets the system pick a free port. address() knows it only once the server listens,
  // hence the wait before the URL is built.
  await once(videoHost.listen(0, '127.0.0.1'), 'listening');
  vi.stubEnv('VUZO_TRAINING_VIDEO', `http://127.0.0.1:${(videoHost.address() as AddressInfo).port}/video`);
  application = await startApplication((data) => {
    addPractice(data);
    // The factor 0.9 comes back in the print test as zoom: 0.9 in the HTML.
    const settings = { regular: { scaleFactor: 0.9 }, label: {}, letter: {} };
    writeJson(join(data, 'printers.json'), { printers: { regular: 'system', settings } });
  });
});
afterAll(async () => {
  await application.stop();
  videoHost.close();
});

test('the settings embed the training video, name the version and switch the edition', async () => {
  const page = await application.openPage('/misc');
  await page.locator('#misc-misc-education').click();
  const video = await page.waitForFrame((frame) => frame.url().endsWith('/video'));
  await video.waitForSelector('::-p-text(Lesson one)');
  await page.locator('a ::-p-text(À propos)').click();
  await page.waitForSelector('main ::-p-text(Version)');

  await page.goto(new URL('/settings/patient', page.url()).href);
  // page.$ doesn't wait, so the missing invoice step is checked only after this button has shown.
  // On a page still loading, the null would prove nothing.
  const toBilling = await page.waitForSelector('button ::-p-text(Basculer vers Corvantide)');
  expect(await page.$('#left-menu-invoice-step-1')).toBe(null);
  await toBilling!.click();
  await page.waitForSelector('#left-menu-invoice-step-1');
});

test('the system’s dialog gets every copy, at the stored scale', async () => {
  const page = await application.openPage('/invoices/invoice-step-1');
  await page.keyboard.type('mul');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(rue Haute)');
  await page.keyboard.type('c1\n\n');
  await page.locator('button ::-p-text(Espèces)').click();
  await page.locator('input::-p-aria(Exemplaires)').click();
  await page.locator('[role=option][value="3"]').click();
  // Left without await on purpose: the iframe comes only after the click on Imprimer, so waiting
  // here would block that click. The observer must be in place before it, or the frame could be
  // missed.
  const shown = page.evaluate(
    () =>
      new Promise<string>((resolve) =>
        new MutationObserver(() => {
          const frame = document.querySelector<HTMLIFrameElement>('body > iframe');
          if (frame) resolve(frame.srcdoc);
        }).observe(document.body, { childList: true }),
      ),
  );
  await page.locator('button ::-p-text(Imprimer)').click();
  const html = await shown;
  expect(html).toContain('zoom: 0.9');
  // Printing the HTML to a PDF in a fresh page makes the copies countable: 3 chosen in the list
  // must give 3 pages.
  const paper = await page.browser().newPage();
  await paper.setContent(html);
  const data = new Uint8Array(await paper.pdf({ preferCSSPageSize: true }));
  expect((await getDocument({ data, verbosity: 0 }).promise).numPages).toBe(3);
});

test('in duty mode nothing opens without the drive', async () => {
  const onDuty = await startApplication((data) => {
    // Each key serves as file name and as the one property inside: lang gives lang.json with
    // {"lang":"fr"}.
    for (const [name, value] of Object.entries({ lang: 'fr', isClient: false, isDuty: true }))
      writeJson(join(data, `${name}.json`), { [name]: value });
  });
  onTestFinished(onDuty.stop);
  const page = await onDuty.open();
  await page.locator('button ::-p-text(Chercher la clé)').click();
  await page.waitForSelector('::-p-text(Aucune clé branchée)');
});

test('a doctor without an address is asked for it, and Escape leads on to the search', async () => {
  const fresh = await startApplication((data) => {
    const db = openDoctorDatabase(addDoctor(data), join(data, 'multi-corvan-tide', '90000001'));
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
      VALUES ('Dr', 'Anna', 'Weber', 'H1', '90000001')`;
    // Closes the connection that this process opened for the insert, so that none is left beside
    // the application's own.
    closeAllDatabases();
  });
  onTestFinished(() => fresh.stop());
  const page = await fresh.openPage('/patients/patient-search');
  // Waiting for the focused link, not just for the dialog, makes sure that Escape is pressed when
  // the keyboard is already inside it.
  await page.waitForSelector('[role=dialog] a:focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('main input:focus');
});

test('a single-doctor installation has an alert on the rail until it is dealt with', async () => {
  // Without a backup drive, there would be a second alert.
  vi.stubEnv('E2E_REMOVABLE_DRIVES', JSON.stringify([mkdtempSync(join(tmpdir(), 'vuzo-drive-'))]));
  // Stubbing with undefined removes the variable again, so the drive doesn't outlive this test.
  onTestFinished(() => void vi.stubEnv('E2E_REMOVABLE_DRIVES', undefined));
  const single = await startApplication((data) => {
    addPractice(data);
    // Turns the practice into a single-doctor installation: its folder moves out of
    // multi-corvan-tide, and isMulti is set to false to match. addPractice must have created the
    // folder before.
    renameSync(join(data, 'multi-corvan-tide', '90000001'), join(data, 'corvan-tide'));
    writeJson(join(data, 'isMulti.json'), { isMulti: false });
  });
  onTestFinished(() => single.stop());
  const page = await single.open();
  await page.locator('#navbar-alerts ::-p-text(1)').click();
  await page.locator('button ::-p-text(Permettre plusieurs médecins)').click();
  await page.waitForSelector('::-p-text(Rien ne demande votre attention)');
  await page.waitForSelector('#navbar-alerts', { hidden: true });
});
