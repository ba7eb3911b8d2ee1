/*
 * Checks with a real browser that what the windows have stored survives the move into a profile of
 * their own and the way back. The one test builds the profile, marks it as handed over, forgets
 * the passwords in the data folder, changes both sides and takes everything back, and each step
 * relies on the one before.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { writeJson } from '../../core/files.ts';
import { buildWindowProfile, forgetRememberedPasswords, takeBackFromWindows } from './person.ts';
import { isHandedOver, setHandedOver, windowProfileOf } from './profiles.ts';

let top: string;
let data: string;
const page = createServer((_, response) => response.end('<title>Vuzo</title>'));

beforeAll(async () => {
  top = mkdtempSync(join(tmpdir(), 'vuzo-person-'));
  data = join(top, 'vuzo');
  // The server keeps one port for the whole run, because localStorage belongs to an origin and the
  // port is part of it. At another port the page would find its storage empty.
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
  // The caller copies this folder or opens it again next, so the browser must have let go of it.
  await browser.close();
  return answer;
}

test('the open payments, the password and the keys of secrets go with the windows, and come back', async () => {
  const password = ['doctors', '90000001', 'userPassword.json'];
  const keys = (folder: string) => JSON.parse(readFileSync(join(folder, 'secure-storage.json'), 'utf8'));
  writeJson(join(data, ...password), { password: 'sealed' });
  writeJson(join(data, 'secure-storage.json'), { keys: ['a'], inKeyring: [] });
  // `max-age` makes the cookie outlast the browser. Without it, the cookie would end with this
  // launch and there would be nothing to move.
  await inWindow(
    data,
    `localStorage.setItem('payment', 'open'); document.cookie = 'sign-in=kept; max-age=9999'`,
  );

  buildWindowProfile(data);
  setHandedOver(data, true);
  forgetRememberedPasswords(data);
  const windows = windowProfileOf(data);
  const stored = `localStorage.getItem('payment') + document.cookie`;
  expect(await inWindow(windows, stored)).toBe('opensign-in=kept');
  expect(existsSync(join(windows, ...password))).toBe(true);
  // The password now lies with the windows alone, so its return at the end can only come from
  // there.
  expect(existsSync(join(data, ...password))).toBe(false);

  // From here on the two sides differ: `paid` exists only in the windows' profile, and finding it
  // in the data folder later shows that it was carried back.
  await inWindow(windows, `localStorage.setItem('payment', 'paid')`);
  writeJson(join(windows, 'secure-storage.json'), { keys: ['b', 'a'], inKeyring: [] });
  writeJson(join(data, 'secure-storage.json'), { keys: ['c', 'a'], inKeyring: [] });
  // A kill in between repeats it.
  for (let times = 0; times < 2; times++) takeBackFromWindows(data);
  expect(isHandedOver(data)).toBe(false);
  expect(await inWindow(data, stored)).toBe('paidsign-in=kept');
  expect(existsSync(join(data, ...password))).toBe(true);
  // The data folder's keys come first in their order, and the one that only the windows had
  // follows: `c`, `a`, then `b`. The shared `a` isn't doubled, and the second run adds nothing.
  expect(keys(data)).toEqual({ keys: ['c', 'a', 'b'], inKeyring: [] });
});
