import { createServer } from 'node:http';
import { join } from 'node:path';
import axe from 'axe-core';
import type { HTTPRequest, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { identity, rawMessage, rawWithFiles } from '#backend/mail/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { MAIL_PASSWORD, startDovecot } from '../stand-ins/mail/dovecot.ts';
import { startSmtp } from '../stand-ins/mail/smtp.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

const address = 'cabinet@weber.example';
let imap: Awaited<ReturnType<typeof startDovecot>>;
let smtp: Awaited<ReturnType<typeof startSmtp>>;
let server: Application;
let workstation: Application;
let page: Page;

beforeAll(async () => {
  vi.stubEnv('VUZO_MAIL_CA', identity.ca);
  const port = await freePort();
  [imap, smtp, server, workstation] = await Promise.all([
    startDovecot(identity),
    startSmtp(identity),
    startServer(port),
    startWorkstation(port),
  ]);
  // The fetch rejects as long as nothing listens on the port, and waitFor tries again for up to a
  // minute. An error status would end the wait too.
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`), 60_000);
  const password = await makeVerifier('anna', newMethod());
  // The invoices have to be inserted in this order, because the mails name them by number. Invoice
  // 1 has a mailing date 40 days back and becomes the reminder, 2 has a sent mail but no date, and
  // 3 has a failed mail.
  inDatabase((db) => {
    db.run`INSERT INTO users (password, is_admin, denied_permissions) VALUES (${password}, 1, '[]')`;
    db.run`UPDATE patients SET email = 'elise@example.org' WHERE id = 1`;
    db.run`UPDATE patients SET email = 'unknown@example.org' WHERE id = 2`;
    const data = writeClassicData([
      { ...blankCodeLine('1'), code: 'X1', desc: 'Certificat', tarif: '30,00' },
    ]);
    // The position sets the birth year in the matricule: 0 gives 1950031200000, shown as
    // 12/03/1950, 1 gives 1960 and 2 gives 1970. The two called Yvonne differ in nothing but birth
    // date and address.
    for (const [at, name] of ['Paul', 'Yvonne', 'Yvonne'].entries())
      db.run`INSERT INTO patients (uuid, matricule, title, surname, name, address, email)
        VALUES (randomblob(16), ${`19${5 + at}0031200000`}, '', 'Kirsch', ${name}, '', ${`kirsch${at}@example.org`})`;
    db.run`INSERT INTO certificates_travail (patient_id, icd10_code) VALUES (1, 'F32.1')`;
    // Eighteen invoices and a reminder for Muller, one for an address that doesn't exist, one without an address.
    for (const [at, patient] of [...Array(19).fill(1), 2, 3].entries())
      db.run`INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, v2, data, total_amount, patient_amount, cns_amount, mail_at)
        VALUES (1, ${patient}, datetime('now', '-50 days'), 0, 1, ${data}, 3000, 3000, 0, iif(${at} = 0, datetime('now', '-40 days'), NULL))`;
    // The bill before the reminder, one that nobody marked as sent, and one that was refused.
    for (const [at, status] of ['sent', 'sent', 'failed'].entries())
      db.run`INSERT INTO invoice_emails (invoice_id, kind, request_key, recipient, status, sent_at)
        VALUES (${at + 1}, 'invoice', ${`earlier-${at}`}, 'elise@example.org', ${status}, datetime('now', '-40 days'))`;
  });
  page = await workstation.open();
  await click('Dr Anna Weber', 'main button');
  await page.locator('input[type=password]').fill('anna');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav a[href="/mail"]');
  await page.goto(new URL('/misc/email-accounts', page.url()).href);
});
afterAll(async () => {
  await workstation.stop();
  await Promise.all([server.stop(), imap.close(), smtp.close()]);
});

/**
 * Opens the server's database file for one piece of work and closes it even when that work throws.
 * The callback has to be synchronous: if it returned a promise, the database would be closed
 * before the work was done.
 */
function inDatabase<Result>(use: (db: Database) => Result): Result {
  const db = new Database(join(server.data, 'multi-corvan-tide', served.code, 'db.db'));
  try {
    return use(db);
  } finally {
    db.close();
  }
}

const click = (text: string, within = 'button') => page.locator(`${within} ::-p-text(${text})`).click();
const sees = (text: string) => page.waitForSelector(`::-p-text(${text})`);
/**
 * Waits for the visible label, takes the id from its htmlFor and returns a locator for that id.
 * The attribute selector accepts the id as it is, while the # form would need characters such as a
 * colon escaped.
 */
const field = async (label: string) =>
  page.locator(
    `[id="${await page
      .locator(`label::-p-text(${label})`)
      .map((found) => found.htmlFor)
      .wait()}"]`,
  );
/** Types over the selected text. `fill` empties a field behind React's back, and a number field restores its value. */
async function replace(label: string, value: string) {
  // The order matters: the text goes to whatever has the focus and takes the place of the
  // selection. Without the select step, the new value would be added to the old one.
  const input = await (await field(label)).waitHandle();
  await input.focus();
  await input.evaluate((element) => (element as HTMLInputElement).select());
  await page.keyboard.sendCharacter(value);
}
const subjects = () =>
  page.$$eval('li[data-index] > button > span:nth-child(2)', (all) => all.map((one) => one.textContent));

test('a workstation adds a mailbox and chooses it as the sender', async () => {
  await click('Ajouter une boîte');
  await click('Autre fournisseur');
  await page.waitForSelector('[role=dialog] input:focus');
  const values = {
    'Adresse e-mail': address,
    'Mot de passe': MAIL_PASSWORD,
    'Serveur de réception': '127.0.0.1',
    'Port IMAP': String(imap.port),
    'Serveur d’envoi': '127.0.0.1',
    'Port SMTP': String(smtp.port),
  };
  // One field after another, since they share one keyboard and one focus. Filled in parallel, the
  // values would get mixed up.
  for (const [label, value] of Object.entries(values)) await replace(label, value);
  await page.keyboard.press('Enter');
  await sees('Reliée');
  await (await field('Boîte d’envoi')).click();
  await click(address, '[role=option]');
  await click('Enregistrer');
  await sees('sont enregistrés');
});

test('a hostile message loads nothing and runs nothing, and its link asks first', async () => {
  const requests: unknown[] = [];
  const spy = createServer((request, response) => response.end(String(requests.push(request.url))));
  const port = await freePort();
  await new Promise<void>((resolve) => spy.listen(port, resolve));
  onTestFinished(() => void spy.close());
  const at = `http://127.0.0.1:${port}`;
  // The paths tell the ways out apart: /a is a style import, /b a background, /c a refresh, /d an
  // image, /e a form and /f the link. If something is loaded, the failed comparison shows which. A
  // script that runs gives itself away by renaming the outer page to 'ran'.
  const hostile = `<style>@import "${at}/a"; p { background: url(${at}/b) }</style><meta http-equiv="refresh" content="0;${at}/c">
    <script>top.document.title = 'ran'</script><img src="${at}/d" onerror="top.document.title = 'ran'">
    <form action="${at}/e"><input name="x"></form><p><a href="${at}/f">Cliquez</a></p>`;
  const verdict = 'Authentication-Results: mx.cabinet.lu; dmarc=fail header.from=example.com';
  imap.deliver(
    address,
    rawMessage('Gagnez', hostile, `${verdict}\nFrom: Banque <x@example.com>\nContent-Type: text/html`),
  );
  // faux.pdf is named like a PDF but has the same content as facture.pdf.exe, while radio.pdf
  // starts with a PDF header. The next test clicks the false one and files the real one.
  imap.deliver(
    address,
    rawWithFiles({ 'radio.pdf': '%PDF-1.4 radio', 'facture.pdf.exe': 'MZ', 'faux.pdf': 'MZ' }),
  );
  await page.locator('nav a[href="/mail"]').click();
  await click('Gagnez');
  await sees('Expéditeur non vérifié');
  const frame = await (await page.waitForSelector('iframe'))!.contentFrame();
  await (await frame.waitForSelector('a'))!.click();
  await sees('Ouvrir ce lien');
  await click('Annuler');
  // The spy has received nothing, not even /f, because the question after the click on the link
  // was cancelled. The frame also holds no script, form or image with a source.
  expect([requests, await frame.$('script, form, img[src]')]).toEqual([[], null]);
  expect(await page.title()).not.toBe('ran');
  // Nobody has checked the sender of this one, which is no warning.
  await click('Radio');
  await page.waitForSelector('[aria-label="Cette messagerie ne vérifie pas les expéditeurs."]');
});

test('she searches, files an attachment, finds her draft again and sends it with documents of the record', async () => {
  await page.locator('input[type=search][aria-label*="e-mails"]').fill('Radio');
  await expect.poll(subjects).toEqual(['Radio']);
  await click('Radio');
  await sees('elle peut être dangereuse');
  await click('faux.pdf');
  await page.waitForSelector('[role=alert] b::-p-text(faux.pdf)');
  await page.locator('[aria-label$="radio.pdf"]').click();
  await click('Choisir un patient');
  await page.locator('[role=dialog] input').fill('Mull');
  await click('Muller', '[role=dialog] button');
  await sees('Classé dans le dossier');
  await page.evaluate(axe.source);
  // Evaluating the source has put axe on the page's window. The check stays within main and
  // doesn't enter iframes, so the markup of the message itself isn't judged.
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: typeof axe }).axe.run('main', { iframes: false }),
  );
  expect(violations.map(({ id, nodes }) => [id, nodes[0]?.html])).toEqual([]);

  await click('Répondre');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Bien recu.');
  await page.reload();
  await click('Joindre du dossier');
  await click('Muller', '[role=dialog] button');
  await click('radio', '[role=dialog] label');
  await click('Joindre', '[role=dialog] button');
  await click('Garder en brouillon');
  await sees('Le brouillon est enregistré');
  await click('Brouillons');
  await click('Re: Radio');
  await page.waitForSelector('[aria-label="Retirer radio.pdf"]');
  // A click on the draft that is being edited leaves it open.
  await page.waitForSelector('textarea:focus');
  // The message sent at the end must contain 'Merci. Bien recu.', so the caret has to stand before
  // the earlier text when the draft opens. The second sentence also has to survive the reload
  // above.
  await page.keyboard.type('Merci. ');
  await click('Re: Radio', 'li button');
  const invoice = inDatabase(
    (db) =>
      db.run`INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, v2, data, total_amount, patient_amount, cns_amount)
      VALUES (1, 1, datetime('now'), 0, 1, '[]', 3000, 3000, 0)`.id,
  );
  await click('Joindre du dossier');
  await click('Muller', '[role=dialog] button');
  await click('Factures', '[role=dialog] button');
  await click(`Facture N° ${invoice}`, '[role=dialog] label');
  await click('Joindre', '[role=dialog] button');
  await click('La marquer comme envoyée', 'label');
  await click('Envoyer', 'form button');
  await sees('Ce dossier est vide');
  const sentAt = () => inDatabase((db) => db.value`SELECT mail_at FROM invoices WHERE id = ${invoice}`);
  await expect.poll(sentAt).toBeTruthy();
  // The array must match in length too, so exactly one message has gone out by now. The s flag
  // lets the pattern run across line breaks, from the text to the attachment's name.
  expect(smtp.received).toMatchObject([
    { to: ['elise@example.org'], raw: expect.stringMatching(/Merci\. Bien recu\..*radio\.pdf/s) },
  ]);
});

