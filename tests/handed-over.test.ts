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
import { createPracticeUser } from '#backend/users/practice-users-changes.ts';
import { type Application, startApplication } from './application.ts';

const [wagner, muller] = ['90000001', '90000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
let application: Application;
afterEach(() => application.stop());

/** Dr Wagner, who works for Dr Muller too, has a result to read. */
async function addResult(data: string): Promise<void> {
  setUserDataFolder(data);
  setIsMulti(true);
  installFeatures(features);
  writeJson(join(data, 'lang.json'), { lang: 'fr' });
  writeJson(join(data, 'isClient.json'), { isClient: false });
  createDoctor(wagner, { title: 'Dr', name: 'Sophie', surname: 'Wagner' });
  createDoctor(muller, { title: 'Dr', name: 'Jean', surname: 'Muller' });
  const caller = { address: null, passwordsAt: () => ['anna'] };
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
  await askAs(wagner, 'anna')('create-task', { source: 'scan', fileId, title: 'INR 7,9' });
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
  application = await startApplication(addResult);
  const his = await openOwnTasks('Dr Jean Muller', 'jean');
  await his.waitForSelector('main ::-p-text(Rien ne vous attend)');
  const hers = await openOwnTasks('Dr Sophie Wagner', 'sophie');
  await hers.locator('[data-task] ::-p-text(INR 7,9)').click();
  await hers.locator('aside button ::-p-text(Dr Wagner)').click();
  await hers.locator('[role=menuitem] ::-p-text(Dr Jean Muller)').click();
  await hers.waitForSelector('::-p-text(Elle y est attribuée à Jean Muller.)');
  const count = (page: Page) => page.$$eval('[data-task]', (cards) => cards.length);
  await expect.poll(() => count(his)).toBe(1);
  expect(await count(hers)).toBe(0);

  await hers.locator('button ::-p-text(Annuler)').click();
  await expect.poll(() => count(hers)).toBe(1);
  await expect.poll(() => count(his)).toBe(0);
});
