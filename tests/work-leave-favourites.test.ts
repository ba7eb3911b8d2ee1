/*
 * Adds and removes favourite diagnoses on a settings page, in one application with a doctor of its
 * own. The steps build on each other: the same diagnosis is added under two types of code, refused
 * when repeated, and removed under one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, addDoctor, startApplication } from './application.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => addDoctor(data));
});
afterAll(() => application.stop());

test('a diagnosis is a favourite once per type of code, until it is removed', async () => {
  const page = await application.openPage('/settings/patient-layout/work-leave-certificate');
  const add = async (typed: string) => {
    await page.locator('input[aria-label^="Chercher un code"]').click();
    await page.keyboard.type(typed);
    // Enter takes the marked option, so the right one must be marked first.
    await page.waitForSelector('[role=option][data-combobox-selected] ::-p-text(Hypertension)');
    await page.keyboard.press('Enter');
  };
  const expectCodes = (...codes: string[]) =>
    expect
      .poll(() => page.$$eval('tbody td:first-child', (cells) => cells.map((cell) => cell.textContent)))
      .toEqual(codes);

  await add('i10');
  await expectCodes('I10');
  await page.locator('label ::-p-text(Code diagnostic)').click();
  await add('i10');
  // The same search now adds the other type's code, 61, below I10.
  await expectCodes('I10', '61');
  await add('hyper');
  await page.waitForSelector('::-p-text(déjà dans vos favoris)');

  await page.locator('button[aria-label="Retirer des favoris (I10)"]').click();
  await expectCodes('61');
  // Only what was saved survives a reload.
  await page.reload();
  await expectCodes('61');
});
