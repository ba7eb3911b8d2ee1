/*
 * Drives the invoice history in a browser page, against an application whose database starts with
 * three invoices and one refused payment. Steps are taken by keyboard and mouse, and their outcome
 * is read from the page, the invoices table and the printed sheets. The tests share one page, one
 * printer and one database and build on each other in their order: the one on acts expects the
 * cash deposit and the 60 euros that the first one left behind. The helpers wait for the right
 * count or focus before pressing on, because a key goes to whatever has the focus.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let application: Application;
let page: Page;
beforeAll(async () => {
  printer.works();
  application = await startApplication((data) => {
    addPractice(data);
    addInvoices(data);
  });
  page = await application.openPage('/invoices/history');
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

/**
 * Opens a further connection to the application's own database file; whoever calls it has to close
 * it.
 */
const database = (data: string) => new Database(join(data, 'multi-corvan-tide', '90000001', 'db.db'));

/** Muller has paid 40 of 100 euros; Thill owes two invoices; the CNS refused to pay for a third patient. */
function addInvoices(data: string): void {
  const db = database(data);
  // Amounts are in cents, so the tarif '100,00' goes with a total of 10000. Without a deposit,
  // patient_amount holds the full total while the date and method of payment stay NULL; with 4000
  // it holds the deposit, paid by card three days ago.
  const add = (patient: number, tarif: string, total: number, deposit: number | null) => db.run`
    INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, v2, data, total_amount, patient_amount, cns_amount,
      paid_by_patient_at, payment_method)
    VALUES (1, ${patient}, datetime('now', '-3 days'), 0, 1,
      ${writeClassicData([{ ...blankCodeLine('1'), code: 'X1', desc: 'Certificat', tarif }])}, ${total},
      ${deposit ?? total}, 0, iif(${deposit}, datetime('now', '-3 days'), NULL), iif(${deposit}, 'card', NULL))`;
  add(1, '100,00', 10000, 4000);
  add(2, '30,00', 3000, null);
  add(2, '50,00', 5000, null);
  // The refusal belongs to none of the invoices above, hence invoice_id 0. Its reason sits in the
  // JSON, from where the page has to bring it up.
  db.run`INSERT INTO pid_history (invoice_id, patient_id, doctor_id, pid_id, created_at, data, patient_amount,
      cns_amount, total_amount, status)
    VALUES (0, 3, 1, '-', datetime('now'), ${JSON.stringify({ anomalies: [{ motif: 'Acte inconnu' }] })}, 0, 0, 0, 'failed')`;
  db.close();
}

function invoice(id: number) {
  const db = database(application.data);
  try {
    return db.get<Record<string, unknown>>`SELECT * FROM invoices WHERE id = ${id}`;
  } finally {
    db.close();
  }
}

const press = async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/**
 * Also resolves when nothing matches the selector, so a dialog that has already closed doesn't
 * hold up the test.
 */
const gone = (selector: string) => page.waitForSelector(selector, { hidden: true });
const click = (selector: string) => page.locator(selector).click();
/** Types into the search and goes to the first row of what is found. */
const find = async (typed: string, found: string) => {
  await page.focus('::-p-aria(Patient ou n° de facture)');
  await press('Escape');
  await page.keyboard.type(typed);
  // The function runs in the browser, so the count is handed over as an argument. Comparing the
  // start of the footer keeps '12 factures' from passing for '2 factures', and waiting for it
  // keeps ArrowDown off the rows of the previous search.
  await page.waitForFunction(
    (count) => document.querySelector('tfoot')?.textContent?.startsWith(count),
    {},
    found,
  );
  await press('ArrowDown');
};
/** Presses Enter once the button has the focus. */
const confirm = async (button: string) => {
  await page.waitForFunction(
    (name) => document.querySelector('button:focus')?.textContent?.includes(name),
    {},
    button,
  );
  await press('Enter');
};
/** A question that can lose something starts on the safe answer; the other one is next to it. */
const confirmLoss = async (button: string) => {
  // The selector matches the button right after the focused one. That proves both that the focus
  // isn't on the losing answer and that a single Tab should reach it.
  await page.waitForFunction(
    (name) => document.querySelector('button:focus + button')?.textContent?.includes(name),
    {},
    button,
  );
  await press('Tab');
  await confirm(button);
};