test('among namesakes, Enter chooses nobody, and an address shows whose it is', async () => {
  await page.locator('nav a[href="/mail"]').click();
  await click('Nouveau message');
  const to = await (await field('À')).waitHandle();
  await page.keyboard.type('kirsch');
  await page.keyboard.press('Enter');
  const offered = () =>
    page.$$eval('[role=option]', (all) =>
      all.map(({ textContent }) => textContent).filter((text) => text.includes('Kirsch')),
    );
  await expect
    .poll(offered)
    .toEqual([
      'Kirsch Paul 12/03/1950 · kirsch0@example.org',
      'Kirsch Yvonne 12/03/1960 · kirsch1@example.org',
      'Kirsch Yvonne 12/03/1970 · kirsch2@example.org',
    ]);
  const value = () => to.evaluate((input) => (input as unknown as HTMLInputElement).value);
  expect(await value()).toBe('kirsch');
  for (const key of ['ArrowDown', 'ArrowDown'] as const) await page.keyboard.press(key);
  // Typing on changes the list, in which nobody is highlighted any more.
  await page.keyboard.type(' y');
  await expect.poll(offered).toHaveLength(2);
  await page.keyboard.press('Enter');
  expect(await value()).toBe('kirsch y');
  // ' y' has left the two Yvonnes. Choosing one replaces the typed text with her address, a comma
  // and a space, so that the next name can be typed straight after it.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key);
  expect(await value()).toBe('kirsch1@example.org, ');
  await sees('Kirsch Yvonne · 12/03/1960');
  await page.keyboard.type('paul');
  await page.keyboard.press('Enter');
  await expect.poll(value).toBe('kirsch1@example.org, kirsch0@example.org, ');
  await click('Annuler');
  await click('Abandonner', '[role=dialog] button');
});

