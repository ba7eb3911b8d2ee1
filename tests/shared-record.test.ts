import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { softwareCards } from '#stand-ins/esante/card.ts';
import { SharedRecord } from '#stand-ins/esante/shared-record.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';
import { pressWithControl } from './tabs.ts';

/**
 * The first eight digits of the number are the birth date, 19621107, so the two must be changed
 * together.
 */
const jos = { matricule: '1962110754321', surname: 'Thill', firstName: 'Jos', birthDate: '19621107' };
const record = new SharedRecord([{ ...jos, sex: 'M' }]);
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
let standIn: StandIn;
let server: Application;
let workstation: Application;

beforeAll(async () => {
  standIn = await startStandIn(record.handler);
  const cards = mkdtempSync(join(tmpdir(), 'vuzo-cards-'));
  const holder = { firstName: 'Anna', surname: 'Weber', pin: '123456' };
  // The cards are described by environment variables, which must be set before the applications
  // start.
  for (const [name, value] of Object.entries(softwareCards(cards, [holder]))) vi.stubEnv(name, value);
  vi.stubEnv('VUZO_DSP', standIn.address);
  const port = await freePort();
  server = await startServer(port, async (data) => {
    // The summary was sent a year ago, which makes it one of the old ones that the alerts page
    // lists in the second test. The database is closed again at the end of the callback, so that
    // this process doesn't keep it open.
    const db = new Database(join(data, 'multi-corvan-tide', served.code, 'db.db'));
    db.run`INSERT INTO adult_patient_summary (patient_id, data_json, sent_to_esante_at)
      VALUES (2, '{"allergy1Agent":"Pénicilline"}', datetime('now', '-1 year'))`;
    db.run`INSERT INTO settings (key, value) VALUES ('patientHeaderDisplay', '{"showTabs":true}')`;
    db.close();
  });
  workstation = await startWorkstation(port);
  // `fetch` is rejected as long as nobody listens on the port, and `waitFor` then tries again.
  // Whatever answer comes is enough.
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`), 60_000);
});
afterAll(async () => {
  await workstation.stop();
  await server.stop();
  await standIn.close();
});

test('from a client, a doctor finds a patient by keyboard, writes a document and reads it', async () => {
  const page = await workstation.openPage('/misc/dsp');
  await page.waitForSelector('input:focus');
  // The number is typed in groups with spaces here and without them in the second test, and both
  // must find the patient. The line break at the end presses Enter.
  await page.keyboard.type('1962 1107 54321\n');
  await page.waitForSelector('[role=dialog] input[type=password]:focus');
  // A wrong PIN first: the dialog must stay open, say so and give the focus back, so that the
  // right one can be typed without the mouse.
  await page.keyboard.type('000000\n');
  await page.locator('[role=dialog] ::-p-text(Ce code PIN est faux)').wait();
  await page.waitForSelector('[role=dialog] input[type=password]:focus');
  await page.keyboard.type('123456\n');
  await page.locator('main ::-p-text(Jos Thill)').wait();
  await page.locator('main ::-p-text(Aucun document)').wait();
  await page.locator('button ::-p-text(Rédiger un document)').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Lettre au cardiologue');
  await page.locator('[role=dialog] ::-p-aria([name="Titre de la partie"][role="textbox"])').fill('Synthèse');
  await page.locator('[role=dialog] textarea').fill('Cher confrère, merci de revoir ce patient.');
  await page.locator('[role=dialog] button[type=submit]').click();
  await page.locator('main td ::-p-text(Lettre au cardiologue)').click();
  const frame = await page.waitForSelector('iframe');
  // Selectors on the page don't reach into the iframe, so the letter's text is looked for in the
  // frame's own document.
  const content = await frame!.contentFrame();
  await content.waitForSelector('::-p-text(merci de revoir ce patient)');
  await page.locator('section ::-p-text(Thill Jos · 07/11/1962)').wait();
  expect(record.documents).toHaveLength(1);

  // Others store plain texts and photos.
  const [letter] = record.documents;
  // The letter's bytes are kept because the loop overwrites them, and the second test opens the
  // same letter again as XML.
  const written = letter!.bytes;
  for (const [mimeType, bytes, seen] of [
    ['text/plain', Buffer.from('Genou gauche, repos.'), '::-p-text(Genou gauche, repos.)'],
    ['image/png', png, 'img'],
  ] as const) {
    Object.assign(letter!, { mimeType, bytes });
    await page.locator('section [aria-label=Fermer]').click();
    await page.locator('main td ::-p-text(Lettre au cardiologue)').click();
    await page.waitForSelector(`[data-document-preview] ${seen}`);
  }
  Object.assign(letter!, { mimeType: 'text/xml', bytes: written });
});

test('at the server, an old summary is an alert until it is sent again, and a letter is replaced', async () => {
  const page = await server.openPage('/alerts');
  await page.locator('a ::-p-text(Voir ces résumés)').click();
  await page.locator('main td ::-p-text(Thill)').wait();
  await page.locator('[aria-label="Modifier"]').click();
  await page.locator('[role=dialog] ::-p-text(Allergies)').wait();
  await page.keyboard.press('Escape');
  await page.locator('[aria-label="Envoyer au dossier partagé"]').click();
  // Cancelled first, to show that sending can be given up at this dialog and begun again. The
  // dialog must be gone before the second click, or it could still be in the way.
  await page.locator('[role=dialog] button ::-p-text(Annuler)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.locator('[aria-label="Envoyer au dossier partagé"]').click();
  await page.waitForSelector('[role=dialog] input[type=password]:focus');
  await page.keyboard.type('123456\n');
  // The letter from the first test and the summary make two, so this count fails when the second
  // test runs alone.
  await vi.waitFor(() => expect(record.documents).toHaveLength(2), 60_000);
  await page.locator('::-p-text(Le résumé est dans le dossier partagé)').wait();
  // It is no longer among the old ones.
  await page.locator('main ::-p-text(Aucun résumé n’a été envoyé)').wait();

  await pressWithControl(page, 'k');
  await page.keyboard.type('thill');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  await page.keyboard.press('Enter');
  await page.locator('header [aria-label="Ouvrir le résumé patient adulte"]').click();
  // Even before it is there, what is typed is for the summary, and not for the record on screen.
  await page.keyboard.type('12');
  await page.locator('[role=dialog] h2 ::-p-text(Thill)').wait();
  // The value must be exactly `12`: a lost first digit, or one that went elsewhere, would show
  // here.
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('[role=dialog] input:focus')?.value === '12',
  );
  await page.keyboard.press('Escape');
  // Something was typed, so Escape leads to a question before the dialog closes.
  await page.locator('[role=dialog] button ::-p-text(Abandonner)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.locator('nav a[href="/misc"]').click();
  await page.locator('a[href="/misc/dsp"]').click();
  await page.waitForSelector('input:focus');
  await page.keyboard.type('1962110754321\n');
  await page.locator('main td ::-p-text(Lettre au cardiologue)').click();
  // The label ends with the title and has more in front of it, hence the match on its end.
  const letterIsOpen = 'section[aria-label$="Lettre au cardiologue"]';
  await page.waitForSelector(`${letterIsOpen} iframe`);
  await page.locator('[aria-label^=Remplacer][aria-label*=cardiologue]').click();
  const file = join(mkdtempSync(join(tmpdir(), 'vuzo-pdf-')), 'lettre.pdf');
  writeFileSync(file, '%PDF-1.4');
  const field = await page.waitForSelector('[role=dialog] input[type=file]');
  await (field as ElementHandle<HTMLInputElement>).uploadFile(file);
  const confidentiality = '[role=dialog] ::-p-aria([name="Confidentialité"][role="combobox"])';
  // Three clicks select what the field holds, so that typing replaces it and isn't added to it.
  await page.locator(confidentiality).click({ count: 3 });
  // This text fits more than one level, so leaving the field must report that several are possible
  // and not pick one. The second attempt, typed without capital or accent, fits `Très restreint`
  // alone.
  await page.keyboard.type('restreint');
  await page.keyboard.press('Tab');
  await page.locator('[role=dialog] ::-p-text(Plusieurs possibles)').wait();
  await page.locator(confidentiality).click({ count: 3 });
  await page.keyboard.type('tres restreint');
  await page.locator('[role=dialog] button[type=submit]').click();
  // In order of arrival these are the old letter, the summary and the new letter. The old one
  // stays in the record and is just marked as replaced.
  await vi.waitFor(
    () => expect(record.documents.map(({ isReplaced }) => isReplaced)).toEqual([true, false, false]),
    60_000,
  );
  expect(record.documents.at(-1)!.entry).toContain('Très restreint');
  // The preview of the replaced letter must close by itself, since it shows a version that is no
  // longer current.
  await page.waitForSelector(letterIsOpen, { hidden: true });
});