test('a deposit is found by typing, its rest taken in cash, and the memoire printed as paid', async () => {
  await find('thill', '2 factures');
  // Typed on the list, a name is searched for, and does nothing to the chosen invoice.
  await page.keyboard.type('mul\n');
  // 100,00 less the deposit of 40,00. Had the typing left Thill's invoice chosen, the sum would be
  // 30,00 or 50,00.
  await see('Encaisser 60,00 € le');
  await page.waitForSelector('aside button ::-p-text(Espèces)');
  await press('Tab');
  await confirm('Espèces');
  await see('Paiement enregistré');
  // The rest goes into columns of its own, so the card deposit keeps its amount and method.
  expect(invoice(1)).toMatchObject({
    patient_amount: 4000,
    payment_method: 'card',
    patient_amount_2: 6000,
    payment_method_2: 'cash',
  });
  await page.waitForSelector('[role=grid]:focus');
  await click('aside button ::-p-text(Imprimer)');
  await confirm('Imprimer');
  await gone('[role=dialog]');
  expect(await printer.sheets()).toEqual([
    expect.stringMatching(/X1 Certificat 1 100,00 .*Pour acquit, le : \d/),
  ]);

  // The card was cash after all, and it came a day later.
  await click('aside button ::-p-text(40,00 €)');
  await page.waitForSelector('[role=dialog] input:focus');
  // The deposit was inserted as three days old, so two days ago is one day later.
  await page.keyboard.type(printedDay(addDays(localDay(), -2)));
  await click('[role=dialog] ::-p-aria(Moyen de paiement)');
  await click('::-p-aria([name="Espèces"][role="option"])');
  await click('[role=dialog] button ::-p-text(Enregistrer)');
  await see('Paiement corrigé');
  expect(invoice(1)).toMatchObject({
    patient_amount: 4000,
    payment_method: 'cash',
    paid_by_patient_at: addDays(localDay(), -2),
  });
});

test('an invoice is removed and restored by keyboard, however fast one types', async () => {
  await page.focus('::-p-aria(Patient ou n° de facture)');
  await page.keyboard.type('thill');
  // Pressed right after the typing, without the wait for the count that find has. Delete then
  // waits until the chosen row is Thill's, since it would act on any other row just as well.
  await press('ArrowDown');
  await page.waitForSelector('[role=grid]:focus [data-chosen=true] ::-p-text(Thill)');
  await press('Delete');
  await see('Supprimer cette facture');
  await confirmLoss('Supprimer');
  await see('1 facture modifiée');
  // Removing marks the row and keeps it in the table, which is what makes restoring possible. The
  // first row of the list is the invoice inserted last, number 3.
  expect(invoice(3)?.deleted_at).toBeTruthy();
  await click('[aria-label=État] ::-p-text(Autres états)');
  await click('[role=menuitem] ::-p-text(Supprimée)');
  await see('1 facture');
  await click('tbody ::-p-text(Thill)');
  await click('aside button ::-p-text(Restaurer)');
  // The list still shows removed invoices alone, so the restored one drops out and leaves it
  // empty.
  await see('Aucune facture ne correspond.');
  // A missing row would give undefined and fail here, so this also proves that the invoice still
  // exists.
  expect(invoice(3)?.deleted_at).toBe(null);
  // Lifts the filter on removed invoices, which the next test would otherwise inherit with the
  // page.
  await click('::-p-text(Montrer toutes les factures)');
});

test('a refused payment says why, and can be removed and restored', async () => {
  await find('weyden', '1 facture');
  await press('Enter');
  await see('Acte inconnu');
  await press('Delete');
  await confirmLoss('Supprimer');
  await click('aside button ::-p-text(Restaurer)');
  await see('PID refusé');
});

