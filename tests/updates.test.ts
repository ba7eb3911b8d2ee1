/*
 * Tests an update from the offer in the window to the restarted application, and the return to the
 * former version when the new one fails. Before each test, version 0.1.0 is installed in a
 * temporary folder with fresh data and a feed server is started; afterwards the processes are
 * killed before their folders are removed. The tests either publish a release and install it
 * through the window, or put version 0.2.0 in place by hand and start it. The outcome is read from
 * the file that names the current version and from the folders that are left.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Zippable } from 'fflate';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { DATA_HELD } from '#desktop/program.ts';
import { missingTools, startScreen } from '#desktop/testing.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { updateFeed } from '#stand-ins/update-feed.ts';
import { addDoctor, addressIn } from './application.ts';
import {
  feedOf,
  install,
  killAllOf,
  type Published,
  packageOf,
  program,
  uninstall,
} from './update-package.ts';

/**
 * The server is given a function that reads this variable, so a test can publish after the server
 * has started.
 */
let feed: ReturnType<typeof feedOf>;
let files: StandIn;
let installed: string;
let data: string;
let endScreen = () => {};
/**
 * Launched by the first test that needs a page, then shared until the end. The windows of the
 * application itself run in another browser.
 */
let browser: Browser | undefined;

beforeAll(async () => {
  // Without the tools there is no screen, the tests that need a window are skipped, and endScreen
  // stays a function that does nothing.
  if (!missingTools.length) endScreen = await startScreen();
  // Vitest runs the function returned here once all the tests are done.
  return async () => {
    endScreen();
    await browser?.close();
  };
});
beforeEach(async () => {
  data = mkdtempSync(join(tmpdir(), 'vuzo-updated-'));
  addDoctor(data);
  installed = install(packageOf('0.1.0'));
  files = await startStandIn(updateFeed(() => feed));
});
afterEach(async () => {
  killAllOf(installed, data);
  await files.close();
  uninstall(installed);
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
});

async function newPage(address: string): Promise<Page> {
  browser ??= await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  const page = await browser.newPage();
  await page.goto(address);
  return page;
}

const current = () => readFileSync(join(installed, 'current'), 'utf8').trim();
const publish = (...releases: Published[]) => {
  feed = feedOf(releases);
};

/** Starts the installed program with a window, and returns its page. */
async function start(): Promise<{ page: Page; port: number }> {
  // The port is written into the browser script below, so a window opened after the update listens
  // on the same one and can be found again.
  const port = await freePort();
  const browser = join(installed, 'browser');
  // The application drives its browser over a pipe; a port lets the test look in too.
  writeFileSync(
    browser,
    `#!/bin/sh\ncase "$*" in *--app=*) set -- --remote-debugging-port=${port} "$@";; esac\nexec "${findBrowser()}" "$@"\n`,
    { mode: 0o755 },
  );
  // The started program gets the environment of the tests without IS_TEST.
  const { IS_TEST: _, ...env } = process.env;
  spawn(join(installed, 'vuzo'), ['--data', data], {
    env: { ...env, VUZO_BROWSER: browser, VUZO_FILE_HOST: files.address },
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  return { page: await findWindow(port), port };
}

async function findWindow(port: number): Promise<Page> {
  // Until the browser listens, connecting fails, and until the application's address is loaded the
  // check below throws. Either way waitFor tries again every 300 ms, for a minute at most.
  return vi.waitFor(
    async () => {
      const browser = await puppeteer.connect({
        browserURL: `http://127.0.0.1:${port}`,
        defaultViewport: null,
      });
      const [page] = await browser.pages();
      if (!page?.url().startsWith('http://vuzo.localhost/')) throw new Error('no page yet');
      return page;
    },
    { timeout: 60_000, interval: 300 },
  );
}

test.skipIf(missingTools.length)('a practice updates by keyboard, and reads what is new', async () => {
  const notes = {
    versions: [
      {
        version: '0.2.0',
        date: '2027-01-10',
        items: [{ module: 'general', text: { fr: 'Du nouveau', de: 'Neues', en: 'News', lb: 'Neies' } }],
      },
    ],
  };
  publish({
    version: '0.2.0',
    zip: packageOf('0.2.0', { 'resources/release-notes.json': Buffer.from(JSON.stringify(notes)) }),
  });
  const { page, port } = await start();
  const findOffer = () =>
    page.waitForSelector('main ::-p-aria(Installer et redémarrer)', { timeout: 60_000 });
  await findOffer();
  // A window that an error has stopped offers it, too: the next version may have mended that.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    // Runs in each new document before the page's own scripts. The real method is kept and still
    // called, so only the adding of a NAV element fails.
    const { appendChild } = Node.prototype;
    Node.prototype.appendChild = function <Child extends Node>(child: Child): Child {
      if (child.nodeName === 'NAV') throw new Error('made to fail');
      return appendChild.call(this, child) as Child;
    };
  });
  // The script above acts on new documents only, so the open page has to be loaded again to fail.
  await page.reload();
  await page.waitForSelector('::-p-text(Cette fenêtre s’est arrêtée)', { timeout: 60_000 });
  await findOffer();
  // Without this the next load would fail in the same way.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  await page.reload();
  // Found anew, because elements from before the reload belong to a document that is gone.
  const offer = await findOffer();
  await page.locator('main ::-p-text(Voir les nouveautés)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Du nouveau)');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Focuses the button directly, so that Enter starts the installation whatever had the focus
  // after the dialog closed.
  await offer!.focus();
  await page.keyboard.press('Enter');
  // The new version comes first and the one to fall back to second.
  await vi.waitFor(() => expect(current()).toBe('0.2.0 0.1.0'), 30_000);
  // The application restarts with a new window, so the old page is of no more use.
  const updated = await findWindow(port);
  await updated.waitForSelector('nav ::-p-text(0.2.0)');
});

