/*
 * Opens request forms in a browser, stores them and checks that they reopen from the history with
 * what was entered. Both tests share one application and one page, on the patient whom `beforeAll`
 * finds by typing a name. Each picks its form from the F3 menu, goes through `storeAndEdit` and
 * ends with `close`, because the next test starts from the same record and needs it without an
 * open form.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, startApplication } from './application.ts';
import { addRequestsPractice } from './requests-practice.ts';

let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication(addRequestsPractice);
  page = await application.openPage('/patients/patient-search');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
});
afterAll(() => application.stop());

const click = (selector: string) => page.locator(selector).click();
const preview = () => click('button[type=submit] ::-p-text(Aperçu)');
const typedIn = (name: string) =>
  page.$eval(`[data-field="${name}"]`, (field) => (field as HTMLInputElement).value);

async function storeAndEdit(title: string) {
  await preview();
  await click('[role=dialog] button ::-p-text(Enregistrer sans imprimer)');
  await page.waitForSelector('[data-field]', { hidden: true });
  // The new entry has to stand first in the history before the click below, which takes the first
  // button of the list and would otherwise open an older document.
  await page.waitForSelector(`ol[aria-label=Historique] li:first-of-type ::-p-text(${title})`);
  await click('ol[aria-label=Historique] li button');
  await click('[role=menuitem] ::-p-text(Modifier)');
  await page.waitForSelector('[data-field]:focus');
}

async function close() {
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-field]', { hidden: true });
}

test('a first protocol request needs an indication, and opens again under its protocol', async () => {
  await click('[aria-keyshortcuts=F3]');
  await click('[role=menuitem] ::-p-text(Repatha)');
  await click('[data-field=demande][value=initiale]');
  await preview();
  await page.waitForSelector('[role=status]::-p-text(au moins une indication)');
  // The refused preview puts the focus on the first indication, so Space ticks that box and the
  // second preview, inside `storeAndEdit`, goes through.
  await page.waitForSelector('[data-field=indicationA1]:focus');
  await page.keyboard.press('Space');
  await storeAndEdit('Repatha');
  await page.waitForSelector('[data-field=indicationA1]:checked');
  await close();
});

test('a care plan is chosen in a submenu, proposes the pupil, and limits its lists', async () => {
  await click('[aria-keyshortcuts=F3]');
  await page.locator('[role=menuitem] ::-p-text(médecine scolaire)').hover();
  await click('[role=menuitem] ::-p-text(Asthme)');
  await page.waitForSelector('[data-field]:focus');
  expect(await typedIn('eleveNom')).toMatch(/thill/i);
  await click('button[data-field=enseignants]');
  await page.waitForSelector('[data-field="enseignants.1.nom"]:focus');
  await page.keyboard.type('Weber');
  // With this row the list has reached its limit, so the button that added it must be gone, not
  // merely disabled.
  expect(await page.$('button[data-field=enseignants]')).toBeNull();
  await storeAndEdit('Asthme');
  expect(await typedIn('enseignants.1.nom')).toBe('Weber');
  await page.waitForSelector('[data-field=signesCrise]');
  await close();
});