test('while her mailbox hangs she reads on, and her text with its file outlives even a reload', async () => {
  let isHanging = true;
  // With interception on, a request waits until it is continued. Returning without doing so leaves
  // the draft save pending, as if the mailbox hung, while the other requests go through. The flag
  // is read at each request, so the test can end the hanging without changing the handler.
  const hold = (request: HTTPRequest) =>
    isHanging && request.url().includes('/call/mail-draft-save') ? undefined : void request.continue();
  await page.setRequestInterception(true);
  page.on('request', hold);
  await click('Réception');
  await click('Nouveau message');
  await replace('À', 'confrere@example.org');
  await replace('Objet', 'Avis');
  // The wait for the file chooser has to begin before the click that opens it. The test attaches
  // its own source file, so renaming that file means changing the names expected below.
  const [chooser] = await Promise.all([page.waitForFileChooser(), click('Joindre un fichier')]);
  await chooser.accept([import.meta.filename]);
  await page.waitForSelector('[aria-label="Retirer mail.test.ts"]');
  await click('Radio', 'li button');
  await page.waitForSelector('section [aria-label$="radio.pdf"]');
  await page.keyboard.press('F5');
  await sees('Pas encore envoyé');
  await Promise.all([page.waitForNavigation(), click('Abandonner', '[role=dialog] button')]);
  // From here on drafts can be saved. The mail is back after the reload, but its file is reported
  // as unreadable and is removed before the draft is saved.
  isHanging = false;
  await sees('mail.test.ts n’est plus lisible');
  await click('Reprendre', 'main button');
  await page.locator('[aria-label="Retirer mail.test.ts"]').click();
  await click('Radio', 'li button');
  await sees('Le brouillon est enregistré');
  await click('Brouillons');
  await click('Avis', 'li button');
  await click('Envoyer', 'form button');
  await sees('Envoyé à confrere@example.org');
  // The later tests use the same page. With interception left on and no handler, their requests
  // would stay pending.
  page.off('request', hold);
  await page.setRequestInterception(false);
});

