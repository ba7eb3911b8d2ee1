import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative, sep } from 'node:path';
import type { ElementHandle, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { demoAccess } from '#shared/demo-access.ts';
import { defaultHistoryActions } from '#shared/records/layout/history-actions.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { aiProvider } from '#stand-ins/ai/models.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { demoVisit } from '#stand-ins/speech/demo-visit.ts';
import { SpeechService, scriptedEar } from '#stand-ins/speech/speech-service.ts';
import { visitMind } from '#stand-ins/speech/visit-mind.ts';
import { addAgenda, inDatabase } from './agenda-practice.ts';
import { type Application, addDoctor } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

const key = demoAccess.aiKey;
const speech = new SpeechService({ key, newEar: scriptedEar(demoVisit, 0.1) });
/**
 * The order matters: the speech service is first and the models second, and the setup takes their
 * addresses apart by position.
 */
const standIns: StandIn[] = [];
let server: Application;
let workstation: Application;
let page: Page;

beforeAll(async () => {
  standIns.push(
    await startStandIn(speech.handler),
    await startStandIn(aiProvider('mistral', { key, minds: [visitMind] })),
  );
  const [sound, models] = standIns.map(({ address }) => address) as [string, string];
  vi.stubEnv('VUZO_SPEECH_TOKENS', sound);
  // Replaces just the first match, so a leading http: becomes ws: and https: would become wss:.
  vi.stubEnv('VUZO_SPEECH', `${sound.replace('http', 'ws')}/v2`);
  vi.stubEnv('VUZO_MISTRAL', `${models}/`);
  const recording = join(tmpdir(), 'dictation.wav');
  writeFileSync(recording, babble(10));
  // The first switch answers the browser's question for the microphone without a click, and the
  // others play the recording as its sound. The file has to be written before the browser starts
  // with them.
  const microphone = [
    '--use-fake-ui-for-media-stream',
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${recording}`,
  ];
  const port = await freePort();
  server = await startServer(port, arrangeRecord, microphone);
  workstation = await startWorkstation(port, microphone);
});
afterAll(async () => {
  await workstation.stop();
  await server.stop();
  await Promise.all(standIns.map((standIn) => standIn.close()));
  vi.unstubAllEnvs();
});

/** The dictation beside the fixed data, and the two documents that are filled from it. */
function arrangeRecord(data: string): void {
  // Works on a copy, because unshift would otherwise change the imported template for whoever uses
  // it in this process.
  const layout = structuredClone(classicTemplate.layout);
  layout.columns[2]!.items.unshift({ component: 'aiDictation', height: 60, unit: '%' });
  // The list replaces the default one as a whole, while the other settings are kept. The first
  // test opens two documents from this menu.
  const actions = { ...defaultHistoryActions, showInMenu: ['analysesPicker', 'certificateTravail'] };
  inDatabase(data, served.code, (db) => {
    // An UPDATE doesn't create a row, so both settings must already be in the database when this
    // runs.
    db.run`UPDATE settings SET value = ${JSON.stringify(layout)} WHERE key = 'patientLayoutConfig'`;
    db.run`UPDATE settings SET value = ${JSON.stringify(actions)} WHERE key = 'patientHistoryActionsConfig'`;
  });
  addAgenda(data, served.code, { 1: 'Dr Anna Weber' });
  addColleague(data);
}

/** Her patient was opened on this computer before. */
function addColleague(data: string): void {
  const doctorCode = addDoctor(data, '90000002', 'Dr Léa Kremer');
  inDatabase(
    data,
    doctorCode,
    (db) => db.run`INSERT INTO patients (id, title, surname, name, matricule, address)
      VALUES (7, 'Monsieur', 'Kayser', 'Tom', 1970010112345, '')`,
  );
  // The patient's number and the doctor's code must be those of the row inserted above, so that
  // the entry in the recent patients leads to an existing record.
  const recent = { patientId: 7, patientName: 'Kayser Tom', doctorCode, doctorName: 'Dr Léa Kremer' };
  writeJson(join(data, 'recentPatients.json'), [{ ...recent, openedAt: new Date().toISOString() }]);
}

const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/** A button, in the block with that title if one is given. */
const button = (name: string, title?: string) =>
  `::-p-xpath(${title ? `//*[@aria-label="${title}" or *[self::label or self::h2][.="${title}"]]` : ''}//button[@aria-label="${name}" or normalize-space(.)="${name}"])`;

/** Presses a button by keyboard. */
async function press(name: string, title?: string): Promise<void> {
  const found = await page.waitForSelector(button(name, title), { visible: true });
  // Enter goes to whatever has the focus, so the button gets it first. No mouse event is involved,
  // which keeps the test one of the keyboard.
  await (found as ElementHandle<HTMLElement>).focus();
  await page.keyboard.press('Enter');
}
/** Waits for a text in the field with that name. */
const holds = (name: string, text: string) =>
  page.waitForFunction(
    (name, text) =>
      [...document.querySelectorAll<HTMLInputElement>('input, textarea')].some(
        (field) =>
          field.value === text &&
          [field.name, field.ariaLabel, field.labels?.[0]?.textContent, field.dataset.field].includes(name),
      ),
    {},
    name,
    text,
  );

/**
 * Returns when the field is gone, so that the next key or page doesn't come in while this one is
 * still being handled.
 */
async function enterKey(name: string): Promise<void> {
  await (await page.waitForSelector(`input[aria-label="${name}"]`))!.focus();
  await page.keyboard.type(key);
  await page.keyboard.press('Enter');
  await page.waitForSelector(`input[aria-label="${name}"]`, { hidden: true });
}

/**
 * The path is resolved against the current address, so the page must already show the application.
 * Nothing is clicked before typing: the search has to take the focus by itself once the page is
 * loaded.
 */
async function openRecord(name: string): Promise<void> {
  await page.goto(new URL('/patients/patient-search', page.url()).href, { waitUntil: 'networkidle0' });
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
}

/** Opens a new document from the menu of the record. */
async function openDocument(name: string): Promise<void> {
  await page.keyboard.press('F3');
  const item = await page.waitForSelector(`::-p-aria([name="${name}"][role="menuitem"])`, { visible: true });
  await (item as ElementHandle<HTMLElement>).focus();
  await page.keyboard.press('Enter');
}

test('a workstation dictates a visit and fills the record from it by keyboard', async () => {
  page = await workstation.openPage('/settings/ai-dictation');
  await enterKey('Clé de Speechmatics');
  await enterKey('Clé de Mistral');
  await openRecord('Thill');
  await page.waitForSelector('textarea:focus');
  // His tab stays open, for what was typed.
  await page.keyboard.type('Toux');
  await openRecord('Muller');
  await press('Dicter');
  await see('certificat');
  await press('Terminer');
  // After a phone call, the visit goes on.
  await page.waitForSelector(button('Nouvelle dictée'));
  await press('Reprendre');
  await press('Terminer');

  const fill = 'Remplir d’après la dictée';
  await press(fill, 'Diagnostic');
  await holds('Diagnostic', 'Angine');
  // Undoing must bring back the empty field, not merely stop the filling.
  await press('Annuler', 'Diagnostic');
  await holds('Diagnostic', '');
  await press(fill, 'Allergies');
  await holds('Allergies', 'Aspirine (éruption)');
  await press('Remplir les mesures d’après la dictée');
  await holds('temp', '38,2');
  await press('Ajouter les médicaments d’après la dictée');
  await holds('Médicament', 'Amoxicilline 1 g, comprimés dispersibles');
  await see('produits possibles');

  await openDocument('Bon d’analyses');
  await press('Cocher d’après la dictée');
  await page.waitForSelector('#haematology-1:checked');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await openDocument('Incapacité de travail');
  await press(fill, 'Incapacité de travail');
  // The end is reckoned from the day of the test: run on 30 June, the field must hold 1 July.
  await holds('dateFinIncap', printedDay(addDays(localDay(), 1)));

  // Both patients were open, but his own visit must not run into hers.
  await openRecord('Thill');
  await see('certificat');
  await press('Dicter');
  await press('Terminer');

  // Rows with an empty text are left out, so exactly one filled text may remain for this patient.
  const stored = inDatabase(
    server.data,
    served.code,
    (db) => db.all`SELECT text FROM fixed_data WHERE patient_id = 1 AND text <> ''`,
  );
  expect(stored).toEqual([{ text: 'Aspirine (éruption)' }]);
  await page.goto(new URL('/settings/ai-dictation/log', page.url()).href);
  await see('Diagnostic');
  await see('$0,');

  const sent = standIns.flatMap(({ requests }) => requests.map(({ url, body }) => `${url} ${body}`)).join();
  expect(sent).toContain('Élise');
  // The pattern finds the year and month written together or with one sign between them, such as
  // 198503 and 1985-03, and ignores case.
  expect(sent).not.toMatch(/Muller|1985\D?03|rue Haute/i);
  // Gives, for the server and then the workstation, the topmost folder of each file that contains
  // the text. A text in two files of one folder would list that folder twice.
  const foldersWith = (text: string) =>
    [server, workstation].map(({ data }) => filesWith(text, data).map((file) => file.split(sep)[0]));
  expect(foldersWith(key)).toEqual([[], []]);
  // The spoken words must be readable in exactly one file, in the server's log folder, and in none
  // on the workstation.
  expect(foldersWith('avaler fait mal')).toEqual([['ai-dictation-log'], []]);
});

test('a failure says what happened, and what was said survives it, a reload and another account', async () => {
  // No key is entered here, so this test has to run after the one that enters them.
  page = await server.openPage('/patients/patient-search');
  await openRecord('Thill');
  await press('Dicter');
  await see('mal à la gorge');
  // The connection breaks in the middle of the visit. The words that follow must still appear,
  // taken from the voice that was kept meanwhile.
  speech.cut();
  await see('une minute de voix est gardée');
  await see('avaler fait mal');
  speech.refuse('quota_exceeded', 'no hours left');
  await see('a atteint sa limite');
  await press('Reprendre');
  await page.waitForSelector('::-p-text(a atteint sa limite)', { hidden: true });

  // Another doctor's patient must not be heard in this one's dictation.
  await page.locator('nav a[href="/calendar"]').click();
  await page.locator('[aria-label="Patients récents"]').click();
  // Clicked twice: the first time the question is answered by going on, which stays with this
  // patient, and the second time by ending the dictation, which opens the colleague's patient.
  // Kept as a selector, the button is looked up afresh for each click.
  const colleagues = '[role=dialog] button ::-p-text(Kayser)';
  await page.locator(colleagues).click();
  await press('Continuer à dicter');
  await page.locator(colleagues).click();
  await press('Terminer la dictée');
  await page.waitForSelector('[data-patient-header] ::-p-text(Kayser)');
  await page.locator('nav a[href="/leave"]').click();
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  // Waits for the other account to be in place, since openRecord loads a new address and could cut
  // the change short.
  await page.waitForSelector('nav a[href="/misc"]');
  await openRecord('Thill');
  await see('avaler fait mal');
});

/**
 * Compares bytes rather than decoded text, so databases and other binary files are searched too.
 * The paths are relative to the folder, which lets the caller read the topmost folder from their
 * first part.
 */
const filesWith = (text: string, folder: string): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file).includes(text))
    .map((file) => relative(folder, file));

/** A WAV file in which somebody seems to talk: bursts of noise with short breaks. */
function babble(seconds: number): Buffer {
  const rate = 16_000;
  // A header of 44 bytes, then two bytes for each sample: ten seconds make 44 + 320,000 = 320,044
  // bytes.
  const sound = Buffer.alloc(44 + seconds * rate * 2);
  sound.write('RIFF', 0);
  // RIFF counts what follows this field, so its own first eight bytes are left out: 320,036 for
  // ten seconds.
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write('WAVEfmt ', 8);
  // The format block has 16 bytes: uncompressed samples, one channel, the rate, 32,000 bytes a
  // second, two bytes per sample and 16 bits each. These values must agree with the size of the
  // buffer and with the loop below.
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(rate, 24);
  sound.writeUInt32LE(rate * 2, 28);
  sound.writeUInt16LE(2, 32);
  sound.writeUInt16LE(16, 34);
  sound.write('data', 36);
  sound.writeUInt32LE(seconds * rate * 2, 40);
  for (let index = 0; index < seconds * rate; index++) {
    // Half a second is 8,000 samples, of which the first 6,400 are loud and the last 1,600 silent:
    // 0.4 seconds of voice, then a break of 0.1.
    const isLoud = index % (rate / 2) < rate * 0.4;
    // The squared index gives the noise and the other sine a steady tone of about 127 Hz. Their
    // sum stays within ±0.6, so a sample reaches at most about 19,660 and fits into 16 bits;
    // writeInt16LE would throw beyond that.
    const noise = Math.sin(index * index) * 0.3 + Math.sin(index * 0.05) * 0.3;
    sound.writeInt16LE(isLoud ? noise * 0x7fff : 0, 44 + index * 2);
  }
  return sound;
}
