import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { findBrowser } from '#desktop/browser.ts';
import { missingTools, startScreen } from '#desktop/testing.ts';
import { addDoctor } from './application.ts';

const data = mkdtempSync(join(tmpdir(), 'vuzo-window-'));
let endScreen = () => {};

beforeAll(async () => {
  addDoctor(data);
  if (!missingTools.length) endScreen = await startScreen();
});
afterAll(() => {
  endScreen();
  rmSync(data, { recursive: true, force: true });
});

function start(env = {}) {
  const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
  const started = spawn(process.execPath, [program, '--data', data], {
    env: { ...process.env, IS_TEST: '1', ...env },
    stdio: 'ignore',
  });
  return { started, ended: once(started, 'exit') };
}
const xdotool = (...words: string[]) => execFileSync('xdotool', words, { encoding: 'utf8', stdio: 'pipe' });
const activeWindow = () => xdotool('getactivewindow', 'getwindowname').trim();
const windowShows = () => vi.waitFor(() => expect(activeWindow()).toBe('Vuzo'), 60_000);

test.skipIf(missingTools.length)(
  'a second start shows the window of the first; its close, or a signal, ends the program',
  async () => {
    const first = start();
    await windowShows();
    xdotool('getactivewindow', 'windowminimize');
    await vi.waitFor(() => expect(activeWindow).toThrow(), 60_000);
    expect(await start().ended).toEqual([0, null]);
    await windowShows();
    expect(first.started.exitCode).toBe(null);
    xdotool('key', 'alt+F4');
    expect(await first.ended).toEqual([0, null]);

    const next = start();
    await windowShows();
    next.started.kill('SIGTERM');
    expect(await next.ended).toEqual([0, null]);
  },
);

test.skipIf(missingTools.length)(
  'a browser that takes no orders is explained after half a minute',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'vuzo-browser-'));
    const browser = join(folder, 'browser');
    // As with a policy, it shows its page and never answers.
    const real = `exec ${findBrowser()} "\${@/--remote-debugging-pipe/--no-first-run}"`;
    writeFileSync(browser, `#!/bin/bash\n${real}\n`, { mode: 0o755 });
    const { started, ended } = start({ VUZO_BROWSER: browser });
    await vi.waitFor(() => expect(xdotool('search', '--name', '^Vuzo démarre$')).not.toBe(''), 60_000);
    // Its browser ends with the screen.
    started.kill('SIGKILL');
    await ended;
  },
);
