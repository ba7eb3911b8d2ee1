/*
 * Sends invoices and sick leaves from a workstation through the practice server to a simulated
 * CNS, and checks that each arrives once even when answers are cut, refused, delayed or lost. The
 * page shows what the user is told, the history what was stored, and cns.documents what really
 * arrived. Tests must run in order, because they share the page, the printer and the chosen
 * connector, and several expected counts include documents from earlier tests.
 */
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { directPayments } from '#stand-ins/cns/direct-payments.ts';
import { depositedDocuments } from '#stand-ins/cns/documents.ts';
import { text } from '#stand-ins/cns/dom.ts';
import { startEconnectorStandIns } from '#stand-ins/cns/econnector.ts';
import type { Application } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { served, startServer, startWorkstation } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
/**
 * The object is kept because tests read its documents and one replaces its deposit method.
 */
const cns = { ...directPayments(), ...depositedDocuments() };
const econnector = await startEconnectorStandIns(cns);
// The settings go into the environment while the module loads, and so before setup starts the
// applications.
Object.assign(process.env, econnector.settings);

let applications: Application[];
let page: Page;
beforeAll(async () => {
  const port = await freePort();
  // The order matters later: index 0 is the workstation that shows the page, and index 1 is the
  // server, whose data folder holds the practice's database.
  applications = await Promise.all([startWorkstation(port), startServer(port)]);
  page = await applications[0]!.openPage('/settings/econnector-saas');
  // A browser dialog blocks the page until it is answered, so the ones that appear on leaving or
  // reloading are accepted.
  page.on('dialog', (leave) => leave.accept());
  await page.locator('label ::-p-text(sans Docker)').click();
  await see('Installer la version');
  printer.works();
});
afterAll(async () => {
  await Promise.all(applications.map((application) => application.stop()));
  await econnector.close();
  printer.remove();
});

/**
 * Resolves the path against the current address, so a page must be open already. It returns once
 * the network has gone quiet.
 */
const open = (path: string) => page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });
const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
const click = (text: string) => page.locator(`button:enabled ::-p-text(${text})`).click();
/**
 * Sets no focus but waits for the page to put it there, which makes it a check of keyboard use as
 * well.
 */
const focusOn = (text: string) => page.waitForSelector(`:is(button, a):focus ::-p-text(${text})`);
async function press(...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.press(key);
}
/**
 * Enter goes to whatever has the focus, so the button must have it first.
 */
async function confirm(button: string) {
  await focusOn(button);
  await press('Enter');
}
/**
 * The dialog starts on its print button, and one Tab must lead to sending. Sending has to be
 * visible before the key is pressed, or the focus would move elsewhere.
 */
async function tabToSend() {
  await Promise.all([focusOn('Imprimer'), see('Envoyer à la CNS')]);
  await press('Tab');
  await confirm('Envoyer à la CNS');
}
/**
 * Takes the first row of the history, so the certificate that is meant must stand at the top.
 */
async function fromRowMenu(entry: string) {
  await page.locator('ol[aria-label=Historique] li button').click();
  await page.locator(`[role=menuitem] ::-p-text(${entry})`).click();
}

test('a workstation sets up the eConnector on its way, deposits a memoire, prints its original and cancels it', async () => {
  await open('/invoices/invoice-step-1');
  await page.keyboard.type('mul\n');
  await see('rue Haute');
  await page.waitForSelector('[data-field=code]:focus');
  await page.keyboard.type('c1\n\n');
  await confirm('Espèces');
  await tabToSend();
  await focusOn('Se connecter à eSanté');
  // The link opens in the user's own browser.
  await fetch(await page.$eval('a:focus', (link) => (link as HTMLAnchorElement).href));
  // Nothing is clicked again after signing in: the send that was interrupted goes on by itself
  // until the originals appear.
  await page.waitForSelector('[data-testid=cns-originals-shown]');
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  // The original is printed as a picture.
  expect(await printer.sheets()).toEqual(['']);

  await open('/invoices/history');
  await page.locator('tbody tr ::-p-text(Muller)').click();
  await see('Transmis à la CNS');
  await press('Delete');
  await page.waitForSelector('[role=dialog] input:focus');
  // Set before the reason is submitted, so that it meets the cancellation: the request gets
  // through, but its answer is cut off. The user then has to say what the CNS did.
  econnector.deployed.next('cut', 'POST /saas/v1/ra/');
  await page.keyboard.type('Mauvais patient\n');
  await click('La CNS l’a annulé');
  await see('La CNS a confirmé l’annulation');
  // The reason is recorded at the CNS although the answer never came back, so the user's
  // confirmation matches what happened.
  expect(cns.documents).toMatchObject([{ type: 'DMMHRB', withdrawnFor: 'Mauvais patient' }]);
});

