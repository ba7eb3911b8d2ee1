/*
 * Works through billing in one browser page: reminders and payment, the practice's own codes and
 * templates, and house calls with official distances. The page, the database and the running
 * application are shared by all tests, so invoices, codes and indexes from one test remain for the
 * next. The distance service and the printer are local substitutes that a test can steer or read.
 * Where a test needs a change behind the page's back, or wants to see what was really stored, it
 * opens the database file directly.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { officialDistances } from '../stand-ins/distances.ts';
import { type StandIn, startStandIn } from '../stand-ins/harness.ts';
import { type Application, startApplication } from './application.ts';
import { delayAnswersTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let distances: StandIn;
let application: Application;
let page: Page;
beforeAll(async () => {
  printer.works();
  distances = await startStandIn(officialDistances);
  // Set before the application starts, so that its environment already names the local distance
  // service.
  process.env.VUZO_DISTANCES = distances.address;
  application = await startApplication((data) => {
    addPractice(data);
    const acts = writeClassicData([
      { ...blankCodeLine('1'), code: 'C1', desc: 'Consultation', tarif: '50,00' },
    ]);
    // One invoice for each patient, issued and sent 40 days ago and unpaid, which makes it due for
    // a first reminder. The amounts are in cents: 5000 stands for the 50,00 of the act.
    withDatabase(
      data,
      (db) => db.run`
      INSERT INTO invoices (doctor_id, patient_id, created_at, mail_at, is_pid, v2, data, total_amount, patient_amount, cns_amount)
      SELECT 1, id, datetime('now', '-40 days'), datetime('now', '-40 days'), 0, 1, ${acts}, 5000, 5000, 0 FROM patients`,
    );
  });
  page = await application.openPage('/invoices/history');
  // Leaving a page with unsaved input opens a browser dialog, which would block the navigation
  // until it is answered.
  page.on('dialog', (leave) => leave.accept());
});
afterAll(async () => {
  await application.stop();
  await distances.close();
  printer.remove();
});

/**
 * Opens a connection of its own beside the running application's and closes it even if the query
 * throws. The result has to be complete when the callback returns, since the connection is gone
 * afterwards.
 */
function withDatabase<Result>(data: string, use: (db: Database) => Result): Result {
  const db = new Database(join(data, 'multi-corvan-tide', '90000001', 'db.db'));
  try {
    return use(db);
  } finally {
    db.close();
  }
}

/**
 * Resolves the path against the current page, and returns once the network has been quiet, so a
 * test doesn't type into a page that is still loading.
 */
const open = (path: string) => page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });
const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
const click = (text: string, within = '') => page.locator(`${within} button ::-p-text(${text})`).click();
/**
 * Doesn't click: the field must get the focus by itself, which is part of what is tested. A tab
 * character splits the keys, and Tab is pressed before each part but the first; a line feed is
 * typed as Enter. So ",\t" gives a comma, one Tab and an empty part, which simply leaves the
 * field.
 */
const typeIn = async (selector: string, keys: string) => {
  await page.waitForSelector(`${selector}:focus`);
  for (const [index, part] of keys.split('\t').entries()) {
    if (index) await page.keyboard.press('Tab');
    await page.keyboard.type(part);
  }
};