test('whoever signs out over a mail finds it open again, and sending it leaves no draft behind', async () => {
  await click('Nouveau message');
  await replace('À', 'confrere@example.org');
  await replace('Objet', 'Pause de midi');
  await click('Session', 'header button');
  await Promise.all([page.waitForNavigation(), click('Se déconnecter', '[role=menuitem]')]);
  await click('Dr Anna Weber', 'main button');
  await page.locator('input[type=password]').fill('anna');
  await page.keyboard.press('Enter');
  await click('Brouillons');
  await sees('Pause de midi');
  await click('Envoyer', 'form button');
  await sees('Envoyé à confrere@example.org');
  await page.waitForFunction(() => !document.querySelector('li[data-index]'));
});

test('a document leaves from the history, which then shows to whom', async () => {
  await click('Réception');
  await click('Radio');
  // Muller's name is on this message because an earlier test filed its attachment in that record.
  // The same radio.pdf is mailed from there.
  await click('Muller', 'section button');
  // The record takes the focus once it has loaded, which would close a menu.
  await page.waitForSelector('textarea:focus');
  await page.locator('[aria-label^="Actions"][aria-label*="radio"]').click();
  await click('Envoyer par e-mail');
  await page.waitForSelector('[role=dialog] ::-p-text(radio.pdf)');
  await replace('À', 'unknown@example.org');
  await page.keyboard.press('Enter');
  await sees('Le serveur a refusé');
  await replace('À', 'confrere@example.org');
  await page.keyboard.press('Enter');
  await sees('→ confrere@example.org');
});

