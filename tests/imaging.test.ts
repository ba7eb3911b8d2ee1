import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { dicomFile } from '#backend/imaging/dicom/write.ts';
import { dbswinImage, greyImage } from '#backend/imaging/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { tablet } from '#stand-ins/tablet.ts';
import type { Application } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

let standIn: StandIn;
let port: number;
let server: Application;
let workstation: Application;
beforeAll(async () => {
  const note = { ID: 'a', VissibleName: 'Visite', ModifiedClient: '2026-12-24T10:00:00Z', pdf: '%PDF-1.4' };
  standIn = await startStandIn(tablet([{ ID: 'folder', inside: [note] }]));
  process.env.VUZO_TABLET = standIn.address;
  port = await freePort();
  [server, workstation] = await Promise.all([startServer(port), startWorkstation(port)]);
});
afterAll(async () => {
  await Promise.all([workstation?.stop(), server?.stop(), standIn?.close()]);
});

async function store(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
  const url = `http://127.0.0.1:${port}/api/files/patient/1?fileName=${name}`;
  const headers = { authorization: served.token, 'content-type': 'application/octet-stream' };
  const answer = await fetch(url, { method: 'POST', headers, body: bytes });
  expect(answer.status).toBe(200);
}

test('a DICOM image shows its display states, turns and grows, and a damaged one says so', async () => {
  const page = await workstation.openPage('/patients/patient-search');
  // 200 columns by 100 rows, each row rising by 20 per column, from 0 to 3980. The grey at a given
  // column can thus be worked out for each display state.
  const samples = Array.from({ length: 200 * 100 }, (_, at) => (at % 200) * 20);
  const states = {
    '00710010 LO': 'X',
    '00711010 UT': '[ZoomGray]\nLower=0\nUpper=4000',
    '00711011 UT': '[ZoomGray]\nLower=1000\nUpper=2000',
    '00180060 DS': '70',
  };
  await store('Panoramique.dcm', new Uint8Array(dicomFile(greyImage(200, samples, states))));
  // A valid file with a name but no pixels, for the message at the end.
  await store('Coupure.dcm', new Uint8Array(dicomFile({ '00100010 PN': 'Muller' })));
  await page.keyboard.type('muller');
  await page.keyboard.press('Enter');
  const show = async (name: string) => {
    await page.locator(`ol[aria-label=Historique] button[aria-label$=${name}]`).click();
    await page.locator('[role=menuitem] ::-p-text(Ouvrir)').click();
  };
  await show('Panoramique');
  const canvas = '[data-document-preview] canvas';
  await page.waitForSelector(canvas);
  const middle = () =>
    page.$eval(canvas, (canvas) => {
      const { width, height } = canvas as HTMLCanvasElement;
      // Column 150 holds 3000. Between 1000 and 2000 that is beyond the upper end and gives 255;
      // between 0 and 4000 it is three quarters of 255, so 191. The first value of the pixel is
      // enough, as grey has equal parts of red, green and blue.
      const [level] = (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(150, 50, 1, 1).data;
      return { width, height, level };
    });
  // 255 shows that the image opens in the second of its two states.
  expect(await middle()).toEqual({ width: 200, height: 100, level: 255 });
  await page.locator('[data-document-preview] button[title=".imo"]').click();
  await expect.poll(middle).toEqual({ width: 200, height: 100, level: 191 });
  const isUpright = () =>
    page.$eval(canvas, (canvas) => {
      // The box on the screen takes a rotation into account, while the canvas's own width and
      // height may stay 200 by 100.
      const { width, height } = canvas.getBoundingClientRect();
      return height > width;
    });
  expect(await isUpright()).toBe(false);
  await page.locator('button[aria-label="Tourner à droite"]').click();
  await expect.poll(isUpright).toBe(true);
  await page.keyboard.press('Escape');
  await show('Coupure');
  await page.waitForSelector('::-p-text(ne contient pas d’image)');
});

test('another program sends a dental image as a form with several files', async () => {
  const send = (parts: Record<string, string>, files: Record<string, Buffer>) => {
    const form = new FormData();
    // The files share one field name and are told apart by the ending after X7. No content type is
    // set, because fetch has to add the form's boundary itself.
    for (const [name, value] of Object.entries(parts)) form.append(name, value);
    for (const [ending, bytes] of Object.entries(files))
      form.append('files', new Blob([new Uint8Array(bytes)]), `X7${ending}`);
    const url = `http://127.0.0.1:${port}/api/files/external-scan`;
    return fetch(url, { method: 'POST', headers: { authorization: served.token }, body: form });
  };
  // Unescaped twice, by JavaScript and as JSON, the path becomes the one with single backslashes
  // that the document has to carry in the end.
  const about = { type: 'dbswin', groupKey: 'X7', originalPaths: '["D:\\\\XrayImg\\\\X7.XTF"]' };
  const notes = { PatNName: 'Thill', PatVName: 'Jos', PatBDateString: '07/11/1962' };
  // Type and group key are given, so the missing files alone cause the refusal.
  const missing = await send(about, {});
  expect([missing.status, await missing.json()]).toEqual([400, { error: 'Missing type, groupKey or files' }]);
  expect(await (await send(about, dbswinImage(notes))).json()).toEqual({ success: true });
  const url = `http://127.0.0.1:${port}/api/files/patient/2`;
  const documents = async () => (await fetch(url, { headers: { authorization: served.token } })).json();
  // Nobody named patient 2 in the form: the record was found by the name and the date of birth,
  // written day first, in the notes.
  await expect.poll(documents).toMatchObject([{ type: 'dcm', source_path: 'D:\\XrayImg\\X7.XTF' }]);
});

test('a button takes the newest note of the tablet into the open record', async () => {
  const page = await workstation.openPage('/settings/patient-layout/interface-options');
  // The button is not there until this option is switched on.
  await page.locator('label ::-p-text(Bouton de la tablette)').click();
  // Control+K opens the patient search from the settings page, without leaving it first.
  await page.keyboard.down('Control');
  await page.keyboard.press('k');
  await page.keyboard.up('Control');
  await page.keyboard.type('muller');
  await page.keyboard.press('Enter');
  await page.locator('button[aria-label="Reprendre la dernière note de la tablette"]').click();
  await page.waitForSelector('ol[aria-label=Historique] ::-p-text(Visite)');
});

test('DS-Win hands its patient to a second start, and his record opens', async () => {
  const page = await workstation.openPage('/patients/patient-search');
  const file = join(workstation.data, 'transfer.ini');
  // READY=0 marks the patient as not yet taken over; the program has to change it to 1 in the same
  // file.
  writeFileSync(file, '[PATIENT]\r\nLASTNAME=Thill\r\nFIRSTNAME=Jos\r\nBIRTHDAY=19621107\r\nREADY=0\r\n');
  const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
  const options = ['--headless', '--data', workstation.data, '--patient', file];
  // Runs the built program on the data folder of the workstation that is already open. The call
  // resolves once this second process has ended, so it must hand over the patient and quit rather
  // than stay open.
  await promisify(execFile)(process.execPath, [program, ...options]);
  expect(readFileSync(file, 'latin1')).toContain('READY=1');
  // The record appears in the page opened at the start, so the running workstation took the
  // patient.
  await page.waitForSelector('h1 ::-p-text(Thill)');
});
