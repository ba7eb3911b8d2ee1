/*
 * Follows results that one doctor hands to another, with a browser page for each of them.
 * addResults, given to startApplication, fills the data folder through the backend's own
 * functions; openOwnTasks then signs a doctor in and shows the tasks meant for him. The test
 * compares the number of cards on both pages after each step. It assigns the shared application
 * itself, and afterEach stops it.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, expect, test } from 'vitest';
import { askAs } from '#backend/app/testing.ts';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { setIsMulti, setUserDataFolder } from '#backend/core/data/installation.ts';
import { installFeatures } from '#backend/core/feature.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, databaseOf } from '#backend/db/doctor-databases.ts';
import { createDoctor } from '#backend/doctors/doctors.ts';
import { features } from '#backend/features.ts';
import { storeDocument } from '#backend/files/files.ts';
import { saveRegiboxFileFromClient } from '#backend/labs/inbox/save-delivery.ts';
import { createPracticeUser } from '#backend/users/practice-users-changes.ts';
import { resultFiles } from '#stand-ins/lab-program.ts';
import { type Application, startApplication } from './application.ts';

const [wagner, muller] = ['90000001', '90000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
let application: Application;
afterEach(() => application.stop());

/** Dr Wagner, who works for Dr Muller too, has a result to read. Another came to both. */
async function addResults(data: string): Promise<void> {
  // The backend runs inside the test's process here. createDoctor and the calls after it are given
  // no folder, so the folder, the mode and the features have to be set first.
  setUserDataFolder(data);
  setIsMulti(true);
  installFeatures(features);
  writeJson(join(data, 'lang.json'), { lang: 'fr' });
  writeJson(join(data, 'isClient.json'), { isClient: false });
  createDoctor(wagner, { title: 'Dr', name: 'Sophie', surname: 'Wagner' });
  createDoctor(muller, { title: 'Dr', name: 'Jean', surname: 'Muller' });
  const caller = { address: null, passwordsAt: () => ['anna'] };
  // What follows the password is collected as the list of doctors: Anna gets an empty one, Sophie
  // Wagner both codes, Jean Muller just his own.
  for (const [name, password, ...doctors] of [
    ['Anna', 'anna'],
    ['Sophie Wagner', 'sophie', wagner, muller],
    ['Jean Muller', 'jean', muller],
  ] as const)
    await createPracticeUser(caller, { name, password, deniedPermissions: [], doctors: [...doctors] });
  const fileId = await storeDocument(
    { doctor: wagner, db: databaseOf(wagner) },
    { source: 'scan', parts: [{ name: 'inr.txt', bytes: Buffer.from('INR 7,9') }] },
  );
  // This document is stored for Dr Wagner alone, so its task is the one that can really move to
  // the colleague.
  await askAs(wagner, 'anna')('create-task', { source: 'scan', fileId, title: 'INR 7,9' });
  const { pdf, xml } = resultFiles({ matricule: '1985031512345', value: 11 });
  // The same laboratory result is saved once per doctor, and each copy has its own id, which the
  // task must use. At the start Dr Wagner therefore has two tasks and Dr Muller one.
  for (const doctor of [wagner, muller]) {
    const { id } = await saveRegiboxFileFromClient(
      { doctor, db: databaseOf(doctor) },
      {
        document: { name: 'a.pdf', type: 'pdf', bytes: pdf },
        xml: { name: 'a.xml', bytes: xml },
        contentType: 1,
      },
    );
    await askAs(doctor, 'anna')('create-task', { source: 'scan', fileId: id, title: 'Hémoglobine' });
  }
  // Comes last, because databaseOf above opens the databases that are closed here.
  closeAllDatabases();
}

async function openOwnTasks(doctor: string, password: string): Promise<Page> {
  const page = await application.open();
  await page.locator(`main button ::-p-text(${doctor})`).click();
  await page.locator('input[type=password]').fill(password);
  await page.keyboard.press('Enter');
  // His first page asks for his address.
  await page.locator('[role=dialog] button ::-p-text(Plus tard)').click();
  await page.locator('nav a[href="/tasks"]').click();
  await page.locator('[role=tab] ::-p-text(Pour moi)').click();
  return page;
}

test('a result that is handed to a colleague stands on his own list, until it is taken back', async () => {
  application = await startApplication(addResults);
  const his = await openOwnTasks('Dr Jean Muller', 'jean');
  const hers = await openOwnTasks('Dr Sophie Wagner', 'sophie');
  // The title is awaited in the side panel before its button is used; otherwise the click could
  // still hit the panel of the task opened before. The closing message shows that the hand-over is
  // done.
  const handOver = async (title: string) => {
    await hers.locator(`[data-task] ::-p-text(${title})`).click();
    await hers.waitForSelector(`aside ::-p-text(${title})`);
    await hers.locator('aside button ::-p-text(Dr Wagner)').click();
    await hers.locator('[role=menuitem] ::-p-text(Dr Jean Muller)').click();
    await hers.waitForSelector('::-p-text(Elle y est attribuée à Jean Muller.)');
  };
  // Counts once, without waiting, so a change still under way needs expect.poll around it. His
  // page is never reloaded: new cards have to reach it by themselves.
  const count = (page: Page) => page.$$eval('[data-task]', (cards) => cards.length);
  await expect.poll(() => count(his)).toBe(1);

  // He has this one already. Taken back, it would take his own along.
  await handOver('Hémoglobine');
  expect(await hers.$('button ::-p-text(Annuler)')).toBe(null);
  // Hers falls from 2 to 1, while his stays at 1 instead of showing the result twice.
  await expect.poll(() => count(hers)).toBe(1);
  expect(await count(his)).toBe(1);

  await handOver('INR 7,9');
  await expect.poll(() => count(his)).toBe(2);
  await expect.poll(() => count(hers)).toBe(0);
  // Undoing reverses the last step: hers goes from 0 to 1, his from 2 back to 1.
  await hers.locator('button ::-p-text(Annuler)').click();
  await expect.poll(() => count(hers)).toBe(1);
  await expect.poll(() => count(his)).toBe(1);
});
