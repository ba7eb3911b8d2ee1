/*
 * Checks what ends up in the server's database when a workstation loses its connection, or a row
 * disappears while its form is open. Server and workstation run separately, joined by a port, and
 * the tests act in the workstation's window but read the rows straight from the server's data. The
 * tests depend on their order: the first leaves the certificate that the second copies and
 * deletes, and the third deletes that copy.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';

const doctor = '90000001';
let server: Application;
let workstation: Application;
let page: Page;

beforeAll(async () => {
  // Both sides are given the same port, and the server starts first so that the workstation finds
  // it.
  const port = await freePort();
  server = await startServer(port);
  workstation = await startWorkstation(port);
  page = await workstation.openPage('/patients/patient-search');
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
});
afterAll(async () => {
  // The optional calls let the cleanup run even if the setup failed before one of the two was
  // assigned.
  await workstation?.stop();
  await server?.stop();
});

function stored() {
  const db = new Database(join(server.data, 'multi-corvan-tide', doctor, 'db.db'), { readonly: true });
  try {
    // A deleted certificate keeps its row with deleted_at set, so an empty result means that no
    // live one is left.
    return db.all`SELECT end_date_of_work_incapacity AS until, icd10_code AS code
      FROM certificates_travail WHERE deleted_at IS NULL`;
  } finally {
    db.close();
  }
}
const click = (label: string) => page.locator(`button ::-p-text(${label})`).click();
const formIsOpen = () => page.waitForSelector('[data-field=dateDebutIncap]:focus');
const formIsClosed = () => page.waitForSelector('[data-field]', { hidden: true });
async function fromRowMenu(entry: string): Promise<void> {
  await page.locator('ol[aria-label=Historique] li button').click();
  await page.locator(`[role=menuitem] ::-p-text(${entry})`).click();
}
/**
 * Works only while the history holds a single row, since it ends by waiting until no row is
 * visible.
 */
async function deleteRow(): Promise<void> {
  await fromRowMenu('Supprimer');
  await page.locator('[role=dialog] button ::-p-text(Supprimer)').click();
  await page.waitForSelector('ol[aria-label=Historique] li', { hidden: true });
}
/** Cuts the window's connection right after it has asked to add a certificate. */
const loseNextAnswer = () =>
  page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (frame) {
      // The frame goes out first, so the server receives the request although its answer is lost.
      send.call(this, frame);
      if (!String(frame).includes('"add-certificate')) return;
      // Restored before closing, so that just one request is hit and the later save goes through.
      WebSocket.prototype.send = send;
      this.close();
    };
  });
const certificate = { until: '2025-03-07', code: 'J06.9' };

/** Writes a certificate and stores it, but the window doesn't learn that. */
async function writeAndLoseAnswer(): Promise<void> {
  await click('Nouveau document');
  await page.locator('[role=menuitem] ::-p-text(travail)').click();
  await formIsOpen();
  // Start, end and code, in the order of the fields. 7/3/25 is stored as 2025-03-07 and j069 as
  // J06.9.
  for (const typed of ['4/3/25', '7/3/25', 'j069']) {
    await page.keyboard.type(typed);
    await page.keyboard.press('Tab');
  }
  await click('Aperçu');
  await loseNextAnswer();
  await click('Enregistrer sans imprimer');
  await page.waitForSelector('[role=dialog] [role=alert] ::-p-text(ne répond pas)');
  // Polled, because the alert in the window says nothing about when the server has written the
  // row. It also requires that no live certificate existed before.
  await expect.poll(stored).toEqual([certificate]);
  await page.waitForSelector('::-p-text(Si cela dure)', { hidden: true });
}

test('a workstation that loses the answer to its save stores the certificate once', async () => {
  await writeAndLoseAnswer();
  // The same form is saved a second time. The server has the first one already, so this must not
  // add a row.
  await click('Enregistrer sans imprimer');
  await formIsClosed();
  expect(stored()).toEqual([certificate]);
});

test('a copy outlives its source', async () => {
  await fromRowMenu('Copier');
  await formIsOpen();
  // The source goes while the copy is still an unsaved form, so the one row found at the end can
  // only be the copy.
  await deleteRow();
  await click('Aperçu');
  await click('Enregistrer sans imprimer');
  await formIsClosed();
  expect(stored()).toEqual([certificate]);
});

test('an edit whose row is deleted says so, keeps what was typed and stores nothing', async () => {
  await fromRowMenu('Modifier');
  await formIsOpen();
  // Typed before the deletion, so that there is something to keep. It must still show as
  // 05/03/2025 afterwards.
  await page.keyboard.type('5/3/25');
  await deleteRow();
  await page.waitForSelector('[data-testid=document-edit-load-error]');
  await page.waitForSelector('[data-field=dateDebutIncap][value="05/03/2025"]');
  await page.waitForSelector('button[type=submit]:disabled ::-p-text(Aperçu)');
  expect(stored()).toEqual([]);
});

test('a certificate that is deleted after a lost answer is stored again by the next save', async () => {
  // A full page load leaves the failed edit behind, and another patient gives deleteRow a history
  // without older rows.
  await page.goto(new URL('/patients/patient-search', page.url()).href);
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('textarea:focus');
  await writeAndLoseAnswer();
  // Leaves the print dialog but not the form, which is saved again below.
  await page.keyboard.press('Escape');
  await deleteRow();
  await click('Aperçu');
  await click('Enregistrer sans imprimer');
  await formIsClosed();
  // Unlike in the first test, the repeated save must add a row, because the one from the lost
  // attempt has been deleted.
  expect(stored()).toEqual([certificate]);
});
