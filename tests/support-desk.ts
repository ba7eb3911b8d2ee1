import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import puppeteer, { type Page } from 'puppeteer-core';
import { writeJson } from '#backend/core/files/files.ts';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { startScreen } from '#desktop/testing.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { SupportRelay } from '#stand-ins/support/relay.ts';
import { startTurnServer } from '#stand-ins/turn.ts';
import { addDoctor } from './application.ts';

/** A practice's computer with a real screen, the support's relay, and operators in browsers of their own. */
export async function openSupportDesk() {
  const endScreen = await startScreen();
  const turn = await startTurnServer();
  const relay = new SupportRelay(turn.iceServers);
  const server = await startStandIn(relay.handler);
  const data = mkdtempSync(join(tmpdir(), 'vuzo-support-'));
  addDoctor(data);
  writeJson(join(data, 'remoteDesktop.json'), { remoteDesktop: { enabled: true } });
  // The operators sit elsewhere: nothing of theirs appears on this screen.
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  let backEnd: ChildProcess;

  async function start(): Promise<void> {
    const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
    backEnd = spawn(process.execPath, ['--enable-source-maps', program, '--data', data], {
      env: {
        ...process.env,
        IS_TEST: '1',
        VUZO_SUPPORT_RELAY: `${server.address.replace('http', 'ws')}/guest`,
      },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    await until(() => relay.guests.size === 1);
  }
  await start();

  return {
    relay,
    data,
    start,
    backEnd: () => backEnd,
    async newOperator(): Promise<Page> {
      const page = await browser.newPage();
      page.setDefaultTimeout(60_000);
      await page.goto(server.address);
      return page;
    },
    /** Calls this computer as an operator does. Resolves once the question to the user is open. */
    async call(operator: Page, label = 'Nora'): Promise<void> {
      const code = [...relay.guests.keys()][0];
      await operator.evaluate(`operator.call(${JSON.stringify(code)}, ${JSON.stringify(label)})`);
      await until(() => windowAt(QUESTION) !== undefined);
    },
    async stop(): Promise<void> {
      await browser.close();
      if (backEnd.exitCode === null && backEnd.signalCode === null) {
        backEnd.kill('SIGTERM');
        await once(backEnd, 'exit');
      }
      await turn.close();
      await server.close();
      endScreen();
      rmSync(data, { recursive: true, force: true });
    },
  };
}

/** Where the windows stand that stay above all others. They have one title. */
export const QUESTION = '376,';
export const STRIP = '936,16 ';

/** The user's own hands. */
export const xdotool = (...words: string[]) =>
  execFileSync('xdotool', words, { encoding: 'utf8', stdio: 'pipe' }).trim();

/** The window at that place, or undefined. */
export const windowAt = (place: string): string | undefined =>
  windowsNamed('Vuzo — Assistance').find((window) =>
    tried('getwindowgeometry', window).includes(`Position: ${place}`),
  );

export const windowsNamed = (name: string): string[] =>
  tried('search', '--onlyvisible', '--name', name).split('\n').filter(Boolean);

/** The window may be gone already. */
function tried(...words: string[]): string {
  try {
    return xdotool(...words);
  } catch {
    return '';
  }
}

/** Clicks into a window as soon as it is there. Her hand takes its time on the way. */
export async function click(find: () => string | undefined, x: number, y: number): Promise<void> {
  await until(() => find() !== undefined);
  const window = find()!;
  for (let away = 100; away >= 0; away -= 10) {
    xdotool('mousemove', '--window', window, String(x - away), String(y));
    await sleep(25);
  }
  xdotool('click', '1');
}

/** Allows the request by the keyboard: the first button refuses, the second allows. */
export function allow(): void {
  xdotool('windowactivate', '--sync', windowAt(QUESTION)!);
  xdotool('key', 'Tab', 'Tab', 'Return');
}

export async function until(isTrue: () => boolean | Promise<boolean>): Promise<void> {
  const patience = Date.now() + 60_000;
  while (!(await isTrue())) {
    if (Date.now() > patience) throw new Error(`still not true: ${isTrue}`);
    await sleep(50);
  }
}
