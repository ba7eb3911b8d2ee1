import { once } from 'node:events';
import type { Browser, CDPSession, Page } from 'puppeteer-core';
import { BrowserWindow } from './browser-window.ts';
import type { Bounds, RemoteInput, SharingOptions, SharingPage, SharingPages } from './desktop.ts';
import { quietArguments } from './profile.ts';
import { BLANK, ORIGIN, type ScreenServer } from './server.ts';
import { launchBrowser } from './shared-browser.ts';

declare global {
  interface Window {
    /** Lets a page that shares the screen do, for a moment, what browsers allow only after a click. */
    vuzoActivate(): Promise<void>;
    /** Places the small window that such a page has opened above all others. */
    vuzoPlaceOnTop(bounds: Bounds): Promise<void>;
  }
}

/**
 * Browsers of their own, since one that shares the screen without a question does so for all of its pages. Each has one
 * page. That is minimised: browsers capture nothing for a hidden one, and keep a window on top only for a minimised one.
 */
export class SharingBrowsers implements SharingPages {
  readonly #server: ScreenServer;
  readonly #input: RemoteInput;
  readonly #hasDisplay: boolean;
  readonly #open = new Set<Browser>();

  constructor(server: ScreenServer, input: RemoteInput, hasDisplay: boolean) {
    this.#server = server;
    this.#input = input;
    this.#hasDisplay = hasDisplay;
  }

  async open({ path, opening }: SharingOptions): Promise<SharingPage> {
    if (!this.#hasDisplay) throw new Error('there is no display to share');
    const { number } = await this.#input.primaryScreen();

    const browser = await this.#launch(number === null ? 'Entire screen' : `Screen ${number}`);
    this.#open.add(browser);
    browser.once('disconnected', () => this.#open.delete(browser));
    try {
      const page = (await (await browser.waitForTarget((target) => target.url() === BLANK)).page())!;
      const session = await page.createCDPSession();
      const key = this.#server.callers.addWindow();
      const shared = new SharingWindow(key, page, session);
      shared.onClosed(() => this.#server.bridge.forget(key));
      await shared.prepare();
      opening?.(shared);
      await page.goto(ORIGIN + path, { waitUntil: 'domcontentloaded' });

      return shared;
    } catch (error) {
      await end(browser);
      throw error;
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#open].map(end));
  }

  async #launch(screen: string): Promise<Browser> {
    const browser = await launchBrowser({
      headless: false,
      defaultViewport: null,
      ignoreDefaultArgs: true,
      // The names of the screens follow the browser's language.
      env: { ...process.env, LANGUAGE: 'en' },
      args: [
        `--app=${BLANK}`,
        `--host-resolver-rules=MAP vuzo.localhost 127.0.0.1:${this.#server.port}`,
        '--lang=en-US',
        `--auto-select-desktop-capture-source=${screen}`,
        '--disable-background-timer-throttling',
        '--disable-renderer-backgrounding',
        '--window-size=360,160',
        ...quietArguments,
      ],
    });
    const client = await browser.target().createCDPSession();
    const cookie = {
      ...this.#server.callers.cookie,
      url: ORIGIN,
      httpOnly: true,
      sameSite: 'Strict',
    } as const;
    await Promise.all([
      client.send('Storage.setCookies', { cookies: [cookie] }),
      client.send('Browser.grantPermissions', { origin: ORIGIN, permissions: ['displayCapture'] }),
    ]);
    return browser;
  }
}

class SharingWindow extends BrowserWindow implements SharingPage {
  readonly key: string;

  constructor(key: string, page: Page, session: CDPSession) {
    super(page, session);
    this.key = key;
    // A page that has crashed shows nothing any more.
    page.once('error', () => void this.close());
    // On macOS a browser stays when its last window has gone.
    page.once('close', () => void this.close());
  }

  async prepare(): Promise<void> {
    // The window manager takes its time.
    void this.setState('minimized').catch(() => {});
    await Promise.all([
      this.page.exposeFunction('vuzoActivate', () => this.#activate()),
      this.page.exposeFunction('vuzoPlaceOnTop', (bounds: Bounds) => this.#placeOnTop(bounds)),
      this.page.evaluateOnNewDocument(keepKey, this.key),
    ]);
  }

  /** Nothing that the page does can delay it. */
  override close(): Promise<void> {
    return end(this.page.browser());
  }

  async #activate(): Promise<void> {
    await this.session.send('Runtime.evaluate', { expression: '0', userGesture: true });
  }

  async #placeOnTop(bounds: Bounds): Promise<void> {
    const browser = this.page.browser();
    const onTop = await browser.waitForTarget((target) => target.opener() === this.page.target());
    const session = await onTop.createCDPSession();
    const { windowId } = await session.send('Browser.getWindowForTarget');
    await session.send('Browser.setWindowBounds', { windowId, bounds });
    await session.detach();
  }
}

async function end(browser: Browser): Promise<void> {
  const running = browser.process();
  if (running?.exitCode !== null || running.signalCode !== null) return;
  const ended = once(running, 'exit');
  running.kill('SIGKILL');
  await ended;
}

/** Runs in every document of the page. */
function keepKey(key: string): void {
  if (window === top && location.protocol === 'http:') sessionStorage.setItem('vuzo-window', key);
}
