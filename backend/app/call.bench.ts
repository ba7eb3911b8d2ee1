/*
 * Times a round trip from a browser page through the desktop's bridge socket to SQLite, and
 * relates it to the same round trip over a bare echo socket. A temporary folder holds the one
 * doctor's database that the call reads, so it is filled before the desktop opens. The same timing
 * function runs in two pages of one browser, so that both figures come from the same clock.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { WebSocketServer } from 'ws';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { openDesktop } from '#desktop/open.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath, setIsMulti, setUserDataFolder } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { migrationContextOf } from '../db/migration-context.ts';
import { readSetting } from '../db/settings.ts';
import { runOperation } from './dispatch.ts';

const ROUNDS = 2000;

/** Times a call from a page to SQLite and back, against an echo socket. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-bench-'));
  const doctor = DoctorCode.from('12345678');
  setUserDataFolder(folder);
  setIsMulti(true);
  ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor));

  // The database has no users, so `authorise` lets the null password through.
  const read = operation('GET bench', {
    needs: 'user',
    run: (_, { db }) => readSetting(db, 'isUseMachineKey'),
  });
  writeFileSync(join(folder, 'index.html'), '<!doctype html>');
  const desktop = await openDesktop({
    screens: folder,
    dataFolder: folder,
    headless: true,
    // The name that the page sends is ignored: each message runs `read`, so the lookup in
    // `dispatch` is not part of the measured time.
    answer: (window, _, input) =>
      runOperation(read, input, { window, address: null, doctor, password: null }),
  });
  // Port 0 lets the system choose a free port, which is read back below.
  const echo = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  echo.on('connection', (socket) => socket.on('message', (bytes) => socket.send(String(bytes))));
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  try {
    const page = await browser.newPage();
    await page.goto(desktop.address(), { waitUntil: 'networkidle0' });
    const bridge = await page.evaluate(
      () => `${location.origin.replace('http', 'ws')}/bridge?window=${sessionStorage.getItem('vuzo-window')}`,
    );
    const bare = await (await browser.newPage()).evaluate(
      timeOfOneRound,
      `ws://127.0.0.1:${(echo.address() as AddressInfo).port}`,
      ROUNDS,
    );
    const ours = await page.evaluate(timeOfOneRound, bridge, ROUNDS);
    // With 0.3 ms for the call and 0.1 ms for the echo, the ratio is 3.
    return [{ name: 'call', value: ours, unit: 'ms', against: bare, ratio: ours / bare }];
  } finally {
    await browser.close();
    echo.close();
    await desktop.close();
    // The databases are closed before their folder goes, since Windows refuses to delete an open
    // file.
    closeAllDatabases();
    rmSync(folder, { recursive: true });
  }
}

/** Runs in the page, whose clock is coarse, and returns the mean round-trip time. */
async function timeOfOneRound(address: string, rounds: number): Promise<number> {
  // Puppeteer sends this function to the page as text, so it can use only its parameters and the
  // browser's globals.
  const socket = new WebSocket(address);
  await new Promise((open) => socket.addEventListener('open', open));
  // The clock starts once the socket is open, which leaves the handshake out.
  const started = performance.now();
  for (let id = 1; id <= rounds; id++) {
    socket.send(JSON.stringify({ id, call: 'bench', input: {} }));
    await new Promise((answered) => socket.addEventListener('message', answered, { once: true }));
  }
  const taken = performance.now() - started;
  socket.close();
  return taken / rounds;
}