test('a sick leave leaves only once its sender has chosen between the patient’s copies and the employer’s', async () => {
  await page.locator('[aria-label^="Actions"][aria-label*="Incapacité de travail"]').click();
  await click('Envoyer par e-mail');
  await replace('À', 'employeur@example.org');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-missing="À remplir"] [aria-haspopup=listbox]');
  await (await field('Exemplaire')).click();
  await click('Volet 2, pour l’employeur', '[role=option]');
  await page.waitForFunction(() => !document.querySelector('[data-missing]'));
  await click('Envoyer', '[role=dialog] button[type=submit]');
  await sees('→ employeur@example.org');
  // Up to three characters may stand between the word and the number, so a plain space matches as
  // well as its encoded form =20.
  expect(smtp.received.at(-1)?.raw).toMatch(/Volet.{1,3}2/);
});

test('twenty invoices and reminders leave in one go, each with its outcome, and are marked afterwards', async () => {
  smtp.received.length = 0;
  await page.goto(new URL('/invoices/history', page.url()).href);
  await page.locator('[aria-label="Tout sélectionner"]').click();
  await page.locator('[aria-label="Envoyer par e-mail"]').click();
  await sees('Pas d’adresse e-mail');
  const listed = await page.$eval('[role=dialog]', (dialog) => dialog.textContent);
  // The one hint belongs to invoice 2, which has a sent mail but no mailing date. Invoice 1 goes
  // out as a reminder, and the earlier mail for invoice 3 failed.
  expect(listed.match(/Déjà envoyé le/g)).toHaveLength(1);
  await click('Envoyer', '[role=dialog] button');
  await page.waitForSelector('[role=dialog] [role=progressbar]');
  await page.waitForSelector('[role=dialog] ::-p-text(Envoyés)', { timeout: 100_000 });
  // Of the 21 seeded invoices, Muller's 19 are sent and Thill's is refused. The one without an
  // address is in neither number. The \s also accepts a non-breaking space before the colon.
  expect(await page.$eval('[role=dialog]', (dialog) => dialog.textContent)).toMatch(
    /Envoyés\s: 19À vérifier\s: 1.*Thill.*No such user/,
  );
  expect(smtp.received.filter(({ raw }) => raw.includes('application/pdf'))).toHaveLength(19);
  expect(smtp.received.filter(({ raw }) => raw.includes('Rappel_1'))).toHaveLength(1);
  await click('Les marquer', '[role=dialog] button');
  await sees('19 factures modifiées');
  await click('Fermer', '[role=dialog] button');
  await page.waitForSelector('[data-testid=invoice-email-status][data-status=failed]');
  // The two left without a date are Thill's refused invoice and the one without an address. The
  // invoice mailed on its own was marked back then.
  expect(inDatabase((db) => db.value`SELECT count(*) FROM invoices WHERE mail_at IS NULL`)).toBe(2);
});

test('a sent invoice is mailed again in two clicks', async () => {
  smtp.received.length = 0;
  await click('Muller', '[role=grid] td');
  await page.locator('[data-actions] [aria-label="Envoyer par e-mail"]').click();
  await page.locator('[role=dialog] button[type=submit]').click();
  await sees('Envoyé à elise@example.org');
  expect(smtp.received).toMatchObject([{ to: ['elise@example.org'] }]);
});
