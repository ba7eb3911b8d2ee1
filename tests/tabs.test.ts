/*
 * Checks that each open patient keeps his own draft invoice in his own tab, through fast typing,
 * reloads, a killed server, payment and a merged card. A server and a workstation run as two
 * applications joined by a port, so the server can be killed while the page stays open. The tests
 * run in order and build on each other: drafts typed in the first are paid for in the second, and
 * the merge needs a patient opened in the test before it. Tabs, patient ids and the Digit
 * shortcuts run in step for the first three patients.
 */
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';
import { beginInvoice, pressWithControl } from './tabs.ts';

let server: Application;
let workstation: Application;
let page: Page;

/**
 * These follow the practice's own three patients, so Sandra gets id 4. She and Sara share a
 * surname and the start of a first name, which makes their tabs hard to tell apart.
 */
const others = [
  ['Gonçalves', 'Sandra'],
  ['Gonçalves', 'Sara'],
  ['Hoffmann', 'Marie-Louise'],
  ['Kremer', 'Alice'],
  ['Zimmermann', 'Josette'],
  ['Reuter', 'Véronique'],
  ['Schneider', 'Paul'],
];

beforeAll(async () => {
  const port = await freePort();
  server = await startServer(port, (data) => {
    const db = openDoctorDatabase(served.code, join(data, 'multi-corvan-tide', served.code));
    // The index keeps the numbers distinct, from 1980010100000 for Sandra to 1980010100006 for
    // Paul.
    for (const [index, [surname, name]] of others.entries())
      db.run`INSERT INTO patients (title, surname, name, matricule, address)
        VALUES ('Madame', ${surname}, ${name}, ${1980010100000 + index}, '')`;
    closeAllDatabases();
  });
  workstation = await startWorkstation(port);
  page = await workstation.openPage('/invoices/invoice-step-1');
  page.on('dialog', (leave) => leave.accept());
});
afterAll(async () => {
  // Either is undefined if beforeAll failed before it was started, and the other must still be
  // stopped.
  await workstation?.stop();
  await server?.stop();
});

/** The acts on screen, once the header shows the patient with that id. */
async function actsOf(patientId: number): Promise<string[]> {
  await page.waitForSelector(`[data-patient-header="${patientId}"]`);
  await page.waitForSelector('[data-field=code]:focus');
  const codes = await page.$$eval('input[data-field=code]', (fields) => fields.map(({ value }) => value));
  // The row waiting for the next act is empty: after "c1" and Enter, the fields hold C1 and an
  // empty string.
  return codes.filter(Boolean);
}

/** Sends the keys without waiting for the page to take each of them. */
const typeAtOnce = (text: string) => [...text].map((key) => page.keyboard.down(key as KeyInput));

