import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

let server: Application;
let workstation: Application;

beforeAll(async () => {
  const port = await freePort();
  server = await startServer(port, async (data) => {
    openDoctorDatabase(served.code, join(data, 'multi-corvan-tide', served.code))
      .run`INSERT INTO consultation_data (patient_id, data, created_at)
        VALUES (1, ${JSON.stringify({ 1: 'Toux\nFièvre' })}, '2026-03-04 10:00:00')`;
    closeAllDatabases();
  });
  workstation = await startWorkstation(port);
});
afterAll(async () => {
  await workstation?.stop();
  await server?.stop();
});

const visitField = '[role=dialog] textarea';

async function editVisit(page: Page): Promise<void> {
  await page.locator('button[aria-label$="04/03/2026"]').click();
  await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
  await page.waitForSelector(visitField);
}

async function save(page: Page, text: string): Promise<void> {
  await page.locator(visitField).fill(text);
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
}

const closed = (page: Page) => page.waitForSelector('[role=dialog]', { hidden: true });

test('two people correct one visit: both texts are there, or the second one sees both', async () => {
  const pages = [server, workstation].map(async (computer) => {
    const page = await computer.openPage('/patients/patient-search');
    await page.keyboard.type('muller');
    await page.keyboard.press('Enter');
    await page.waitForSelector('textarea:focus');
    return page;
  });
  const [here, there] = (await Promise.all(pages)) as [Page, Page];

  await Promise.all([editVisit(here), editVisit(there)]);
  await save(here, 'Toux grasse\nFièvre');
  await closed(here);
  await save(there, 'Toux\nFièvre 39');
  await closed(there);
  await here.waitForSelector('ol[aria-label=Historique] ::-p-text(Fièvre 39)');
  await there.waitForSelector('ol[aria-label=Historique] ::-p-text(Toux grasse)');

  await Promise.all([editVisit(here), editVisit(there)]);
  await save(here, 'Toux grasse\nFièvre 40');
  await closed(here);
  await save(there, 'Toux grasse\nPlus de fièvre');
  await there.waitForSelector('::-p-text(Modifié entre-temps)');
  const versions = await there.$eval('[role=radiogroup]', (group) => group.textContent);
  for (const text of ['Toux grasse\nFièvre 40', 'Toux grasse\nPlus de fièvre'])
    expect(versions).toContain(text);
  await there.keyboard.press('Enter');
  await closed(there);
  for (const text of ['Fièvre 40', 'Plus de fièvre'])
    await here.waitForSelector(`ol[aria-label=Historique] ::-p-text(${text})`);
});
