/*
 * Drives the database editor in a browser: a patient's city is changed through the table view,
 * then looked up with a typed query, and at last read straight from the database file. The
 * application and its page are opened once, before the test, and each step relies on the focus and
 * the tab that the step before left.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice, served } from './practice.ts';

let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication(addPractice);
  page = await application.openPage('/settings/db-editor');
});
afterAll(() => application.stop());

test('a value is found, corrected and found again by SQL', async () => {
  await page.waitForSelector('input[placeholder="Choisir une table"]:focus');
  await page.keyboard.type('patients');
  await page.locator('::-p-xpath(//*[@role="option"][.="patients"])').click();
  await page.locator('::-p-text(Esch-sur-Alzette)').click();
  const city = '::-p-aria([name="city"][role="textbox"])';
  await page.locator(city).fill('Wiltz');
  await page.locator('[role=dialog] ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.locator('[role=tab] ::-p-text(SQL)').click();
  await page.keyboard.type("SELECT surname FROM patients WHERE city = 'Wiltz'");
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await page.waitForSelector('td ::-p-text(Thill)');
  // The focus is still in the query, so this adds a character that SQLite can't parse, and its
  // error must reach the page.
  await page.keyboard.type('!');
  await page.locator('button ::-p-text(Exécuter)').click();
  await page.waitForSelector('main [role=alert] ::-p-text(unrecognized token)');
  // Reads the file itself, so the check doesn't depend on what the editor shows.
  const db = new Database(join(application.data, 'multi-corvan-tide', served.code, 'db.db'));
  expect(db.value`SELECT city FROM patients WHERE surname = 'Thill'`).toBe('Wiltz');
  db.close();
});
