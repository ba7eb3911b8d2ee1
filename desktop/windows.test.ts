/*
 * Tests application windows with a real browser, window manager and virtual display, pressing keys
 * and clicking from outside where a user would. Each test gets a new server and new
 * ApplicationWindows, but the data folder is shared, so the browser's storage passes from one test
 * to the next. A spy on puppeteer's connect gives the tests the very browser that the windows use,
 * through which they inspect, close or crash its pages.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { ScreenServer } from './server.ts';
import { missingTools, startScreen } from './testing.ts';
import { ApplicationWindows } from './windows.ts';

if (missingTools.length) console.warn(`Windows are not tested here, for want of ${missingTools.join(', ')}.`);

const waitFor = <Found>(check: () => Found) => vi.waitFor(check, 60_000);

describe.skipIf(missingTools.length)('windows', () => {
  let endScreen: () => void;
  // Still calls the real connect; only its results are recorded.
  const connection = vi.spyOn(puppeteer, 'connect');
  const openAddress = vi.fn(async (_address: string) => {});
  let folder: string;
  let server: ScreenServer;
  let windows: ApplicationWindows;

  beforeAll(async () => {
    endScreen = await startScreen();
    folder = await mkdtemp(join(tmpdir(), 'windows-'));
    await writeFile(join(folder, 'index.html'), '<title>Vuzo</title><a href="https://example.com/a">a</a>');
  });
  afterAll(async () => {
    endScreen();
    await rm(folder, { recursive: true, force: true });
  });

  beforeEach(async () => {
    server = new ScreenServer({ screens: folder, answer: async () => {} });
    await server.listen();
    windows = new ApplicationWindows(server, options());
  });
  // Closes whatever the two variables hold at the end, so a test that restarts midway has to
  // assign its new server and windows to them, and to close the earlier ones itself.
  afterEach(async () => {
    await windows.close();
    server.close();
  });

  const options = () => ({ dataFolder: folder, hasDisplay: true, openAddress });
  // The key goes to the display's focused window, by way of the window manager, which is what
  // turns Alt+F4 into a request to close.
  const press = (keys: string) => execFileSync('xdotool', ['key', keys]);
  // The latest connection counts, so after a restart this is the new browser. Before the first
  // connection it rejects, and waitFor tries again.
  const pages = async () => ((await connection.mock.results.at(-1)!.value) as Browser).pages();
  const firstPage = async () => (await pages())[0] as Page;

  it('keeps the storage of its pages when the application starts again, but not what was typed', async () => {
    const window = await windows.open({ path: '/', width: 700, height: 500, left: 40, top: 60 });
    expect(await window.bounds()).toEqual({ width: 700, height: 500, left: 40, top: 60 });
    await (await firstPage()).evaluate(() => {
      localStorage.setItem('theme', 'dark');
      sessionStorage.setItem('draft', 'a finding');
    });
    await windows.close();
    const stored = await readdir(join(folder, 'windows', 'Default'));
    expect(stored).toContain('Local Storage');
    // A browser keeps its open tabs and their sessionStorage in entries whose names begin like
    // this; the draft would be found there.
    expect(stored.filter((name) => /^Session/.test(name))).toEqual([]);
    server.close();

    server = new ScreenServer({ screens: folder, answer: async () => {} });
    await server.listen();
    windows = new ApplicationWindows(server, options());
    await windows.open({ path: '/' });
    // localStorage belongs to an origin, so this holds only if the new server's pages have the
    // same origin as before.
    expect(await (await firstPage()).evaluate(() => localStorage.getItem('theme'))).toBe('dark');
  });

  it('loads the first page while the back end starts, and lets it in when its window opens', async () => {
    windows.prepare({ width: 700, height: 500 });
    const page = await waitFor(firstPage);
    await waitFor(async () => expect(await page.title()).toBe('Vuzo'));
    // Listens in the page that was loaded ahead. A second load would lose the listener, and the
    // text below would be "a" without the key.
    await page.evaluate(() => {
      addEventListener('vuzo-window', () => document.body.append(sessionStorage.getItem('vuzo-window')!));
    });
    const window = await windows.open({ path: '/', width: 700, height: 500 });
    expect(await page.evaluate(() => document.body.textContent)).toBe(`a${window.key}`);
    await page.click('a');
    await waitFor(() => expect(openAddress).toHaveBeenCalledWith('https://example.com/a'));
  });

  it('opens the first window although it was closed while the back end started', async () => {
    windows.prepare({});
    const page = await waitFor(firstPage);
    // Takes away the page that open would have used, so open has to get another; the list below
    // shows that it leaves no second window.
    await page.close();
    const window = await windows.open({ path: '/' });
    expect(await (await firstPage()).title()).toBe('Vuzo');
    expect(windows.list()).toEqual([window]);
  });

  it('opens its window although the browser of an earlier start, which still ends, takes it over', async () => {
    const earlier = windows;
    await earlier.open({ path: '/' });
    // Listens on the earlier browser, as firstPage reads the latest connection at once, before the
    // second start. A browser started on a profile in use hands its window to the one that runs,
    // which shows here as a new target.
    const takenOver = new Promise(
      (settle) => void firstPage().then((page) => page.browser().once('targetcreated', settle)),
    );
    windows = new ApplicationWindows(server, options());
    const opening = windows.open({ path: '/' });
    await takenOver;
    // Only now, when the new window is in the earlier browser, does that browser end; opening has
    // to survive this.
    await earlier.close();
    await opening;
    expect(await (await firstPage()).title()).toBe('Vuzo');
  });

  it('holds the close of a window until its data are saved', async () => {
    const window = await windows.open({ path: '/' });
    const closed = vi.fn();
    const allClosed = vi.fn();
    window.onClosed(closed);
    windows.onAllClosed(allClosed);
    // False means that the window may not close, so the first Alt+F4 asks for a save and leaves
    // the window open.
    const save = vi.fn(async () => false);
    window.holdClose(save);

    press('alt+F4');
    await waitFor(() => expect(save).toHaveBeenCalledTimes(1));
    // The wait begins before the key is pressed, so that a fast reload isn't missed. A reload
    // raises the same prompt as a close, but has to pass without a save.
    const reloaded = (await firstPage()).waitForNavigation();
    press('F5');
    await reloaded;
    expect(save).toHaveBeenCalledTimes(1);

    let saved = (_mayClose: boolean) => {};
    // This save stays pending until saved is called, which leaves time to ask for the close a
    // second time.
    save.mockReturnValue(new Promise((settle) => (saved = settle)));
    press('alt+F4');
    await waitFor(() => expect(save).toHaveBeenCalledTimes(2));
    press('alt+F4');
    // Nothing is expected to happen, so there is no event to wait for. The second request must
    // neither close the window nor start another save, which the final count of 2 confirms: one
    // for the refusal, one for this close.
    await new Promise((settle) => setTimeout(settle, 300));
    expect(closed).not.toHaveBeenCalled();
    saved(true);
    await waitFor(() => expect(allClosed).toHaveBeenCalledTimes(1));
    expect(closed).toHaveBeenCalledTimes(1);
    expect(save).toHaveBeenCalledTimes(2);
    expect(windows.list()).toEqual([]);
  });

  it('tells a browser that has crashed from windows that were closed', async () => {
    const allClosed = vi.fn();
    windows.onAllClosed(allClosed);
    const window = await windows.open({ path: '/' });
    await window.close();
    // The argument tells whether the browser crashed: false after an ordinary close, true after
    // the crash below.
    await waitFor(() => expect(allClosed).toHaveBeenLastCalledWith(false));

    await windows.open({ path: '/' });
    const session = await (await firstPage()).browser().target().createCDPSession();
    // A browser that crashes can't confirm the command, so its failure is expected.
    session.send('Browser.crash').catch(() => {});
    await waitFor(() => expect(allClosed).toHaveBeenLastCalledWith(true));
    // The crashed browser's window must be gone from the list, or the new one wouldn't be first.
    expect(await windows.open({ path: '/' })).toBe(windows.list()[0]);
  });

  it('closes at once when the page dies while its data are being saved', async () => {
    const window = await windows.open({ path: '/' });
    // Never settles, so the window can close only because the page's crash ends the wait.
    const save = vi.fn(() => new Promise<boolean>(() => {}));
    window.holdClose(save);
    press('alt+F4');
    await waitFor(() => expect(save).toHaveBeenCalled());
    const session = await (await firstPage()).createCDPSession();
    session.send('Page.crash').catch(() => {});
    await waitFor(() => expect(windows.list()).toEqual([]));
  });

  it('loads a page that has crashed again, but not one that always crashes', async () => {
    const window = await windows.open({ path: '/' });
    const page = await firstPage();
    const session = await page.createCDPSession();
    const crash = () => {
      // The listener is set before the command, so that the crash can't come first.
      const crashed = new Promise((settle) => page.once('error', settle));
      session.send('Page.crash').catch(() => {});
      return crashed;
    };
    // Two crashes are as many as are followed by a reload within a minute. Waiting for each load
    // makes sure that the next crash hits a living page.
    for (let time = 1; time <= 2; time++) {
      const loaded = new Promise((settle) => page.once('domcontentloaded', settle));
      await crash();
      await loaded;
    }
    const resized = vi.fn();
    window.onResize(resized);
    // Called by hand to show that the function exposed to the page still reaches the listeners
    // after two reloads.
    await page.evaluate('vuzoResized()');
    expect(resized).toHaveBeenCalled();
    const load = vi.fn();
    page.on('domcontentloaded', load);
    // The third crash within the minute: the page stays as it is, and half a second passes in
    // which a reload would show.
    await crash();
    await new Promise((settle) => setTimeout(settle, 500));
    expect(load).not.toHaveBeenCalled();
  });

  it('raises a minimised window, and opens a further one beside it', async () => {
    const window = await windows.open({ path: '/' });
    // Maximised before it is minimised, so that show has to bring back this state and not the
    // normal size.
    await window.setState('maximized');
    await window.setState('minimized');
    const notice = await windows.open({
      html: '<title>Attente</title><p>Un instant',
      width: 480,
      height: 160,
    });
    expect(await notice.bounds()).toMatchObject({ width: 480, height: 160 });
    const resized = vi.fn();
    notice.onResize(resized);
    // Only the width is given; the height has to stay at 160.
    await notice.resize({ width: 600 });
    await waitFor(() =>
      expect(resized).toHaveBeenLastCalledWith(expect.objectContaining({ width: 600, height: 160 })),
    );
    await window.show();
    // The window manager acts in its own time, so state and focus are polled. The active window's
    // name tells this one, "Vuzo", from the notice, "Attente".
    await waitFor(async () => {
      expect(await window.state()).toBe('maximized');
      const active = execFileSync('xdotool', ['getactivewindow', 'getwindowname'], { encoding: 'utf8' });
      expect(active.trim()).toBe('Vuzo');
    });
  });

  it('offers no menu of the browser, which would translate or share the page', async () => {
    await windows.open({ path: '/', width: 700, height: 500, left: 0, top: 0 });
    await (await firstPage()).evaluate(() => {
      // Fills the left half of a window 700 wide: a click at 100 hits the text field, one at 500
      // the bare page.
      document.body.innerHTML =
        '<textarea style="position: fixed; inset: 0; width: 50%; height: 100%"></textarea>';
    });
    // The length of the printed list of window ids, not their number. A menu is a window of its
    // own and makes the list longer.
    const shown = () => execFileSync('xdotool', ['search', '--onlyvisible', '--name', '']).length;
    const rightClick = (x: number) => execFileSync('xdotool', ['mousemove', String(x), '200', 'click', '3']);
    const withoutMenu = shown();
    rightClick(500);
    await new Promise((settle) => setTimeout(settle, 1000));
    expect(shown()).toBe(withoutMenu);
    // That of a text stays: cut, copy, paste.
    rightClick(100);
    await waitFor(() => expect(shown()).toBeGreaterThan(withoutMenu));
    press('Escape');
  });

  it('hands foreign addresses to the default program, and grants what the screens need', async () => {
    await windows.open({ path: '/' });
    const page = await firstPage();
    await page.click('a');
    await page.evaluate(() => {
      const link = document.querySelector('a')!;
      link.target = '_blank';
      link.href = 'mailto:cabinet@example.com';
      link.click();
      window.open('https://example.com/b');
      // Must neither load nor be handed on: the calls below hold four addresses without it, and
      // the page is still at "/".
      location.href = 'file:///etc/passwd';
    });
    // A page within the page escapes our rules for links; its window closes at once.
    await page.evaluate(() => {
      const frame = document.createElement('iframe');
      frame.srcdoc = '<a href="https://example.com/c" target="_blank">c</a>';
      document.body.append(frame);
    });
    const frame = await page.waitForFrame((found) => found.url() === 'about:srcdoc');
    // A real click inside the frame, whose link opens a window for a moment; the wait for a single
    // page below lets it close.
    await (await frame.waitForSelector('a'))!.click();
    await waitFor(() => expect(openAddress).toHaveBeenCalledTimes(4));
    expect(openAddress.mock.calls.flat()).toEqual([
      'https://example.com/a',
      'mailto:cabinet@example.com',
      'https://example.com/b',
      'https://example.com/c',
    ]);
    await waitFor(async () => expect(await pages()).toHaveLength(1));
    expect(new URL(page.url()).pathname).toBe('/');

    const states = await page.evaluate(async () => {
      const allowed = ['microphone', 'camera', 'clipboard-write'];
      const names = [...allowed, 'geolocation', 'notifications', 'display-capture'];
      const asked = names.map((name) => navigator.permissions.query({ name: name as PermissionName }));
      // Keeps the order of names: the three allowed ones are granted, the three after them denied.
      return (await Promise.all(asked)).map((answer) => answer.state);
    });
    expect(states).toEqual(['granted', 'granted', 'granted', 'denied', 'denied', 'denied']);
  });
});
