/*
 * Follows the money of a practice through bank statement, CNS statement, dashboard, report and the
 * closing of the day, and takes an estimate on to an invoice. The setup writes invoices, an
 * estimate, a visit of yesterday and an unsaved text into the database of a single application,
 * and the tests share its page. Their order counts: the payments noted in the first test are the
 * ones that the closing of the day prints again. Printed text is compared through a test printer.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { type Application, startApplication } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

/**
 * Computed once, so that the seeded visit and the date expected on its invoice in the last test
 * are the same day.
 */
const yesterday = addDays(localDay(), -1);
const printer = testPrinter();
let application: Application;
let page: Page;
beforeAll(async () => {
  printer.works();
  application = await startApplication((data) => {
    addPractice(data);
    const db = new Database(join(data, 'multi-corvan-tide', '90000001', 'db.db'));
    // SQLite calls the columns of a VALUES list column1, column2 and so on. The rows become three
    // invoices: 50,00 owed by patient 1, 30,00 owed by patient 2, and 70,00 for patient 2 in the
    // CNS column, with another payer.
    db.run`
      INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, v2, data, total_amount, patient_amount,
        cns_amount, other_payer_id)
      SELECT 1, column1, datetime('now', '-1 minute'), 0, 1, '[{"code":"C1"}]', column2 + column3, column2, column3, column4
      FROM (VALUES (1, 5000, 0, NULL), (2, 3000, 0, NULL), (2, 0, 7000, 2))`;
    // Both in the first week of 2020.
    db.run`
      INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, v2, data, total_amount, patient_amount,
        cns_amount, mail_at, paid_by_patient_at)
      SELECT 1, 1, column1, 0, 1, '[{"code":"C1"}]', column2, column2, 0, column1, column1
      FROM (VALUES ('2019-12-31', 1100), ('2020-01-02', 2000))`;
    db.run`UPDATE patients SET matricule = 1962110700000, no_matricule = 1 WHERE id = 2`;
    db.run`INSERT INTO dent_estimations (patient_id, created_at, data, total_amount)
      VALUES (1, datetime('now'), '[{"code":"DC1","dent":"11","desc":"Consultation","tarif":"90,00"},
        {"desc":"Blanchiment","tarif":"250,00"}]', 34000)`;
    db.run`INSERT INTO consultation_data (patient_id, created_at, data) VALUES (3, ${`${yesterday} 10:00:00`}, '{"1":"Toux"}')`;
    db.run`INSERT INTO auto_savings (patient_id, consultation_data_type_id, text, begun_at)
      VALUES (2, 1, 'Lumbago', ${`${localDay()} 00:00:01`})`;
    db.close();
  });
  page = await application.openPage('/invoices/history');
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const click = (text: string, within = 'button') =>
  page.locator(`${within}::-p-text(${text}), ${within} ::-p-text(${text})`).click();
const see = (text: string) => page.waitForSelector(`::-p-text("${text}")`);
const go = (path: string) => page.goto(new URL(path, page.url()).href);
/**
 * Prints from the open dialog and returns the text of the sheets. The preview has to be there
 * before the click, and its disappearance is the sign that the sheets can be read.
 */
async function print(): Promise<string> {
  await page.waitForSelector('[role=dialog] iframe');
  await click('Imprimer', '[role=dialog] button');
  await page.waitForSelector('[role=dialog] iframe', { hidden: true });
  return (await printer.sheets()).join(' ');
}

test('a bank statement and a CNS statement are settled, and dashboard and report show the same money', async () => {
  const file = join(application.data, 'extrait.csv');
  const transfer = 'Virement de MULLER Élise Communication : 1;50,00';
  const both = 'Virement de THILL Jos Communication : Facture 2;45,00';
  // The identical transfers of 50,00 both name invoice 1, hence the warning about a double
  // payment. Thill's 45,00 is for invoice 2, which is 30,00, and 'Merci' names no invoice at all.
  const credits = [transfer, transfer, both, 'Merci;30,00'].map(
    (rest) => `${printedDay(localDay())};;;${rest}`,
  );
  writeFileSync(file, ['Date;Value date;Type;Description;Amount', ...credits].join('\n'));
  await page.locator('[aria-label="Rapprochement bancaire"]').click();
  await (await page.waitForSelector('input[type=file]'))!.uploadFile(file);
  await see('Payée deux fois');
  const markAll = page.locator('[role=dialog] [aria-label="Tout sélectionner"]');
  // The first click clears the selection and the second fills it again. The count of 1 shows that
  // selecting everything leaves out the transfers in doubt, such as the 45,00, which has to be
  // ticked by hand.
  await markAll.click();
  await see('Noter les paiements (0)');
  await markAll.click();
  await see('Noter les paiements (1)');
  const tickBoth = page.locator('[role=dialog] tr:has([title*="Facture 2"]) [data-mark]');
  await tickBoth.click();
  await click('Noter les paiements (2)');
  await see('45,00 € reçus, 30,00 € dus');
  await see('Les 15,00 € de trop');
  await click('Annuler');
  await tickBoth.click();
  // The second attempt finds the payment of the first, which is no other transfer's.
  await loseAnswerTo(page, 'apply-bank-payments');
  await click('Noter les paiements (1)');
  await see('Vuzo ne répond pas');
  await click('Noter les paiements (1)');
  await see('Paiements notés');

  await go('/misc/cns-invoices');
  await click('Nouveau relevé');
  await click('Tiers payant', '[role=menu]');
  await click('Tiers payant', '[role=grid]');
  await click('Relevé détaillé');
  expect(await print()).toMatch(/Thill Jos 07\/11\/1962 70,00.*Total: 70,00/);
  await click('Noter le paiement du relevé');
  await click('Enregistrer');
  await see('Paiement noté.');

  await go('/invoices/dashboard');
  await click('120\u00a0€');
  // The 120.00 are the 50,00 from the bank and the 70,00 from the CNS statement. Thill's own 30,00
  // is still open, because his transfer was unticked.
  expect(await print()).toContain('TOTAL GÉNÉRAL 2 transactions 120.00');
  await click('Comptabilité', 'a');
  await click('Totaux des paiements');
  expect(await print()).toContain('TOTAL GÉNÉRAL 2 transactions 120.00');
  await page.locator('[aria-label="Année"]').click();
  await click('2020', '[role=option]');
  const foot = await page.waitForSelector('tfoot ::-p-text(01/01/2020 – 31/12/2020)');
  const table = await foot!.evaluate((cell) => cell.closest('table')!.textContent);
  // The text of the cells runs together without gaps. 31,00 closes the row above and adds 11,00 of
  // 31 December 2019 to 20,00 of 2 January 2020, which fall in the same calendar week. The total
  // for 2020 leaves December out and comes to 20,00.
  expect(table).toContain('31,0001/01/2020 – 31/12/20200,0020,00');
});

test('an estimate is put right and printed, and its acts go on to an invoice', async () => {
  await go('/invoices/history');
  await click('Devis', '[role=grid]');
  await click('Imprimer ou modifier', 'a');
  await click('Modifier les actes');
  await page.locator('[role=dialog] [data-row="0"] [data-field=tarif]').fill('95,00');
  await click('Enregistrer', '[role=dialog] button');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('iframe');
  await page.locator('textarea').fill('Couronne en céramique');
  await click('Imprimer');
  await see('Devis imprimé.');
  expect((await printer.sheets())[0]).toMatch(/Devis dentaire.*DC1.*95,00.*Couronne en céramique/);
  await click('Facturer');
  await page.waitForSelector('input[value=DC1]');
  // An act without a code can be billed alone.
  await page.locator('[data-row="0"] [aria-label="Retirer cet acte"]').click();
  await click('Passer au paiement');
  await see('Non payé');
});

test('the day is closed on one page, which shows what is not saved and what must be in the drawer', async () => {
  await go('/misc/invoice-tracking');
  await click('Paiements', 'main button');
  expect(await print()).toContain('TOTAL GÉNÉRAL 2 transactions 120.00');
  await click('Pas encore enregistré', 'main');
  await page.waitForFunction(() => document.querySelector('main')?.textContent?.includes('Lumbago'));
});

test('a visit of another day that is billed from the day’s overview gets the date of that day', async () => {
  await go('/misc/invoice-tracking');
  await page.locator('[aria-label="Jour précédent"]').click();
  await page.locator('main [aria-label="Nouvelle facture"]').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('C1\n');
  // A second row appears once C1 has been accepted, so going on to the payment can't overtake the
  // entry.
  await page.waitForSelector('[role=dialog] [data-row="1"]');
  await click('Passer au paiement', '[role=dialog] button');
  await click('Non payé', '[role=dialog] button');
  await page.waitForSelector('[role=dialog] iframe');
  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'));
  // Takes the date of the first act out of the stored JSON as text. The invoice is made today, so
  // yesterday's date can only come from the day shown in the overview.
  expect(db.value`SELECT data ->> '$[0].dateOfService' FROM invoices WHERE patient_id = 3`).toBe(yesterday);
  db.close();
});
