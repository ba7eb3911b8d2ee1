/*
 * Compares how soon the built program and a browser with one bare page paint their first content.
 * Both ways go through timeToFirstWords, which starts a process, leaves it alone for a while, then
 * asks the browser through its debugging port when it painted, and ends the process. Each way has
 * a profile folder of its own within one temporary data folder, which is removed at the end.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import puppeteer from 'puppeteer-core';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { ScreenServer } from '#desktop/server.ts';
import { missingTools, startScreen } from '#desktop/testing.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { addDoctor } from './application.ts';

/** From the start of the built program to the choice of a doctor on screen, against a window with one word in it. */
export async function bench(): Promise<Figure[]> {
  if (missingTools.length) {
    console.error(`Windows are not measured here, for want of ${missingTools.join(', ')}.`);
    return [];
  }
  const endScreen = await startScreen();
  const data = mkdtempSync(join(tmpdir(), 'window-bench-'));
  addDoctor(data);
  // Both browsers open a port, at which they are asked afterwards when they painted.
  const browser = join(data, 'browser');
  // With port 0 the browser picks a free port and writes it to DevToolsActivePort in its profile,
  // where timeToFirstWords reads it.
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"`, {
    mode: 0o755,
  });
  writeFileSync(join(data, 'index.html'), '<title>Vuzo</title><h1>Vuzo');
  const server = new ScreenServer({ screens: data, answer: async () => {} });
  await server.listen();

  const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
  const ours = () =>
    timeToFirstWords(join(data, 'windows'), process.execPath, [program, '--data', data], browser);
  const profile = join(data, 'bare');
  const options = [`--app=http://127.0.0.1:${server.port}`, `--user-data-dir=${profile}`, '--no-first-run'];
  const bare = () => timeToFirstWords(profile, browser, [...options, ...sandboxArguments], browser);

  // The figure of this round is not kept; it lets both ways start once before they are measured.
  await compare('warm-up', ours, bare, 1);
  const figure = await compare('window', ours, bare, 7);
  server.close();
  endScreen();
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  return [figure];
}

async function timeToFirstWords(profile: string, program: string, options: string[], browser: string) {
  const portFile = join(profile, 'DevToolsActivePort');
  // A file left by the run before would name a port that no longer answers.
  rmSync(portFile, { force: true });
  const before = Date.now();
  const started = spawn(program, options, {
    stdio: 'ignore',
    env: { ...process.env, VUZO_BROWSER: browser },
  });
  const ended = once(started, 'exit');
  try {
    // Asking a browser that still starts would slow it down.
    await wait(5000);
    // After the first five seconds it waits up to 30 more. These waits do not lengthen the result,
    // since the browser itself noted when it painted.
    for (let more = 0; more < 30 && !existsSync(portFile); more++) await wait(1000);
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    const asked = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
    const [page] = await asked.pages();
    const painted = await page!.waitForFunction(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint && performance.timeOrigin + paint.startTime;
    });
    // Both times are milliseconds since 1970. Started at 10 000, with a page begun at 10 400 and
    // painted 150 later, the result is 550.
    const time = (await painted.jsonValue())! - before;
    await asked.disconnect();
    return time;
  } finally {
    // Disconnecting leaves the browser open, so the process is ended here, also after an error.
    // Its exit is awaited before the profile is used again.
    started.kill();
    await ended;
  }
}
