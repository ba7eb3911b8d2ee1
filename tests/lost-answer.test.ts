/*
 * Checks what the window shows and what the database holds when the back end has done its work but
 * the connection is cut before the answer arrives. Each test prepares its input, arranges the loss
 * of one named call, and then triggers that call. All of them use one application and its
 * database, so they run in order: the first creates the patient whom the others look up.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => addDoctor(data));
});
afterAll(() => application.stop());

/**
 * Waits for the search field to have the focus before typing, but not for results. Callers that
 * need a settled list wait for it themselves.
 */
async function search(page: Page, name: string): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press('k');
  await page.keyboard.up('Control');
  await page.waitForSelector('[role=dialog] input[placeholder^="Nom, matricule"]:focus');
  await page.keyboard.type(name);
}

test('a patient whose answer was lost is corrected by the second click, not added again', async () => {
  const page = await application.openPage('/misc');
  await search(page, 'thill mia');
  // Enter starts a new patient only once the search has finished without a match.
  await page.waitForSelector('[role=listbox][aria-busy=false] ::-p-text(Aucun patient trouvé)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('select:focus');
  // Typing in a focused select chooses the option that starts with these letters, here the title
  // shown later as Madame.
  await page.keyboard.type('ma');
  for (let step = 0; step < 4; step++) await page.keyboard.press('Tab');
  await page.keyboard.type('2001020300429');

  // Arranged just before the submit, because it affects only calls sent afterwards and lasts until
  // one answer has been lost.
  await loseAnswerTo(page, 'create-patient');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=alert] ::-p-text(Vuzo ne répond pas)');
  const name = (await page.waitForSelector('[role=dialog] ::-p-aria([name="Prénom"][role="textbox"])'))!;
  // Three clicks select the whole name, so that typing replaces it.
  await name.click({ count: 3 });
  await page.keyboard.type('Maria');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Madame Thill Maria)');

  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'));
  // The first press had already stored Mia. A single row named Maria shows that the second one
  // updated it.
  expect(db.all`SELECT surname, name FROM patients`).toEqual([{ surname: 'Thill', name: 'Maria' }]);
  db.close();
});

test('a visit whose answer was lost is not called failed, and shows in the history', async () => {
  const page = await application.openPage('/misc');
  await search(page, 'thill');
  await page.keyboard.press('Enter');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Toux depuis hier');
  // The draft must be stored before the connection is cut, and its notice is what disappears
  // later.
  await page.waitForSelector('::-p-text(Brouillon conservé)');
  await loseAnswerTo(page, 'insert-consultation-data');
  await page.keyboard.down('Control');
  await page.keyboard.press('s');
  await page.keyboard.up('Control');
  await page.waitForSelector('[role=alert] ::-p-text(Enregistrement non confirmé)');
  // The fields empty themselves once the connection is back.
  await page.waitForSelector('::-p-text(Brouillon conservé)', { hidden: true });
  // Looked for after the draft has gone, so it is the history that shows the text.
  await page.waitForSelector('::-p-text(Toux depuis hier)');
});

test('the question on leaving a record goes away once the visit turns out to be saved', async () => {
  const page = await application.openPage('/misc');
  await search(page, 'thill');
  await page.keyboard.press('Enter');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Fièvre');
  await page.waitForSelector('::-p-text(Brouillon conservé)');
  // Leaving with unsaved text brings up the question that is answered below.
  await page.keyboard.press('F4');
  await loseAnswerTo(page, 'insert-consultation-data');
  await page.locator('[role=dialog] button ::-p-text(Oui)').click();
  // The move to the other page has to follow without a second answer to the question.
  await page.waitForFunction(() => location.pathname === '/invoices/history');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a prefacture is stored once by two quick presses, and shows also if its answer was lost', async () => {
  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'));
  db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire) VALUES ('Dr', '', '', '', '90000001')`;
  // Otherwise no act is frequent, and the only patient's record closes at once.
  db.run`INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, data, total_amount, patient_amount, cns_amount)
    VALUES (1, 1, datetime('now', '-1 day'), 0, ${writeClassicData([{ ...blankCodeLine('1'), code: 'C1' }])}, 5235, 5235, 0)`;
  // A second patient, so that the search has another record to open before Thill's.
  db.run`INSERT INTO patients (title, surname, name, matricule, address) VALUES ('', 'Kayser', 'Paul', 1962110754321, '')`;
  const page = await application.openPage('/misc');
  for (const name of ['kayser', 'thill']) {
    await search(page, name);
    await page.waitForSelector('[role=listbox][aria-busy=false] [role=option]');
    await page.keyboard.press('Enter');
    // Expects Maria, the name as corrected by the first test.
    await page.waitForSelector(`::-p-text(${name === 'thill' ? 'Maria' : 'Paul'})`);
    await page.waitForSelector('textarea:focus');
  }
  await page.locator('button ::-p-text(Paiement direct)').click();
  await page.locator('[role=menuitem] ::-p-text(Préfacture)').click();
  await page.waitForSelector('button ::-p-text(Préfacture)');
  const act = (await page.waitForSelector('button ::-p-text(C1)'))!;
  await loseAnswerTo(page, 'add-invoice-preview');
  await act.click();
  // The clicked button still has the focus, so Enter is the second press, sent without waiting for
  // the first to be answered.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=alert] ::-p-text(Vuzo ne répond pas)');
  // The alert comes first; the stored prefacture shows afterwards without another press.
  await page.waitForSelector('::-p-text(Préfacture prête)');
  // One row means that neither the second press nor the lost answer led to a duplicate.
  expect(db.value`SELECT count(*) FROM invoices_preview`).toBe(1);
  db.close();
});