/**
 * Fills the form by keyboard in the record that is already open. The closing Enter leads on to the
 * dialog for printing and sending.
 */
async function fillSickLeave() {
  await page.locator('[aria-keyshortcuts=F3]').click();
  await page.locator('[role=menuitem] ::-p-text(ncapacité)').click();
  await page.waitForSelector('[data-field=dateDebutIncap]:focus');
  for (const day of ['4/3/25', '7/3/25']) {
    await page.keyboard.type(day);
    await press('Tab');
  }
  // Typed without its dot, the code is completed to J06.9. Waiting for that keeps the next Enter
  // from meeting an unfinished diagnosis.
  await page.keyboard.type('j069\n');
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement).value.startsWith('J06.9'));
  await press('Enter');
}
async function writeSickLeave() {
  await fillSickLeave();
  await tabToSend();
}
const formIsClosed = () => page.waitForSelector('[data-field=dateDebutIncap]', { hidden: true });
/**
 * Counts at once without waiting, so callers first let the form close when they expect a new row.
 */
const listed = async () => (await page.$$('ol[aria-label=Historique] li button')).length;

test('a sick leave is sent, printed and revoked, and a lost answer is settled from the history', async () => {
  await open('/patients/patient-search');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  await writeSickLeave();
  await see('Transmis à la CNS');
  await focusOn('Imprimer');
  // Waits until the dialog holds the original from the CNS, because printing is meant to use that
  // page.
  await page.waitForFunction(() =>
    [...document.querySelectorAll('[role=dialog] iframe')].some((frame) =>
      (frame as HTMLIFrameElement).srcdoc.includes('cns-original-page'),
    ),
  );
  await confirm('Imprimer');
  await page.waitForSelector('[data-field=dateDebutIncap]', { hidden: true });
  // The sheets add up across tests: one from the invoice and two from this certificate. Their text
  // is empty because originals are printed as pictures.
  expect(await printer.sheets()).toEqual(['', '', '']);

  await fromRowMenu('Annuler');
  await page.waitForSelector('[role=dialog] textarea:focus');
  await page.keyboard.type('Dates erronées');
  await click('Annuler le certificat');
  await see('annulé auprès de la CNS');
  expect(cns.documents.at(-1)).toMatchObject({ type: 'DMCMAL', withdrawnFor: 'Dates erronées' });

  // Switches to the connector on the desktop. From here on, the local simulation gets the
  // requests, and its queue decides how they are answered.
  await open('/settings/econnector-saas');
  await page.locator('label ::-p-text(cnsConnector Desktop)').click();
  await page.waitForSelector('[value=Econnector]:checked');
  await open('/patients/patient-search');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('textarea:focus');
  // The gate's probe comes first; any answer satisfies it.
  econnector.local.next('refuse');
  // Queued answers are used in order, so the refusal goes to the probe and the cut to the
  // certificate, which arrives although its answer does not.
  econnector.local.next('cut');
  await writeSickLeave();
  await see('Ne le renvoyez pas');
  await focusOn('Vérifier la transmission CNS');
  await press('Escape');
  await page.waitForSelector('[data-field=dateDebutIncap]', { hidden: true });
  await fromRowMenu('Vérifier la transmission CNS');
  await page.waitForSelector('[role=dialog] [type=checkbox]:focus');
  // Space ticks the box that has the focus, and Tab moves on to the button that confirms.
  await press('Space', 'Tab');
  await confirm('La CNS l’a reçu');
  await see('enregistré comme transmis');
  // The invoice, the first sick leave and the one with the cut answer. Settling it from the
  // history sent nothing more.
  expect(cns.documents).toHaveLength(3);
});

test('a sick leave whose answer gets lost between the computers is the one that the CNS has', async () => {
  await loseAnswerTo(page, 'econnector-send-dmcmal');
  await writeSickLeave();
  await see('Transmis à la CNS');
  await press('Escape');
  await page.waitForSelector('[data-field=dateDebutIncap]', { hidden: true });
  // One row comes from the previous test and one from this; asking again after the lost answer
  // must not store a third.
  expect(await page.$$('ol[aria-label=Historique] li button')).toHaveLength(2);
  expect(cns.documents).toHaveLength(4);
});

