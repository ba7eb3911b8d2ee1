import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { fileHost } from '#stand-ins/maker.ts';
import { Messaging } from '#stand-ins/messaging.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
/**
 * The service knows colleague 7 from the start. The list below gives Exemple the id 7 and Beispill
 * the id 8, so Beispill is the new one, and the invitation expected on paper is INVITE8.
 */
const messaging = new Messaging({ 'the-session': { id: 1 } }, [7]);
const colleagues = ['Exemple', 'Beispill'].map((s, index) => ({
  ...{ id: 7 + index, t: 'Dr', n: 'Livia', s, sp: ['Cardiologie'], sex: 1 },
  ...{ h_num: '3', st: 'rue Neuve', p: '1111', c: 'Luxembourg' },
}));
let standIns: StandIn[];
let server: Application;
let workstation: Application;
let page: Page;

beforeAll(async () => {
  standIns = await Promise.all([
    startStandIn(fileHost({ 'doctors.json': colleagues, 'cnsIndexes.json': [] })),
    startStandIn(messaging.handler),
  ]);
  vi.stubEnv('VUZO_FILE_HOST', standIns[0]!.address);
  for (const [name, value] of Object.entries(Messaging.settings(standIns[1]!.address)))
    vi.stubEnv(name, value);
  printer.works();
  const port = await freePort();
  [server, workstation] = await Promise.all([startServer(port, offerLetters), startWorkstation(port)]);
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`), 60_000);
  // Returns status and body together, so that one comparison covers both. The call without a
  // sessionToken comes first and must be turned down with a 400, before the valid one connects the
  // service for the tests.
  const signIn = async (session: object) => {
    const answer = await fetch(`http://127.0.0.1:${port}/api/tessaly/session`, {
      method: 'POST',
      headers: { authorization: served.token, 'content-type': 'application/json' },
      body: JSON.stringify(session),
    });
    return [answer.status, await answer.json()];
  };
  expect(await signIn({ isRegistered: true })).toEqual([400, { error: 'sessionToken is required' }]);
  expect(await signIn({ sessionToken: 'the-session', isRegistered: true })).toEqual([200, { ok: true }]);
  page = await workstation.openPage('/patients/patient-search');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('[data-current] textarea[data-composer-focus]');
});
afterAll(async () => {
  await workstation.stop();
  await server.stop();
  for (const standIn of standIns) await standIn.close();
  printer.remove();
});

/**
 * Writes the history settings into the database in the given data folder, with the letter offered
 * in the menu, where the test looks for it. REPLACE overwrites a row that already has this key.
 */
async function offerLetters(data: string) {
  const db = new Database(join(data, 'multi-corvan-tide', served.code, 'db.db'));
  const actions = { version: 2, showInMenu: ['letter'], showInPanel: ['text'], letterPreviewChars: 60 };
  db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('patientHistoryActionsConfig', ${JSON.stringify(actions)})`;
  db.close();
}

const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * Waits until the option with this name is the selected one, since an earlier Enter could take
 * another entry or none. The colleague then gets a row of his own, in which Tessaly is ticked as
 * the channel.
 */
async function addColleague(name: string) {
  await page.locator('[aria-label="Ajouter un médecin"]').click();
  await page.keyboard.type(name);
  await page.waitForSelector(`[data-combobox-selected]::-p-text(${name})`);
  await press('Enter');
  await page.locator(`[aria-label="Envoi à Dr ${name} Livia"] label ::-p-text(Tessaly)`).click();
}

test('a letter reaches two colleagues through the service, and the one who is new there gets his invitation', async () => {
  await press('F3');
  await page.locator('[role=menuitem] ::-p-text(Lettre)').click();
  await page.waitForSelector('[data-current] textarea[data-composer-focus]:focus');
  await page.keyboard.type('Chère Consœur, merci de revoir ce patient.');
  await page.keyboard.down('Control');
  await press('p');
  await page.keyboard.up('Control');
  await page.waitForSelector('[role=dialog] iframe');
  await addColleague('Exemple');
  await addColleague('Beispill');
  await page.waitForSelector('[role=dialog] button ::-p-text(Enregistrer en PDF et envoyer)');
  // One colleague isn't reached: the dialog stays open, and nothing is printed until she is.
  standIns[1]!.next('refuse', 'POST /api/chats/private');
  // Both messages are tried, but the service was told to refuse the next private chat. One letter
  // arrives, and the dialog names the colleague who is still without it.
  await page.locator('[role=dialog] button ::-p-text(Envoyer)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(n’a pas pu être envoyée via Tessaly à)');
  expect(messaging.sent.size).toBe(1);
  // A printer without paper: the letter is tried again, and goes out once.
  printer.fails('no paper');
  // This sends the letter that is still missing and then fails at the printer. Afterwards the
  // button offers printing alone, and the messages counted below show that the retry sent nothing
  // twice.
  await page.locator('[role=dialog] button ::-p-text(Imprimer et envoyer)').click();
  await page.waitForSelector('::-p-text(Rien n’a été imprimé)');
  printer.works();
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  const sent = [...messaging.sent.values()];
  expect(sent.map(({ chat }) => chat).sort()).toEqual([1007, 1008]);
  expect(sent.every(({ file, text }) => /^%PDF/.test(String(file)) && text.startsWith('Chère'))).toBe(true);
  // One job holds the letter and, after it, the invitation for colleague 8. The attempt without
  // paper has left no sheet behind.
  expect(await printer.sheets()).toEqual([expect.stringMatching(/Chère Consœur.*INVITE8.*Liebe Kollegin/)]);

  // The history says who has it, and a later print from there doesn't send it again.
  await page.waitForSelector('ol[aria-label=Historique] ::-p-text(via Tessaly\u00a0: Dr Exemple Livia)');
  await page.locator('ol[aria-label=Historique] li button[aria-haspopup]').click();
  await page.locator('[role=menuitem] ::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog] iframe');
  // This lookup doesn't wait, so it means something only once the dialog is complete. The preview
  // awaited just before makes sure of that.
  expect(await page.$('::-p-text(et envoyer)')).toBeNull();
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(messaging.sent.size).toBe(2);
  // The invitation went out with the letter, so only the patient's copy is printed again.
  expect(await printer.sheets()).toEqual([expect.not.stringContaining('INVITE8')]);
});

test('the service’s website opens only from the program’s own window, and the page says so', async () => {
  await page.goto(new URL('/misc/assistance', page.url()).href, { waitUntil: 'networkidle0' });
  await page.waitForSelector('::-p-text(seulement dans le programme Vuzo)');
});