test('a fee is added to an overdue invoice, and the first reminders are printed and noted in one go, but for what was paid meanwhile', async () => {
  await page.locator('tbody ::-p-text(Thill)').click();
  await click('Ajouter des frais');
  await typeIn('[role=dialog] [data-field=code]', 'c1\n\n');
  await see('Facture liée enregistrée');
  await page.locator('[aria-label="Plus de colonnes"]').click();
  await page.locator('label ::-p-text(E-mail)').click();
  await see('elise.muller@post.example');
  await page.keyboard.press('Escape');
  await page.locator('input[aria-label="Tout sélectionner"]').click();
  // Three invoices and the new fee make four. The fee can be selected but isn't printed, so the
  // dialog offers three.
  await see('4 sélectionnées');
  await click('Imprimer');
  await see('Imprimer 3 factures');
  await see('Frais non imprimés');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Everything was still selected, so this click clears the selection before the filter is set.
  await page.locator('input[aria-label="Tout sélectionner"]').click();
  await click('1er rappel', '[role=group]');
  await see('3 factures');
  await page.locator('input[aria-label="Tout sélectionner"]').click();
  await see('3 sélectionnées');
  await click('Imprimer');
  await see('En marquer 3 comme envoyées');
  // The dialog has already counted three invoices when patient 1 pays. The page learns nothing of
  // it here, so the payment has to be noticed when printing begins.
  withDatabase(
    application.data,
    (db) => db.run`UPDATE invoices SET paid_by_patient_at = datetime('now') WHERE patient_id = 1`,
  );
  await click('Imprimer', '[role=dialog]');
  await see('Aucune facture ne correspond');
  expect(await page.$('::-p-text(3 sélectionnées)')).toBeNull();
  const sheets = await printer.sheets();
  // Three minus the one that was paid makes two sheets, and exactly two invoices may carry the
  // date of a first reminder.
  expect(sheets).toHaveLength(2);
  expect(sheets.join()).toMatch(/THILL Jos .* Consultation en cabinet .* Erinnerung/);
  expect(withDatabase(application.data, (db) => db.value`SELECT count(rappel1_at) FROM invoices`)).toBe(2);

  // The fee doesn't stay selected alone: one Enter too many would print it.
  await click('Montrer toutes les factures');
  await page.locator('input[aria-label="Tout sélectionner"]').click();
  await see('4 sélectionnées');
  await click('Imprimer');
  await see('Frais non imprimés');
  await click('Imprimer', '[role=dialog]');
  await see('3 sélectionnées');
  await click('Tout désélectionner');

  // Whoever presses Enter twice takes the invoice's money, and reads what is asked about the fee.
  await page.focus('input[aria-label="Patient ou n° de facture"]');
  await page.keyboard.type('thill');
  // The search finds the invoice and the fee linked to it. Waiting for this count makes sure that
  // the arrow keys move through the filtered list.
  await page.waitForSelector('tfoot ::-p-text(2 factures)');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key);
  await page.waitForSelector('aside button ::-p-text(Espèces)');
  await page.keyboard.press('Tab');
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  // The first Enter takes the money. The second must not send the payment again, which would bring
  // up the message about a colleague's change that is ruled out below.
  await page.keyboard.type('\n\n');
  await page.waitForSelector('[role=dialog] button:focus ::-p-text(Encaisser)');
  // Both keys would press the focused button. The question must survive them, as they come too
  // soon to be an answer to it.
  for (const key of ['Enter', 'Space'] as const) await page.keyboard.press(key);
  await see('Encaisser aussi la facture liée');
  expect(await page.$('::-p-text(un collègue vient de modifier)')).toBeNull();
  await click('elle reste due', '[role=dialog]');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // count() skips NULL, so 1 means that the invoice has a payment method and the fee is still
  // unpaid.
  expect(withDatabase(application.data, (db) => db.value`SELECT count(payment_method) FROM invoices`)).toBe(
    1,
  );
});

test('an own code and a template are saved, and the template shows what the rules find', async () => {
  await open('/settings/cns-codes-indexes');
  await page.locator('main a ::-p-text(Codes du cabinet)').click();
  await click('Ajouter un code');
  // Three parts for three fields. The spaces around the code are dropped and it is put in
  // capitals, and 35.5 comes back as 35,50.
  await typeIn('[role=dialog] input', ' rdv \tRendez-vous manqué\t35.5\n');
  await page.waitForSelector('input[aria-label="Prix €, RDV"][value="35,50"]');
  await open('/settings/cns-templates');
  await click('Nouveau modèle');
  await typeIn('[aria-label="Nom du modèle"]', 'Double');
  await page.locator('[data-field=code]').click();
  await typeIn('[data-field=code]', 'c1*n+c2+c62+c63\n\n');
  await click('Valider', '[data-template=Double]');
  await see('Erreurs');
  await see('Exemple : ces deux actes ne se cumulent pas.');
  await click('REMARQUES à vérifier à la main (1)');
  await see('Exemple d’une remarque à lire.');

  const other = await application.openPage('/settings/cns-templates');
  const rename = async (window: Page, name: string) => {
    // Only the page in front reliably gets focus and drawing, so each window is brought forward
    // before it is used.
    await window.bringToFront();
    await window.locator('[aria-label="Nom du modèle"]').fill(name);
  };
  const save = (window: Page) => window.locator('main button ::-p-text(Enregistrer)').click();
  await rename(page, 'Double acte');
  await rename(other, 'Deux actes');
  // The other window saves first, so the save in the first page meets a newer version. Keeping
  // that version there must replace the name typed in this page.
  await save(other);
  await other.waitForSelector('[data-template="Deux actes"]');
  await page.bringToFront();
  await save(page);
  await page.locator('::-p-text(Garder l’autre version)').click();
  await click('Enregistrer', '[role=dialog]');
  await page.waitForSelector('[aria-label="Nom du modèle"][value="Deux actes"]');
  await other.close();
});

