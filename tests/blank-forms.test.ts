/*
 * Opens two screens of a started application and checks what they show or print. The first test
 * sends three forms one after another through the same print dialog to a test printer and compares
 * the text of the sheets. The second filters a table of sources and uses no printer.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let application: Application;

beforeAll(async () => {
  application = await startApplication(addPractice);
  printer.works();
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

test('the blank prescriptions and the vaccine order print', async () => {
  const page = await application.openPage('/misc/blank-forms');
  const open = (name: string) => page.locator(`main button ::-p-text(${name})`).click();
  async function print() {
    await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
    // The dialog must be gone before the sheets are read and the next form is opened.
    await page.waitForSelector('[role=dialog]', { hidden: true });
    return printer.sheets();
  }
  await open('aliments');
  // One array element means exactly one sheet, and \D* allows no digit between the label and
  // URGENCE, so the number must be blank.
  expect(await print()).toEqual([expect.stringMatching(/N° d’ordonnance : \D*URGENCE/)]);
  await open('ancien format');
  expect(await print()).toEqual([expect.stringContaining('Signature et cachet')]);

  await open('vaccins');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.type('[aria-label=Rotavirus]', '0012a5\n');
  expect(await print()).toEqual([expect.stringContaining('125 Rotavirus')]);
});

test('the sources are searched by words in any order', async () => {
  const page = await application.openPage('/settings/form-sources');
  await page.locator('::-p-aria(Chercher un formulaire)').fill('travail incapacite');
  await page.waitForFunction(() => document.querySelectorAll('tbody tr').length === 1);
  expect(await page.$eval('tbody tr', (row) => row.textContent)).toContain('DMCMAL01');
});
