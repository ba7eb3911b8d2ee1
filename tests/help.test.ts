/*
 * Checks that the help opens beside a page without taking over its keyboard, and that its search
 * forgives a typo. Both tests share one page in order: the first ends with the help closed, and
 * the second opens it by its button.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, addDoctor, startApplication } from './application.ts';

let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication((data) => addDoctor(data));
  page = await application.openPage('/misc');
});
afterAll(() => application.stop());

const see = (text: string) => page.waitForSelector(`aside ::-p-text(${text})`, { visible: true });
const pictureWidth = () => page.$eval('aside img', (image) => (image as HTMLImageElement).naturalWidth);

test('a doctor without patients is shown how to add one, and keeps the focus in his search', async () => {
  // The journeys keep the help from opening by itself.
  await page.evaluateOnNewDocument(() => Reflect.deleteProperty(window, '__DOCS_NO_AUTO_HELP'));
  // The deletion above takes effect only in documents loaded after it, so the page has to be
  // opened anew.
  await page.goto(new URL('/patients/patient-search', page.url()).href, { waitUntil: 'networkidle0' });
  await see('La recherche vérifie d’abord');
  expect(await page.$('main input:focus')).not.toBeNull();
  // naturalWidth is 0 until an image has loaded, so this proves more than the presence of the tag.
  expect(await pictureWidth()).toBe(1120);
  // Escape closes the dialog that he was led to, and the help only then.
  await page.keyboard.type('Exemple Marie');
  // Enter must wait until the search has finished for the full name.
  await page.waitForSelector('main [aria-busy=false] ::-p-text(Exemple Marie)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog] :focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(await page.$('aside img')).not.toBeNull();
  await page.keyboard.press('Escape');
  await page.waitForSelector('aside', { hidden: true });
});

test('a typo still finds the right article, whose steps follow the arrow keys', async () => {
  await page.locator('[data-help-button]').click();
  await page.waitForSelector('aside input:focus');
  // Typed without the first h of orthographe.
  await page.keyboard.type('ortographe');
  await page.locator('aside button::-p-text(Corriger l’orthographe)').click();
  await see('Les mots inconnus');
  await page.keyboard.press('ArrowRight');
  await see('F7 mène au mot suivant');
  await page.keyboard.press('ArrowRight');
  expect(await page.$$eval('aside svg circle', (markers) => markers.length)).toBe(2);
  // A click on the page beside the help closes it too.
  await page.mouse.click(300, 700);
  await page.waitForSelector('aside', { hidden: true });
});
