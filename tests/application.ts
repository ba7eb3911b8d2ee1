import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { roomForPages } from '#desktop/profile.ts';

const top = join(import.meta.dirname, '..');

export interface Application {
  /** The user-data folder of this run. */
  data: string;
  /** Opens a new window in a real browser, at its first page. A fault in a page fails the test's `stop`. */
  open(): Promise<Page>;
  /** Opens a new window in a doctor's account, at a page: `await app.openPage('/misc')`. */
  openPage(path: string, doctorName?: string): Promise<Page>;
  /** The id of the back end's process. */
  pid(): number;
  /** Resolves once the application has ended by itself. */
  ended(): Promise<void>;
  /** Kills the application as a power cut would. `start` restarts it on the same data. */
  kill(): Promise<void>;
  start(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Starts the built application for a journey, without a display and on a data folder of its own, which
 * `prepare` may fill first: `await startApplication((data) => addDoctor(data))`. `options` are those of `npm start`.
 */
export async function startApplication(
  prepare?: (data: string) => unknown,
  options: string[] = [],
  browserOptions: string[] = [],
): Promise<Application> {
  const data = mkdtempSync(join(tmpdir(), 'vuzo-'));
  await prepare?.(data);
  const program = join(top, 'dist', 'backend', 'main.mjs');
  let backEnd: ChildProcess;
  let address = '';
  const faults: unknown[] = [];
  let browser: Browser | undefined;

  async function start(): Promise<void> {
    const how = ['--enable-source-maps', program, '--headless', '--data', data, ...options];
    const started = spawn(process.execPath, how, {
      env: { ...process.env, IS_TEST: '1' },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    backEnd = started;
    address = await addressIn(started.stdout);
  }

  async function end(signal: NodeJS.Signals): Promise<void> {
    if (backEnd.exitCode !== null || backEnd.signalCode !== null) return;
    backEnd.kill(signal);
    await once(backEnd, 'exit');
  }

  async function open(): Promise<Page> {
    browser ??= await puppeteer.launch({
      executablePath: findBrowser(),
      args: [roomForPages, ...sandboxArguments, ...browserOptions],
    });
    const page = await browser.newPage();
    await page.setViewport({ width: 1280, height: 800 });
    page.setDefaultTimeout(60_000);
    page.on('pageerror', (error) => faults.push(error));
    // It would cover what a journey clicks.
    await page.evaluateOnNewDocument(() => Object.assign(window, { __DOCS_NO_AUTO_HELP: true }));
    await page.goto(address, { waitUntil: 'networkidle0' });
    return page;
  }

  await start();
  return {
    data,
    open,
    start,
    pid: () => backEnd.pid!,
    async ended() {
      if (backEnd.exitCode === null) await once(backEnd, 'exit');
    },
    kill: () => end('SIGKILL'),
    async openPage(path, doctorName = 'Dr Anna Weber') {
      const page = await open();
      await page.locator(`main button ::-p-text(${doctorName})`).click();
      // The start page has a rail too.
      await page.waitForSelector('nav a[href="/misc"]');
      await page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });
      return page;
    },
    async stop() {
      await browser?.close();
      await end('SIGTERM');
      rmSync(data, { recursive: true, force: true });
      if (faults.length) throw new AggregateError(faults, 'a page met a fault');
    },
  };
}

/** The address that the application prints when it has no window. */
export async function addressIn(output: NodeJS.ReadableStream): Promise<string> {
  for await (const line of createInterface(output)) {
    const address = /http:\/\/\S+/.exec(line)?.[0];
    if (address) {
      output.resume();
      return address;
    }
  }
  throw new Error('the application ended before it told its address');
}

/** A practice that is past its first start, with one doctor and an empty database. */
export function addDoctor(data: string, code = '90000001', name = 'Dr Anna Weber'): DoctorCode {
  const doctor = DoctorCode.from(code);
  writeJson(join(data, 'lang.json'), { lang: 'fr' });
  writeJson(join(data, 'isClient.json'), { isClient: false });
  writeJson(join(data, 'isMulti.json'), { isMulti: true });
  writeJson(join(data, 'doctors', code, 'name'), { name });
  const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
  // Otherwise the first record that is opened asks for a layout.
  db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('layout-template-selected', 'true')`;
  closeAllDatabases();
  return doctor;
}