test('acts are put right without touching what was paid, and never below it', async () => {
  await find('mul', '1 facture');
  await press('Enter');
  // Opens the acts, gives the first one another price and saves. The text arrives in one piece
  // without key presses, and the currency behind the number has to be tolerated.
  const priceAt = async (tarif: string) => {
    await click('::-p-aria(Modifier les actes)');
    await page.waitForSelector('[role=dialog] [data-row="0"] [data-field=tarif]');
    await page.focus('[role=dialog] [data-row="0"] [data-field=tarif]');
    // As if it were pasted.
    await page.keyboard.sendCharacter(`${tarif} EUR`);
    await click('[role=dialog] ::-p-text(Enregistrer)');
  };
  // 40 by deposit and 60 in cash are already paid, so a total of 80 would fall below the 100
  // received and is refused.
  await priceAt('80,00');
  await see('Un paiement est déjà noté');
  await press('Escape');
  await confirmLoss('Abandonner');
  await gone('[role=dialog]');

  // An unknown code doesn't hold the Escape key.
  await click('::-p-aria(Modifier les actes)');
  await page.waitForSelector('[role=dialog] [data-field=code]:focus');
  await page.keyboard.type('??');
  await press('Escape');
  await confirmLoss('Abandonner');
  await gone('[role=dialog]');

  // Takes back the 60 in cash. With 40 left as paid, the same price of 80 is now accepted.
  await click('::-p-aria(Retirer)');
  await confirmLoss('Retirer');
  await gone('[role=dialog]');
  await see('Encaisser 60,00 € le');
  await priceAt('80,00');
  // The new total of 80,00 less the 40,00 that stay paid.
  await see('Encaisser 40,00 € le');
  expect(invoice(1)).toMatchObject({ total_amount: 8000, patient_amount: 4000, payment_method: 'cash' });
  await see('100,00 € → 80,00 €');

  // A wrong value in a hidden column is shown, and its column stays while it is corrected.
  const db = database(application.data);
  // Written behind the application's back, so the page has to be reloaded before it can know of
  // the value.
  db.run`UPDATE invoices SET data = json_set(data, '$[0].lieuExecution', '99') WHERE id = 1`;
  db.close();
  await page.reload();
  await click('::-p-aria(Modifier les actes)');
  await (await page.waitForSelector('[data-field=lieuExecution][aria-invalid=true]'))!.focus();
  // What is typed has to replace the 99; added to it, the stored value would not be the 01
  // expected below.
  await page.keyboard.type('01');
  await click('[role=dialog] ::-p-text(Enregistrer)');
  await gone('[role=dialog]');
  expect(invoice(1)!.data).toContain('"lieuExecution":"01"');
});

test('another payer gets the invoices at his own address, several in one go', async () => {
  await page.goto(new URL('/settings/divers', page.url()).href, { waitUntil: 'networkidle0' });
  await click('::-p-aria(Nouveau payeur)');
  await page.keyboard.type('Commune');
  await press('Tab');
  await page.keyboard.type('Administration communale\n1, place du Marché');
  await press('Tab', 'Enter');
  await see('Payeur ajouté.');

  await page.goto(new URL('/invoices/history', page.url()).href, { waitUntil: 'networkidle0' });
  await find('thill', '2 factures');
  await press('Enter');
  await click('aside input[aria-label=Payeur]');
  await click('::-p-aria([name="Commune"][role="option"])');
  await see('Patient → commune');
  // The click on the payer took the focus out of the list, and Control+A selects invoices only
  // from there.
  await page.focus('[role=grid]');
  await page.keyboard.down('Control');
  await press('a');
  await page.keyboard.up('Control');
  await see('2 sélectionnées');
  await click('main button ::-p-text(Imprimer)');
  await see('En marquer 2 comme envoyées');
  await confirm('Imprimer');
  await gone('[role=dialog]');
  // Just the chosen invoice got the new payer; the other one still goes to the patient's own
  // address.
  expect(await printer.sheets()).toEqual([
    expect.stringContaining('Administration communale 1, place du Marché'),
    expect.stringContaining('Thill Jos 18, rue Basse'),
  ]);
  expect([invoice(2)?.mail_at, invoice(3)?.mail_at]).toEqual([expect.any(String), expect.any(String)]);
});

test('an invoice is saved as a PDF', async () => {
  const downloads = join(application.data, 'downloads');
  mkdirSync(downloads);
  const session = await page.createCDPSession();
  // Has to be set before the click, or the browser would save the file elsewhere.
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: downloads });
  await page.reload({ waitUntil: 'networkidle0' });
  await find('mul', '1 facture');
  await press('Enter');
  await page.waitForSelector('aside');
  await click('aside button ::-p-text(Imprimer)');
  await page.locator('button ::-p-text(Enregistrer en PDF)').click();
  const saved = () => readdirSync(downloads);
  // The whole listing has to match, so a download still under way under a temporary name keeps the
  // poll going.
  await expect.poll(saved).toEqual([expect.stringMatching(/^Facture_.*\.pdf$/)]);
  // Latin-1 turns each byte into one character, so binary content survives the reading. The end
  // mark shows that the file is complete, and the s flag lets the dot run across line breaks.
  expect(readFileSync(join(downloads, saved()[0]!), 'latin1')).toMatch(/^%PDF-.*%%EOF\s*$/s);
});