/** Puts a faulty version in place, as if its trial had missed the fault. The former one starts, and says so. */
async function startAfterInstalling(files: Zippable, patienceMs = 60_000): Promise<void> {
  // The file first-start-ms sets how long the new version may take to start. The given files come
  // last and can replace any of the package's own, its Node.js included.
  const next = install(packageOf('0.2.0', { 'first-start-ms': Buffer.from(String(patienceMs)), ...files }));
  renameSync(join(next, 'versions', '0.2.0'), join(installed, 'versions', '0.2.0'));
  uninstall(next);
  // Naming both versions makes this the first start after an update, with 0.1.0 to return to.
  writeFileSync(join(installed, 'current'), '0.2.0 0.1.0\n');
  const started = spawn(join(installed, 'vuzo'), ['--data', data, '--headless'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The address comes from whichever version gets to run in the end, here the former one.
  const address = await addressIn(started.stdout);
  const page = await newPage(address);
  await page.waitForSelector('main ::-p-text(Dr Anna Weber)');
  await page.waitForSelector('main ::-p-text(n’a pas pu être installée)');
  await page.close();
}

// The hanging version sleeps for 1000 seconds, so it gets only 1000 ms of patience; otherwise the
// test would wait for the default minute.
test.each<[string, Zippable, number?]>([
  ['exits', { node: program('exit 1') }],
  ['hangs', { node: program('exec sleep 1000') }, 1000],
])('a new version that %s gives way to the one before', async (_, files, patienceMs) => {
  await startAfterInstalling(files, patienceMs);
  expect(current()).toBe('0.1.0');
  // The failed version's folder is removed too, not just its name.
  expect(readdirSync(join(installed, 'versions'))).toEqual(['0.1.0']);
});

test('a second start during the first one after an update changes nothing', async () => {
  // The new version says so while another start of it, still migrating, holds the data.
  mkdirSync(join(installed, 'versions', '0.2.0'));
  writeFileSync(join(installed, 'versions/0.2.0/node'), `#!/bin/sh\nexit ${DATA_HELD}\n`, { mode: 0o755 });
  writeFileSync(join(installed, 'current'), '0.2.0 0.1.0\n');
  const started = spawn(join(installed, 'vuzo'), ['--data', data, '--headless'], { stdio: 'ignore' });
  // The start script has to pass on the exit code of the version it ran. The null says that no
  // signal ended it.
  expect(await once(started, 'exit')).toEqual([DATA_HELD, null]);
  // Any other failure would bring back 0.1.0 and delete the new folder, as the tests above show.
  // With this code both stay, since the other start is still at work.
  expect(current()).toBe('0.2.0 0.1.0');
  expect(readdirSync(join(installed, 'versions'))).toEqual(['0.1.0', '0.2.0']);
});

test('a new version that can’t migrate a database gives way to the one before', async () => {
  const db = new Database(join(data, 'multi-corvan-tide', '90000001', 'db.db'));
  // With its last entry gone, the database seems to lack one step. The new version tries to apply
  // it, and the trigger refuses the entry that would record it.
  db.script(`DELETE FROM migrations WHERE id = (SELECT max(id) FROM migrations);
    CREATE TRIGGER full BEFORE INSERT ON migrations BEGIN SELECT raise(FAIL, 'no more steps'); END`);
  db.close();
  // No file is replaced: the program itself is whole, and the failure comes from the database
  // alone.
  await startAfterInstalling({});
  expect(current()).toBe('0.1.0');
});