test('a new index prices today’s acts and not yesterday’s, and a visit gets its official kilometres', async () => {
  await open('/settings/cns-indexes');
  await page.locator('[data-testid=cns-index-90-add]').click();
  // Three clicks select the old value, so that the digit replaces it instead of being added to it.
  await page.locator('[data-testid=cns-index-90-value-0]').click({ count: 3 });
  await page.keyboard.type('7\n');
  await see('Indices enregistrés');
  await open('/invoices/invoice-step-1');
  await typeIn('input[aria-label=Patient]', 'thill\n');
  // Enter after the first code leads to the next row, where K1 gets its 27 kilometres from the
  // distance service. Rows count from 0, so this is row 1.
  await typeIn('[data-field=code]', 'c1\nk1');
  await page.waitForSelector('[data-row="1"] [data-field=number][value="27"]');
  await see('distance officielle');
  // Enter leads to the kilometres also if they are known already. The digit of the next act goes along to its code.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-row="1"] [data-field=number]:focus');
  // The field already holds 27. The 1 could be a new distance, but the letter after it shows that
  // it begins the code 1B10, so the kilometres must go back to 27.
  await page.keyboard.type('1b10\n');
  await page.waitForSelector('[data-row="2"] [data-field=code][value="1B10"]');
  await page.waitForSelector('[data-row="1"] [data-field=number][value="27"]');
  // Chosen from the list, the code leads to its kilometres. Whoever types on means the next act.
  await page.keyboard.type('k');
  await page.locator('[role=option] ::-p-text(K1)').click();
  await page.waitForSelector('[data-row="3"] [data-field=number][value="27"]:focus');
  await page.keyboard.type('v1');
  await page.waitForSelector('[data-row="4"] [data-field=code][value="V1"]:focus');
  await page.waitForSelector('[data-row="3"] [data-field=number][value="27"]');
  // Kilometres that are typed again are no visit V20.
  await page.keyboard.type('\n20\n');
  await page.waitForSelector('[data-row="5"] [data-field=code][value="20"]');
  // A kilometre, and then a code that needs no digit: no 1C11.
  await page.focus('[data-row="3"] [data-field=number]');
  await page.keyboard.type('1c1\n');
  await page.waitForSelector('[data-row="6"] [data-field=code][value="C1"]');
  await page.waitForSelector('[data-row="3"] [data-field=number][value="1"]');
  const price = '[data-row="0"] [data-field=tarif]';
  // With the new index of 7, today's C1 costs 70,00. Once the date is set to yesterday, the price
  // has to change, because the index doesn't apply to that day yet.
  await page.waitForSelector(`${price}[value="70,00"]`);
  await page.locator('[data-row="0"] [data-field=dateOfService]').click({ count: 3 });
  await typeIn('[data-field=dateOfService]', `${printedDay(addDays(localDay(), -1))}\t`);
  await page.waitForSelector(`${price}:not([value="70,00"])`);
  // A comma alone is no price of 0,00 €.
  await page.focus(price);
  await typeIn(price, ',\t');
  await page.waitForSelector(`${price}[aria-invalid=true]`);
});