test('three patients keep their own acts through switching, a reload and a lost server', async () => {
  // The acts expected for patients 1 to 3, at index 0 to 2. Whatever is typed later is pushed here
  // too, so that expectAll can check all three again.
  const typed = [['C1'], ['C2', 'C1'], ['V1', 'C2']];
  const expectAll = async () => {
    for (const [index, acts] of typed.entries()) {
      await pressWithControl(page, `Digit${index + 1}`);
      expect(await actsOf(index + 1)).toEqual(acts);
    }
  };
  await beginInvoice(page, 'mul', 'c1\n');
  await beginInvoice(page, 'thi', 'c2\nc1\n');
  // Left in the middle of a fast text.
  await beginInvoice(page, 'weyden', 'v1+c2');
  await expectAll();

  await page.locator('nav button[title^=Thill]').click();
  // The keys follow the click at once, and must end up with the patient just chosen rather than
  // the one before.
  await page.keyboard.type('c1\n');
  typed[1]!.push('C1');
  // Rows count from 0: two acts were there, the third went into row 2, and Enter moved on to row
  // 3.
  await page.waitForSelector('[data-row="3"] [data-field=code]:focus');
  expect(await actsOf(2)).toEqual(typed[1]);

  await pressWithControl(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('weyden\n');
  await page.waitForSelector('::-p-text(Ses factures)');
  await page.waitForSelector('[aria-modal=true]', { hidden: true });
  await page.waitForSelector('textarea:focus');
  // On a slow computer, the keys come before the page that they are meant for.
  await page.emulateCPUThrottling(4);
  // F2 leaves the record for the invoice. The keys sent right behind it belong in the code field,
  // not in the record's text area, which has the focus at that moment.
  await Promise.all([page.keyboard.down('F2'), ...typeAtOnce('c1\n')]);
  typed[2]!.push('C1');
  await page.waitForSelector('[data-row="3"] [data-field=code]:focus');
  expect(await actsOf(3)).toEqual(typed[2]);
  // Control is released before the text, or c and 2 would arrive as shortcuts.
  await Promise.all([
    page.keyboard.down('Control'),
    page.keyboard.down('Digit1'),
    page.keyboard.up('Control'),
    ...typeAtOnce('c2\n'),
  ]);
  typed[0]!.push('C2');
  await page.waitForSelector('[data-patient-header="1"]');
  await page.waitForSelector('[data-row="2"] [data-field=code]:focus');
  await page.emulateCPUThrottling(null);
  await expectAll();

  await page.reload();
  // expectAll ends on patient 3, so he is the one that has to be open after the reload.
  expect(await actsOf(3)).toEqual(typed[2]);
  await expectAll();

  // A lost server covers the page. The typing goes on where it was once the server is back.
  const loseServer = async () => {
    // The switch to patient 2 is asked for after the server is gone, which is why the callers
    // expect him once it is back. The alert must take the focus, so that keys don't go to the
    // covered page.
    await server.kill();
    await pressWithControl(page, 'Digit2');
    await page.waitForSelector('[role=dialog] [role=alert]:focus');
  };
  await loseServer();
  await server.start();
  await actsOf(2);
  await page.keyboard.type('c1\n');
  typed[1]!.push('C1');
  await expectAll();

  await loseServer();
  // This time the page itself starts anew while the server is still down.
  await page.reload();
  await server.start();
  expect(await actsOf(2)).toEqual(typed[1]);
  await expectAll();
});

test('the payment shows its own patient’s acts, and writing the invoice ends that draft only', async () => {
  for (const patientId of [1, 2]) {
    await pressWithControl(page, `Digit${patientId}`);
    await actsOf(patientId);
    // Enter in the empty last row ends the list of acts and leads to the payment.
    await page.keyboard.press('Enter');
    await page.waitForSelector('::-p-text(Non payé)');
  }
  // Patient 2 was the last to reach the payment, so going back to 1 shows whether the acts follow
  // the tab.
  await pressWithControl(page, 'Digit1');
  await page.waitForSelector('[data-patient-header="1"]');
  expect(
    await page.$$eval('table[aria-label=Actes] tbody th', (all) => all.map((th) => th.textContent)),
  ).toEqual(['C1', 'C2']);
  await page.locator('button ::-p-text(Non payé)').click();
  await page.waitForSelector('::-p-text(Terminer sans imprimer)');
  // The tabs marked as having a draft, by the first five letters of their titles. Muller's invoice
  // has just been written, so his mark must be gone while the two others keep theirs.
  const withDraft = await page.$$eval('nav button:has([aria-label="Saisie en cours"])', (tabs) =>
    tabs.map(({ title }) => title.slice(0, 5)),
  );
  expect(withDraft).toEqual(['Thill', 'van d']);
});

test('an unpaid invoice without an account says so, and leads to the field that prints', async () => {
  await page.goto(new URL('/misc/bank-accounts', page.url()).href, { waitUntil: 'networkidle0' });
  await page.locator('textarea').click();
  await pressWithControl(page, 'a');
  await page.keyboard.press('Backspace');
  // Tab leaves the emptied field before the switch to the patient.
  await page.keyboard.press('Tab');
  await pressWithControl(page, 'Digit1');
  await page.locator('a ::-p-text(Saisir le compte à imprimer)').click();
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('LU11 2222');
  // Back to the unpaid invoice straight from the field, whose preview must carry the account just
  // typed.
  await page.locator('nav button[title^=Muller]').click();
  await page.waitForSelector('iframe[srcdoc*="LU11 2222"]');
  expect(await page.$('::-p-text(Il manque votre compte)')).toBe(null);
});

test('F5 doesn’t reload over a consultation that the lost server has not stored yet', async () => {
  await pressWithControl(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('[data-patient-header="2"]');
  await page.waitForSelector('textarea:focus');
  await server.kill();
  // One input event, so that the lost server's dialog can't come in between.
  await page.keyboard.sendCharacter('Toux sèche');
  await page.waitForSelector('[role=dialog] [role=alert]:focus');
  // A mark on the window object is lost with a reload, which is how isReloaded notices one.
  await page.evaluate(() => Object.assign(window, { isBefore: true }));
  // A reload in progress can make evaluate fail; that counts as not yet reloaded, and the caller
  // asks again.
  const isReloaded = () => page.evaluate(() => !('isBefore' in window)).catch(() => false);
  await page.keyboard.press('F5');
  // Gives a reload that should not happen the time to show itself.
  await setTimeout(500);
  expect(await isReloaded()).toBe(false);
  await server.start();
  // The window comes back before the text is stored, and reloads only then.
  while (!(await isReloaded())) {
    await page.keyboard.press('F5');
    await setTimeout(500);
  }
  await page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>('textarea:focus')?.value === 'Toux sèche',
  );
});

test('seven open patients can be told apart, and the ones without room are listed with their drafts', async () => {
  page = await workstation.openPage('/invoices/invoice-step-1');
  // The full name is typed, as the surname alone would fit both Gonçalves.
  for (const [surname, name] of others) await beginInvoice(page, `${surname} ${name}`, 'c1');
  const more = 'nav [aria-label$="patients ouverts"]';
  await page.waitForSelector(`${more} [aria-label="Saisie en cours"]`);
  // Collects the names wider than their box. One pixel is allowed for rounding, and a failure
  // lists the names that were cut.
  const cut = await page.$$eval('nav b, nav [data-namesake=true] span:last-child', (names) =>
    names.filter((name) => name.scrollWidth > name.clientWidth + 1).map((name) => name.textContent),
  );
  expect(cut).toEqual([]);
  // The active one is in sight.
  await page.waitForFunction(() => {
    const tab = document.querySelector('nav [aria-pressed=true]')!.parentElement!;
    return tab.getBoundingClientRect().right <= tab.parentElement!.getBoundingClientRect().right + 1;
  });
  await page.locator(more).click();
  await page.locator('[role=menuitem] ::-p-text(Gonçalves Sandra)').click();
  await page.waitForSelector('[data-patient-header="4"]');
  // What is typed next belongs to the opened page.
  await page.waitForSelector('main input:focus');
});

test('who has a merged card open is led to the other one, and the invoice that he was writing goes along', async () => {
  // Writes straight into the server's database: a second card, 99, copies patient 4's name with a
  // uuid and matricule of its own, and card 4 is marked as having no matricule.
  const db = new Database(join(server.data, 'multi-corvan-tide', served.code, 'db.db'));
  db.run`INSERT INTO patients (id, uuid, title, surname, name, matricule, address)
    SELECT 99, randomblob(16), title, surname, name, '1980010112345', '' FROM patients WHERE id = 4`;
  db.run`UPDATE patients SET no_matricule = 1 WHERE id = 4`;
  db.close();
  await page.goto(new URL('/patients/patient', page.url()).href, { waitUntil: 'networkidle0' });
  await page.waitForSelector('[data-patient-header="4"]');
  await page.waitForSelector('textarea:focus');
  // As another workstation does.
  await page.evaluate(() => {
    const { send } = WebSocket.prototype;
    // Replaces send for one call. The page's next frame goes out unchanged, followed by a copy of
    // it that asks to merge card 4 into 99. The original is restored first, so later frames pass
    // untouched.
    WebSocket.prototype.send = function (text) {
      WebSocket.prototype.send = send;
      const frame = { ...JSON.parse(String(text)), id: -1 };
      send.call(this, text);
      send.call(this, JSON.stringify({ ...frame, call: 'merge-patients', input: { id: 4, otherId: 99 } }));
    };
  });
  // Typing starts the visit, and what the page sends for it sets off the merge.
  await page.keyboard.type('a');
  await page.waitForSelector('::-p-text(La fiche de Gonçalves Sandra a été réunie avec une autre.)');
  await page.locator('button ::-p-text(Ouvrir la fiche commune)').click();
  await page.waitForSelector('[data-patient-header="99"]');
  // The visit that was begun has come along, too.
  await page.waitForFunction(() =>
    [...document.querySelectorAll('textarea')].some(({ value }) => value === 'a'),
  );
  await page.keyboard.press('F2');
  await page.locator('button ::-p-text(Je sauvegarderai plus tard)').click();
  // The C1 was typed for Sandra under card 4 in the test before.
  expect(await actsOf(99)).toEqual(['C1']);
  expect(await page.$('nav ::-p-text(Fiche supprimée)')).toBeNull();
});
