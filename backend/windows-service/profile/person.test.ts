/*
 * Takes a data folder to the windows' profile and back, with real files and a real browser in a
 * temporary directory. The first test follows browser storage, a password and the secret keys
 * through the whole round trip. The second collects the names of settings from the back end's own
 * sources, so a newly defined setting is checked without being added here by hand, unless it stays
 * with the server. Each test has its own server folder under the shared top folder.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { writeJson } from '../../core/files/files.ts';
import { buildWindowProfile, forgetRememberedPasswords, takeBackFromWindows } from './person.ts';
import { isHandedOver, setHandedOver, windowProfileOf } from './profiles.ts';

let top: string;
let data: string;
const page = createServer((_, response) => response.end('<title>Vuzo</title>'));

beforeAll(async () => {
  top = mkdtempSync(join(tmpdir(), 'vuzo-person-'));
  data = join(top, 'vuzo');
  // Port 0 takes any free port, which then stays the same for the whole run. Local storage belongs
  // to an origin, port included, so another port would show an empty store.
  await new Promise<void>((listening) => page.listen(0, '127.0.0.1', listening));
});
afterAll(() => {
  page.close();
  rmSync(top, { recursive: true, force: true });
});

/** Opens the windows' browser on a data folder, and evaluates an expression in a page. */
async function inWindow(folder: string, expression: string): Promise<unknown> {
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    userDataDir: join(folder, 'windows'),
    args: [...sandboxArguments, '--password-store=basic'],
  });
  const window = await browser.newPage();
  await window.goto(`http://127.0.0.1:${(page.address() as AddressInfo).port}`);
  const answer = await window.evaluate(expression);
  // Closed before the answer is returned, since the caller copies or replaces this browser folder
  // next.
  await browser.close();
  return answer;
}

test('the open payments, the password and the keys of secrets go with the windows, and come back', async () => {
  const password = ['doctors', '90000001', 'userPassword.json'];
  const keys = (folder: string) => JSON.parse(readFileSync(join(folder, 'secure-storage.json'), 'utf8'));
  const consent = ['doctors', '90000001', 'sendReports.json'];
  writeJson(join(data, ...password), { password: 'sealed' });
  writeJson(join(data, ...consent), { isSendReports: true });
  writeJson(join(data, 'secure-storage.json'), { keys: ['a'], inKeyring: [] });
  await inWindow(
    data,
    `localStorage.setItem('payment', 'open'); document.cookie = 'sign-in=kept; max-age=9999'`,
  );

  // The order matters: the profile copies the password from the data folder, so forgetting it
  // first would leave nothing to bring back.
  buildWindowProfile(data);
  setHandedOver(data, true);
  forgetRememberedPasswords(data);
  const windows = windowProfileOf(data);
  const stored = `localStorage.getItem('payment') + document.cookie`;
  expect(await inWindow(windows, stored)).toBe('opensign-in=kept');
  expect(existsSync(join(windows, ...password))).toBe(true);
  expect(existsSync(join(data, ...password))).toBe(false);
  expect(existsSync(join(windows, ...consent))).toBe(false);

  // From here both sides differ from the copy: the windows have a later payment and key b, the
  // server has key c.
  await inWindow(windows, `localStorage.setItem('payment', 'paid')`);
  writeJson(join(windows, 'secure-storage.json'), { keys: ['b', 'a'], inKeyring: [] });
  writeJson(join(data, 'secure-storage.json'), { keys: ['c', 'a'], inKeyring: [] });
  // A kill in between repeats it.
  for (let times = 0; times < 2; times++) takeBackFromWindows(data);
  // Taking back leaves the windows' folder in place, so the second round finds the same source and
  // must end in the same state.
  expect(isHandedOver(data)).toBe(false);
  expect(await inWindow(data, stored)).toBe('paidsign-in=kept');
  expect(existsSync(join(data, ...password))).toBe(true);
  // The receiving folder's keys come first: c, a joined with b, a gives c, a, b. The second round
  // adds nothing.
  expect(keys(data)).toEqual({ keys: ['c', 'a', 'b'], inKeyring: [] });
});

/** The settings that stay with the server. A new one is listed here, or goes with the windows: see person.ts. */
const practices = [
  'aiHelpers',
  'dataFolder',
  'demoDoctorsRemoval',
  'dicomDevices',
  'dicomReceiver',
  'imagingFolders',
  'isClient',
  'isDemo',
  'isDuty',
  'isMulti',
  'isOnDutyNow',
  'isServer',
  'mcpEnabled',
  'mcpExecutors',
  'mcpPort',
  'mcpTunnels',
  'referenceLists',
  'referral',
  'regibox',
  'serverIpAndPort',
  'tasksPracticeMark',
  'workLeaveDiagnosisCodes',
];

test('every other setting goes with the windows, and what the practice has changed since stays', () => {
  const server = join(top, 'settings');
  const backEnd = join(import.meta.dirname, '../..');
  const sources = readdirSync(backEnd, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .map((file) => readFileSync(join(backEnd, file), 'utf8'));
  // Finds a name only where it is the first argument, in single quotes; type arguments without
  // quotes or parentheses may stand before the bracket.
  const names = sources.flatMap((source) =>
    [...source.matchAll(/defineSetting\b[^'()]*\(\s*'(\w+)'/g)].map(([, name]) => name!),
  );
  // Each setting gets a file at the server, so one missing from the profile was left out and not
  // merely absent.
  for (const name of names) writeJson(join(server, `${name}.json`), 'as before');
  buildWindowProfile(server);
  const windows = windowProfileOf(server);
  const leftBehind = names.filter((name) => !existsSync(join(windows, `${name}.json`)));
  // The comparison includes the order, so the list above must stay sorted.
  expect(leftBehind.sort()).toEqual(practices);

  // The first is a personal file and returns whatever its age. The other two belong to both sides,
  // where the later change wins.
  const changes = { 'remoteDesktop.json': 'off', 'practice.json': 'chosen', 'cnsAddresses.json': 'older' };
  for (const [name, value] of Object.entries(changes)) writeJson(join(windows, name), value);
  writeJson(join(server, 'cnsAddresses.json'), 'newer');
  // Dates the windows' copy to one second after the epoch, so the server's is newer however
  // quickly both were written.
  utimesSync(join(windows, 'cnsAddresses.json'), 1, 1);
  takeBackFromWindows(server);
  const after = Object.keys(changes).map((name) => JSON.parse(readFileSync(join(server, name), 'utf8')));
  expect(after).toEqual(['off', 'chosen', 'newer']);
});
