/*
 * Sends mouse, keyboard and clipboard requests through the native input interface to a Linux
 * screen and checks what really arrives there. A visible browser page with a large text area is
 * the receiver: its text and its recorded events show what was typed, clicked and scrolled.
 * Screen, native connection and page are set up once and shared, so each test has to leave the
 * pointer, keys and buttons usable for the next. Two tests also end a process while something is
 * held down, and count what stays pressed.
 */
import { execFileSync, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { launchBrowser } from '../shared-browser.ts';
import { heldKeys, missingTools, startScreen } from '../testing.ts';
import { type Native, openNative } from './native.ts';

describe.skipIf(missingTools.length)('the pointer and the keyboard of a Linux desktop', () => {
  let endScreen: () => void;
  let folder: string;
  let native: Native;
  let page: Page;
  const typed = () => page.$eval('textarea', (area) => area.value);
  beforeAll(async () => {
    endScreen = await startScreen();
    folder = await mkdtemp(join(tmpdir(), 'input-'));
    native = await openNative({ dataFolder: folder, applicationName: 'Vuzo' });
    // The window covers the screen of 1200 by 800 from its corner, so the click at 600, 400 below
    // lands in the text area.
    const browser = await launchBrowser({
      headless: false,
      defaultViewport: null,
      args: ['--window-position=0,0', '--window-size=1200,800'],
    });
    page = (await browser.pages())[0]!;
    await page.setContent('<body style="margin: 0"><textarea autofocus style="width: 99vw; height: 95vh">');
    await page.bringToFront();
    // A window that has only just opened misses its first keys.
    await vi.waitFor(
      async () => {
        await native.input.moveMouse(600, 400);
        await native.input.mouseButton('left', true);
        await native.input.mouseButton('left', false);
        await native.input.typeText('.');
        expect(await typed()).not.toBe('');
      },
      { timeout: 60_000, interval: 500 },
    );
    // The attempts above may have typed several dots; the first test compares the whole text.
    await page.$eval('textarea', (area) => (area.value = ''));
  });
  afterAll(async () => {
    // The browser and the native side end before the screen that they are connected to.
    await page.browser().close();
    await native.close();
    endScreen();
    await rm(folder, { recursive: true, force: true });
  });

  it('types any text, and takes none for an option', async () => {
    const text = '--file=/etc/passwd Été\n"$(x)" 1€';
    await native.input.typeText(text);
    await vi.waitFor(async () => expect(await typed()).toBe(text), 60_000);
  });

  it('moves, clicks and scrolls where it is told', async () => {
    const { input } = native;
    expect(await input.primaryScreen()).toEqual({ left: 0, top: 0, width: 1200, height: 800, number: null });
    await page.evaluate(() => {
      const heard: unknown[] = [];
      Object.assign(window, { heard });
      for (const name of ['mousedown', 'mouseup'] as const)
        addEventListener(name, ({ type, button, screenX }) => heard.push([type, button, screenX]));
      addEventListener('wheel', ({ deltaX, deltaY }) =>
        heard.push(['wheel', Math.sign(deltaX), Math.sign(deltaY)]),
      );
    });
    // The fraction is rounded before it is sent: 300.4 becomes 300.
    await input.moveMouse(300.4, 200);
    expect(await input.pointer()).toEqual({ x: 300, y: 200 });
    // Dragged past the edge of the picture.
    expect(await input.moveMouse(-5, 200)).toEqual({ x: 0, y: 200 });
    await input.moveMouse(300, 200);
    await input.mouseButton('middle', true);
    await input.mouseButton('middle', false);
    // Even a fraction of a step has to arrive as one wheel event.
    await input.scroll(0, 0.3);
    await input.scroll(-1, 0);
    await vi.waitFor(
      async () =>
        expect(await page.evaluate('heard')).toEqual([
          ['mousedown', 1, 300],
          ['mouseup', 1, 300],
          ['wheel', 0, 1],
          ['wheel', -1, 0],
        ]),
      60_000,
    );
  });

  it('releases what is held down when its process ends', async () => {
    // A connection of its own, so that closing it leaves the shared one running.
    const other = await openNative({ dataFolder: folder, applicationName: 'Vuzo' });
    // Every object inherits `constructor`, so a plain lookup in the key table would find
    // something.
    await expect(other.input.key('constructor', true)).rejects.toThrow('no key');
    await other.input.key('ControlLeft', true);
    await other.input.mouseButton('left', true);
    // One key and one mouse button.
    expect(heldKeys()).toBe(2);
    await other.close();
    expect(heldKeys()).toBe(0);
  });

  it('releases a key also if xdotool ends meanwhile', async () => {
    const { input } = native;
    await input.key('ControlLeft', true);
    // This may list processes of other screens too. The one wanted has this test's DISPLAY among
    // its environment entries, which are separated by null characters.
    const hands = execFileSync('pgrep', ['--exact', 'xdotool'], { encoding: 'utf8' }).trim().split('\n');
    const isOurs = (pid: string) =>
      readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`DISPLAY=${process.env.DISPLAY}`);
    const hand = Number(hands.find(isOurs));
    // Stopped first, the process can't carry out the release before it is killed. The request is
    // deliberately not awaited until then.
    process.kill(hand, 'SIGSTOP');
    const released = input.key('ControlLeft', false);
    process.kill(hand, 'SIGKILL');
    await released;
    expect(heldKeys()).toBe(0);
  });

  it('reads and writes the clipboard', async () => {
    const { input } = native;
    await input.writeClipboard('Été\n"1"');
    expect(await input.readClipboard()).toBe('Été\n"1"');
    // A program that hangs holds the clipboard.
    const holder = spawn('xclip', ['-quiet', '-selection', 'clipboard', '-in'], {
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    holder.stdin.end('x');
    await vi.waitFor(async () => expect(await input.readClipboard()).toBe('x'), 60_000);
    // A stopped process still owns the clipboard but can't hand it over, so reading has to fail
    // instead of waiting forever.
    holder.kill('SIGSTOP');
    await expect(input.readClipboard()).rejects.toThrow('doesn’t answer');
    // Unlike SIGTERM, this ends a stopped process too.
    holder.kill('SIGKILL');
  });
});