test('a sick leave whose window reloads during and after the send reaches the CNS once', async () => {
  const { deposit } = cns;
  // A promise runs its callback at once, so release is already the real resolver when the next
  // statement runs.
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Holds each deposit until release is called. The replacement stays for the later tests, where
  // the promise is already resolved and deposits go straight through.
  cns.deposit = ((root: Parameters<typeof deposit>[0]) => held.then(() => deposit(root))) as never;
  const [rows, sent] = [await listed(), econnector.local.requests.length];
  await writeSickLeave();
  // The gate's probe, then the certificate.
  await expect.poll(() => econnector.local.requests.length).toBe(sent + 2);
  // It would store the certificate a second time.
  await page.waitForSelector('button:disabled ::-p-text(Enregistrer en PDF)');
  // Runs in every new document before the page's own scripts, so it also catches a store button
  // that is enabled only for a moment after the reload. Attributes are watched because a button
  // can change from disabled to enabled without being replaced.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    const look = () =>
      [...document.querySelectorAll('[role=dialog] button:enabled')].some(
        ({ textContent }) => textContent === 'Enregistrer sans imprimer',
      ) && Object.assign(window, { couldStore: true });
    new MutationObserver(look).observe(document, { subtree: true, childList: true, attributes: true });
  });
  await page.reload();
  // The reloaded form must find the send that is still running and show it as such, not offer a
  // new one.
  await page.waitForSelector('[role=dialog] button[data-loading] ::-p-text(Envoyer à la CNS)');
  // Read while the deposit is still held, because that is the time in which storing again would
  // make a duplicate.
  expect(await page.evaluate(() => 'couldStore' in window)).toBe(false);
  // Taken out before the second reload, which needs no watching.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  release();
  await see('Transmis à la CNS');
  await page.reload();
  await see('Transmis à la CNS');
  await focusOn('Imprimer');
  await press('Escape');
  await formIsClosed();
  // Four documents were there before, so two reloads have added just the one.
  expect(cns.documents).toHaveLength(5);
  expect(await listed()).toBe(rows + 1);
});

test('a sick leave that was stored by a failed print is the one that is sent', async () => {
  const rows = await listed();
  await fillSickLeave();
  printer.fails('out of paper');
  // Printing stores the certificate before the printer fails, so the later send must use that row
  // again instead of adding one.
  await confirm('Imprimer');
  await see('out of paper');
  await press('Escape');
  await page.waitForSelector('[data-field]:focus');
  await press('Enter');
  await tabToSend();
  await see('Transmis à la CNS');
  await press('Escape');
  await formIsClosed();
  expect(cns.documents).toHaveLength(6);
  expect(await listed()).toBe(rows + 1);
});

test('a sick leave that the CNS has not received is sent again from its form, also after a reload', async () => {
  const [rows, sent] = [await listed(), cns.documents.length];
  // The gate's probe comes first; any answer satisfies it.
  econnector.local.next('refuse');
  // The second refusal meets the certificate itself. The page can't tell whether it arrived, so it
  // warns against sending again until the user has settled the question.
  econnector.local.next('refuse');
  await writeSickLeave();
  await see('Ne le renvoyez pas');
  await page.reload();
  await click('Vérifier la transmission CNS');
  await click('La CNS ne l’a pas reçu');
  await click('Envoyer à la CNS');
  await see('Transmis à la CNS');
  await press('Escape');
  await formIsClosed();
  // The refused attempt left nothing at the CNS, so only the second send counts, and it uses the
  // row that was already stored.
  expect(cns.documents).toHaveLength(sent + 1);
  expect(await listed()).toBe(rows + 1);
});

test('a sick leave that a colleague has extended is shown again, then sent with its new end', async () => {
  await fillSickLeave();
  await click('Enregistrer sans imprimer');
  await formIsClosed();
  await fromRowMenu('Modifier');
  await page.locator('[data-field=hospitalisation]').click();
  await press('Enter');
  await Promise.all([focusOn('Imprimer'), see('Envoyer à la CNS')]);
  // Nobody announces it, as if the send were quicker.
  const db = new Database(join(applications[1]!.data, 'multi-corvan-tide', served.code, 'db.db'));
  // Written straight into the server's database, so no window learns of it. The highest id is the
  // certificate that is open in the form.
  db.run`UPDATE certificates_travail SET end_date_of_work_incapacity = '2025-03-20'
    WHERE id = (SELECT max(id) FROM certificates_travail)`;
  db.close();
  await click('Envoyer à la CNS');
  // The first click doesn't send: the stored certificate differs from the one on show, so the user
  // is asked to read it again.
  await see('relisez');
  // The page writes the day, the month and the year into boxes of their own.
  await page.waitForFunction(() =>
    document
      .querySelector<HTMLIFrameElement>('[role=dialog] iframe')
      ?.srcdoc.replace(/<[^>]+>|\W/g, '')
      .includes('20032025'),
  );
  await click('Envoyer à la CNS');
  await see('Transmis à la CNS');
  await press('Escape');
  await formIsClosed();
  const { xml } = cns.documents.at(-1)!;
  // The new end date comes from the colleague and the hospital stay from this form, so neither
  // change has overwritten the other.
  expect([text(xml, 'dateFin'), text(xml, 'hospitalisation')]).toEqual(['2025-03-20', 'true']);
});