test('a house call that is paid at once waits for its official kilometres, unless the user goes on typing', async () => {
  withDatabase(
    application.data,
    (
      db,
    ) => db.run`INSERT INTO patients (title, surname, name, matricule, birth_date, address, city, insurance)
      VALUES ('Madame', 'Faber', 'Anne', 1990062012398, '1990-06-20', 'rue Neuve', 'Differdange', 'CNS')`,
  );
  await open('/misc');
  await open('/invoices/invoice-step-1');
  await typeIn('input[aria-label=Patient]', 'faber\n');
  await page.waitForSelector('[data-field=code]:focus');
  // Must be in place before the codes are typed, since entering them asks for the distance. The
  // answer is then held back until the returned function is called.
  const letDistanceCome = await delayAnswersTo(page, 'get-official-distance');
  const waits = 'Le paiement s’ouvre dès que';
  // The last Enters ask for payment while the kilometres are unknown, so the page says that it is
  // waiting.
  await page.keyboard.type('v1\nk1\n\n\n');
  await see(waits);
  // Any further typing means that the user isn't done, so the wait ends. The digit is then deleted
  // to leave the line as it was.
  await page.keyboard.type('2');
  await page.waitForSelector(`::-p-text(${waits})`, { hidden: true });
  await page.keyboard.press('Backspace');

  // One kilometre that is typed by hand is paid at once.
  await page.focus('[data-row="1"] [data-field=number]');
  await page.keyboard.type('1\n\n');
  await see('Espèces');
  await page.goBack();
  await page.waitForSelector('[data-row="1"] [data-field=number]:focus');
  // Back from the payment, the field is emptied, so the official distance is needed again and the
  // same wait begins. Another Enter during it must neither cancel it nor pay.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('\n\n');
  await see(waits);
  await page.keyboard.press('Enter');
  await see(waits);
  await letDistanceCome();
  await see('× 22');
  // Nobody pays by the Enter that was meant to end the wait.
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  await page.keyboard.press('Enter');
  // A button that is switched off would show that a payment has been started by that Enter.
  expect(await page.$('fieldset button[data-disabled]')).toBeNull();
});

test('a house call leads to its kilometres once if the distance service fails, which is asked anew for the next one', async () => {
  withDatabase(
    application.data,
    (
      db,
    ) => db.run`INSERT INTO patients (title, surname, name, matricule, birth_date, address, city, insurance) VALUES
      ('Madame', 'Reuter', 'Anne', 1990062012397, '1990-06-20', 'rue Neuve', 'Mersch', 'CNS'),
      ('Madame', 'Schmit', 'Anne', 1990062012396, '1990-06-20', 'rue Neuve', 'Mersch', 'CNS'),
      ('Madame', 'Wagner', 'Anne', 1990062012395, '1990-06-20', 'rue Neuve', 'Mersch', 'CNS')`,
  );
  // Goes to another page first and then enters a visit and its kilometres for the patient. Whether
  // the distance arrives depends on what was set for the service beforehand.
  const beginVisit = async (patient: string) => {
    await open('/misc');
    await open('/invoices/invoice-step-1');
    await typeIn('input[aria-label=Patient]', `${patient}\n`);
    await typeIn('[data-field=code]', 'v1\nk1\n');
  };
  const kilometres = '[data-row="1"] [data-field=number]';
  // Makes the next request to the service fail, so it has to be set before the visit is entered.
  distances.next('refuse');
  await beginVisit('reuter');
  const reason = 'La distance officielle n’est pas disponible';
  await see(reason);
  // The first attempt to pay leads back to the empty kilometres and gives the reason. The same
  // keys typed again then go on to payment, so the user is stopped once and not locked out.
  await page.keyboard.type('\n\n');
  await page.waitForSelector(`[role=alert] ::-p-text(${reason})`);
  await page.waitForSelector(`${kilometres}:focus`);
  await page.keyboard.type('\n\n');
  await see('Espèces');
  // One kilometre that is typed by hand is paid at once.
  distances.next('refuse');
  await beginVisit('wagner');
  await see(reason);
  await page.keyboard.type('1\n\n');
  await see('Espèces');
  // No failure is set this time. The patient lives in the same place as the two before, so the 17
  // kilometres show that the failed answers were not kept for that address.
  await beginVisit('schmit');
  await page.waitForSelector(`${kilometres}[value="17"]`);
});
