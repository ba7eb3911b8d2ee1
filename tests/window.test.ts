/*
 * Starts the built program on a screen and watches its windows from outside with xdotool: a second
 * start, a close, a signal, and a browser that does not answer. Both tests share one data folder
 * and one screen. Therefore start has its process killed when the test that called it is finished.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '#desktop/browser.ts';
import { missingTools, startScreen } from '#desktop/testing.ts';
import { addDoctor } from './application.ts';

const data = mkdtempSync(join(tmpdir(), 'vuzo-window-'));
/**
 * Does nothing until a screen is started, so the clean-up also works without the tools.
 */
let endScreen = () => {};

beforeAll(async () => {
  addDoctor(data);
  if (!missingTools.length) endScreen = await startScreen();
});
afterAll(() => {
  endScreen();
  rmSync(data, { recursive: true, force: true });
});

function start(env = {}): ChildProcess {
  const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
  const started = spawn(process.execPath, [program, '--data', data], {
    env: { ...process.env, IS_TEST: '1', ...env },
    stdio: 'ignore',
  });
  // Listening begins at once, so an exit long before the end of the test is not missed.
  const ended = once(started, 'exit');
  // One that is left running would take the next test's start for a second one. Its browser ends with the screen.
  onTestFinished(async () => {
    started.kill('SIGKILL');
    await ended;
  });
  return started;
}
const xdotool = (...words: string[]) =>
  execFileSync('xdotool', words, { encoding: 'utf8', stdio: 'pipe', timeout: 10_000 });
/**
 * xdotool fails when no window is active; that becomes null, which a test can wait for.
 */
function activeWindow(): string | null {
  try {
    return xdotool('getactivewindow', 'getwindowname').trim();
  } catch {
    return null;
  }
}

/** Both give up after a minute, and name the step. */
const windowShows = (step: string) => expect.poll(activeWindow, { message: step }).toBe('Vuzo');
/**
 * A process that a signal kills has no exit code but the signal's name. Code 0 and no signal mean
 * that the program ended in order, even after SIGTERM.
 */
const ends = (started: ChildProcess, step: string) =>
  expect.poll(() => [started.exitCode, started.signalCode], { message: step }).toEqual([0, null]);

test.skipIf(missingTools.length)(
  'a second start shows the window of the first; its close, or a signal, ends the program',
  async () => {
    const first = start();
    await windowShows('the first start shows its window');
    xdotool('getactivewindow', 'windowminimize');
    // With no window active, the one that shows up next must have been brought back by the second
    // start.
    await expect.poll(activeWindow, { message: 'the window is minimised' }).toBe(null);
    await ends(start(), 'the second start ends by itself');
    await windowShows('the second start brings the window back');
    expect(first.exitCode).toBe(null);
    xdotool('key', 'alt+F4');
    await ends(first, 'closing the window ends the program');

    const next = start();
    await windowShows('the next start shows its window');
    next.kill('SIGTERM');
    await ends(next, 'a signal ends the program');
  },
);

test.skipIf(missingTools.length)(
  'a browser that takes no orders is explained after half a minute',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'vuzo-browser-'));
    const browser = join(folder, 'browser');
    // As with a policy, it shows its page and never answers.
    const real = `exec ${findBrowser()} "\${@/--remote-debugging-pipe/--no-first-run}"`;
    // Replacing within all arguments is a feature of bash, not of every sh. The order to use a
    // pipe becomes --no-first-run, and the other arguments pass unchanged.
    writeFileSync(browser, `#!/bin/bash\n${real}\n`, { mode: 0o755 });
    start({ VUZO_BROWSER: browser });
    // The search fails as long as no window has this title, and waitFor tries again for up to a
    // minute.
    await vi.waitFor(() => expect(xdotool('search', '--name', '^Vuzo démarre$')).not.toBe(''), 60_000);
  },
);
