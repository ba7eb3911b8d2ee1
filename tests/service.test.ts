/*
 * Follows one practice through a hand-over and back in real browser pages, with a server and a
 * workstation that stay the same throughout. It is one long test because each step needs the state
 * that the step before has left: the phone number typed at the workstation is looked for again
 * after the hand-over, while the server is off, and after the way back. `startAgain` bridges the
 * two moments at which the application closes itself.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { companion } from '#backend/core/processes/companion.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';

let server: Application;
let workstation: Application;
let state: string;

beforeAll(async () => {
  state = mkdtempSync(join(tmpdir(), 'companion-'));
  // The environment is set before the applications start, so that they can take it over. With
  // `XDG_CONFIG_HOME` in the temporary folder, the entry for opening at login doesn't land among
  // the user's own.
  vi.stubEnv('VUZO_COMPANION', join(import.meta.dirname, '../stand-ins/companion/companion.ts'));
  vi.stubEnv('VUZO_COMPANION_STATE', state);
  vi.stubEnv('XDG_CONFIG_HOME', state);
  const port = await freePort();
  server = await startServer(port);
  workstation = await startWorkstation(port);
});
afterAll(async () => {
  await companion(['service-control', 'stop'], null, 30_000);
  // The question marks let the cleaning up go on when `beforeAll` failed before an application was
  // there.
  await workstation?.stop();
  await server?.stop();
  for (const folder of [state, `${server.data}-windows`]) rmSync(folder, { recursive: true, force: true });
});

/** Calls the back end of a page's window. */
const ask = (page: Page, call: string, input: object = {}) =>
  page.evaluate(
    async (name, given) => {
      // This function runs in the browser, where nothing of the test's scope exists, so the name
      // and the input are passed as arguments. The window's id comes from the page's own session
      // storage.
      const window = sessionStorage.getItem('vuzo-window') ?? '';
      const query = new URLSearchParams({ window, input: JSON.stringify(given) });
      return (await fetch(`/call/${name}?${query}`)).json();
    },
    call,
    input,
  );

const runtimePage = '/settings/econnector-saas';

/** The application has no window to open again in a test, so it is started as by hand. */
async function startAgain() {
  // Starting must wait for the old process to be gone, since the application closes by itself some
  // time after the dialog is confirmed.
  await server.ended();
  await server.start();
}

test('the practice is handed over by keyboard, stays open, and is taken back', async () => {
  const page = await server.openPage(runtimePage);
  await page.locator('::-p-aria(Mot de passe Windows de root)').fill('x');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Garder le cabinet ouvert)');
  // The workstation has an unsaved phone number while the server changes under it. The form must
  // keep it, and must be able to save it once the service answers.
  const typed = await workstation.openPage('/settings/update-doctor');
  await typed.locator('::-p-aria(Téléphone)').fill('26 11 22 33');
  await page.keyboard.press('Enter');
  await startAgain();
  // A dialog on the workstation would take the key presses, so the field is focused after it has
  // gone.
  await typed.waitForFunction(() => !document.querySelector('[role=dialog]'));
  await typed.focus('::-p-aria(Téléphone)');
  await typed.keyboard.press('Enter');
  await typed.waitForSelector('::-p-text(Fiche enregistrée.)');

  const client = await server.openPage(runtimePage);
  await client.waitForSelector('::-p-text(même quand personne n’est connecté)');
  // Searches the whole answer as text, so it doesn't depend on the field in which the number is
  // kept.
  const phone = async (from: Page) => JSON.stringify(await ask(from, 'get-doctor')).includes('26 11 22 33');
  expect(await phone(client)).toBe(true);
  // At login the application must start where it always does: the windows' folder goes with the service.
  await ask(client, 'set-open-at-login', { value: true });
  if (process.platform === 'linux')
    expect(readFileSync(join(state, 'autostart', 'Vuzo.desktop'), 'utf8')).toContain(`"${server.data}"`);

  // What leaves the practice, and comes in, is still where this person chooses.
  const path = join(state, 'colleague.vnx');
  const chosen = { path, password: 'un long mot de passe' };
  const content = { period: { mode: 'all' }, categories: ['patients'], includeFiles: false };
  await ask(client, 'write-package', { ...chosen, options: content });
  // The package comes from this same practice, so its patients are known already and none is
  // inserted.
  const received = await ask(client, 'open-package', { ...chosen, options: { neverOverwrite: false } });
  expect(received).toMatchObject({ fileName: 'colleague.vnx', totals: { inserted: 0 } });

  // A restore restarts the service, and the windows go on.
  await ask(client, 'set-backup-switch', { name: 'isLocalBackupsEnabled', value: true });
  await ask(client, 'back-up-now');
  const { items } = await ask(client, 'list-own-backups');
  // Added after the backup, so that it tells the two states apart: the list has one search before
  // the restore and none after it.
  await ask(client, 'add-patient-search', { search: 'after the backup' });
  const searches = () => ask(client, 'get-patient-searches');
  expect(await searches()).toEqual(['after the backup']);
  const { id, root } = items[0];
  expect(await ask(client, 'restore-own-backup', { id, root })).toEqual({
    success: true,
    isRestarting: true,
  });
  // Requests can fail while the service restarts, so the question is repeated for up to a minute.
  await expect.poll(searches, { timeout: 60_000 }).toEqual([]);

  // Nobody is signed in at the server.
  await server.kill();
  // With the server's application killed, this answer can come from the service alone.
  expect(await phone(typed)).toBe(true);
  await server.start();

  // While the service is away, the choice of an account says so.
  await companion(['service-control', 'stop'], null, 30_000);
  const start = await server.open();
  await start.waitForSelector('::-p-text(Le serveur du cabinet est arrêté)');
  await start.locator('button ::-p-text(Ouvrir le cabinet)').click();
  await start.waitForFunction(() => !document.body.textContent.includes('Ouvrir le cabinet'));
  // Opening the practice from the start page must bring the service back for the workstation too,
  // not just for this window.
  await expect.poll(() => phone(typed), { timeout: 60_000 }).toBe(true);

  const again = await server.openPage(runtimePage);
  await again.locator('button ::-p-text(Reprendre le cabinet)').click();
  await again.waitForSelector('[role=dialog] ::-p-text(Vuzo se ferme)');
  await again.keyboard.press('Enter');
  await startAgain();
  const back = await server.openPage(runtimePage);
  await back.waitForSelector('::-p-text(les autres postes n’ont plus accès)');
  // The workstation's page was never reloaded, so it must find the practice again by itself.
  await expect.poll(() => phone(typed)).toBe(true);
});
