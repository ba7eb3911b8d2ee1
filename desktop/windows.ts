import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, Page, Target } from 'puppeteer-core';
import { findBrowser, sandboxArguments } from './browser.ts';
import { BrowserProcess } from './browser-process.ts';
import type {
  Bounds,
  DesktopWindow,
  Shell,
  Site,
  SiteOptions,
  Sites,
  WindowOptions,
  Windows,
} from './desktop.ts';
import { OWN_STORAGE, preparePreferences, quietArguments, removeTextsOfPages } from './profile.ts';
import { applicationIdentity } from './program.ts';
import { BLANK, ORIGIN, type ScreenServer } from './server.ts';
import { SharedBrowser } from './shared-browser.ts';
import { SiteWindow } from './site-window.ts';
import { ApplicationWindow } from './window.ts';

const FIRST_PAGE = `${ORIGIN}/`;

/** The longest that the browser of a crashed start may take to end. */
const LAST_BROWSER_PATIENCE = 20_000;

/** Closing something that has already closed is no error. */
const ignoreGone = () => {};

/** The windows of the application: those of one browser, with a profile of its own in the data folder. */
export class ApplicationWindows implements Windows {
  readonly #open = new Map<string, ApplicationWindow>();
  readonly #allClosed: ((hasCrashed: boolean) => void)[] = [];
  readonly #server: ScreenServer;
  readonly #profile: string;
  readonly #hasDisplay: boolean;
  readonly #openAddress: Shell['openAddress'];
  /** Gives the windows of a browser their place in the taskbar. */
  readonly #identify: (browser: number) => void;
  readonly #browser = new SharedBrowser();
  #process: BrowserProcess | undefined;
  /** The storages of websites that this browser has loaded, and no longer reads from the disk. */
  readonly #siteStorages = new Set<string>();
  /** What becomes of a website's popups, by its page. */
  readonly #popups = new WeakMap<Target, SiteOptions>();
  #started = 0;
  #prepared: Promise<Page> | undefined;

  constructor(
    server: ScreenServer,
    options: {
      dataFolder: string;
      hasDisplay: boolean;
      openAddress: Shell['openAddress'];
      identify?: (browser: number) => void;
    },
  ) {
    this.#server = server;
    this.#profile = join(options.dataFolder, 'windows');
    this.#hasDisplay = options.hasDisplay;
    this.#openAddress = options.openAddress;
    this.#identify = options.identify ?? (() => {});
  }

  /**
   * Starts the browser for the next window early. Its first page loads while the back end still starts, and gets the
   * window's key when it is opened.
   */
  prepare(bounds: Partial<Bounds>): void {
    this.#prepared = this.#newPage(bounds, { address: FIRST_PAGE });
    // The error surfaces when that window is opened.
    this.#prepared.catch(() => {});
  }

  async open(options: WindowOptions): Promise<DesktopWindow> {
    if (!this.#hasDisplay) throw new Error('there is no display to open a window on');
    const page = (await this.#takePrepared()) ?? (await this.#newPage(options));
    const { callers, bridge } = this.#server;
    const key = callers.addWindow();
    const { path, drop } = 'html' in options ? this.#server.holdPage(options.html) : { path: options.path };
    const window = await ApplicationWindow.prepare(key, page, (address) => this.#leave(address));
    this.#open.set(key, window);
    window.onClosed(() => {
      this.#open.delete(key);
      bridge.forget(key);
      drop?.();
      if (this.#open.size === 0) void this.#end(!page.browser().connected);
    });
    try {
      options.opening?.(window);
      await window.load(ORIGIN + path, options);
      if (this.#process?.pid) this.#identify(this.#process.pid);
    } catch (error) {
      await window.close();
      throw error;
    }
    return window;
  }

  /** Websites end with the application's last window, and aren't among its windows. */
  readonly sites: Sites = { open: (options) => this.#openSite(options) };

  async #openSite(options: SiteOptions): Promise<Site> {
    const { storage } = options;
    if (!this.#open.size) throw new Error('a website needs a window of the application');
    if (!/^[\w-]{1,80}$/.test(storage)) throw new Error('a storage can’t have this name');
    const folder = `site-${storage}`;
    if (!this.#siteStorages.has(folder)) preparePreferences(this.#profile, folder);
    this.#siteStorages.add(folder);
    const page = await this.#newPage(options, { storage: folder });
    this.#popups.set(page.target(), options);
    return SiteWindow.open(options, page);
  }

  list(): DesktopWindow[] {
    return [...this.#open.values()];
  }

  onAllClosed(listener: (hasCrashed: boolean) => void): void {
    this.#allClosed.push(listener);
  }

  async close(): Promise<void> {
    this.#allClosed.length = 0;
    await this.#closeBrowser();
  }

  /** Returns null also if the user has closed that page, or its browser has crashed, while the back end started. */
  async #takePrepared(): Promise<Page | null> {
    const coming = this.#prepared;
    this.#prepared = undefined;
    if (!coming) return null;
    const page = await coming;
    if (page.browser().connected && !page.isClosed()) return page;
    await this.#closeBrowser().catch(ignoreGone);
    return null;
  }

  /** Starts the browser, or has the running one open a further window, as a second start of it does. */
  async #newPage(
    options: Partial<Bounds>,
    { address = `${BLANK}?${++this.#started}`, storage = OWN_STORAGE } = {},
  ): Promise<Page> {
    const { isRunning } = this.#browser;
    const browser = await this.#browser.get(() => this.#start(address, options));
    if (isRunning) {
      const profile = [`--user-data-dir=${this.#profile}`, `--profile-directory=${storage}`];
      spawn(findBrowser(), [`--app=${address}`, ...profile, ...quietArguments, ...sandboxArguments], {
        stdio: 'ignore',
      }).on('error', (error) => console.error('could not open a window:', error));
    }
    const target = await browser.waitForTarget((found) => found.url() === address);
    const page = (await target.page())!;
    await page.waitForFrame((frame) => frame.url() === address);
    return page;
  }

  async #start(address: string, { width, height, left, top }: Partial<Bounds>): Promise<Browser> {
    // A start that was killed has left them.
    removeTextsOfPages(this.#profile);
    // On a full disk the browser starts with those that it has.
    try {
      preparePreferences(this.#profile);
    } catch (error) {
      console.error('[vuzo] the windows’ preferences were not written:', error);
    }
    const browser = await this.#launch([
      `--app=${address}`,
      `--user-data-dir=${this.#profile}`,
      // By default the browser takes the storage that was used last, which may be a website's.
      `--profile-directory=${OWN_STORAGE}`,
      `--host-resolver-rules=MAP vuzo.localhost 127.0.0.1:${this.#server.port}`,
      ...(width && height ? [`--window-size=${width},${height}`] : []),
      ...(left !== undefined || top !== undefined ? [`--window-position=${left ?? 0},${top ?? 0}`] : []),
      // Linux takes it for the window's class.
      `--class=${applicationIdentity}`,
      ...quietArguments,
    ]);
    const own = browser.targets();
    browser.on('targetcreated', (target) => own.includes(target) || this.#guard(target));
    const client = await browser.target().createCDPSession();
    const guarded = { url: ORIGIN, httpOnly: true, sameSite: 'Strict' } as const;
    await Promise.all([
      client.send('Storage.setCookies', { cookies: [{ ...this.#server.callers.cookie, ...guarded }] }),
      client.send('Browser.grantPermissions', {
        origin: ORIGIN,
        permissions: ['audioCapture', 'videoCapture', 'clipboardSanitizedWrite'],
      }),
    ]);
    return browser;
  }

  /** The browser of a start that was killed takes the page over while it ends, so that it has to be opened again. */
  async #launch(args: string[]): Promise<Browser> {
    for (const end = Date.now() + LAST_BROWSER_PATIENCE; ; await wait(200)) {
      const started = new BrowserProcess(args);
      this.#process = started;
      try {
        return await started.connect(this.#server.nextPage());
      } catch (error) {
        await started.end();
        if (!started.hasLeft || Date.now() > end) throw error;
      }
    }
  }

  /** Only this toolkit opens windows: one that a page or a key opened closes, and its address goes outside. */
  #guard(target: Target): void {
    const address = target.url();
    if (target.type() !== 'page' || address.startsWith(BLANK)) return;
    const opener = target.opener();
    const website = opener && this.#popups.get(opener);
    if (!website?.takesPopup?.(address)) {
      if (website?.allowsPopups) {
        this.#popups.set(target, website);
        return;
      }
      this.#leave(address);
    }
    target
      .page()
      .then((page) => page?.close())
      .catch(ignoreGone);
  }

  #leave(address: string): void {
    if (!/^(https?|mailto|tel):/.test(address) || address.startsWith(`${ORIGIN}/`)) return;
    this.#openAddress(address).catch((error) => console.error('could not open an address:', error));
  }

  async #closeBrowser(): Promise<void> {
    const ended = this.#process;
    await this.#browser.close();
    await ended?.end();
    // A new window may have started the next one meanwhile.
    if (ended && ended === this.#process) removeTextsOfPages(this.#profile);
  }

  /** `isLost` says that the browser went away while it still had a window. */
  async #end(isLost: boolean): Promise<void> {
    const ended = this.#process;
    // On macOS a browser stays when its last window has gone.
    await this.#closeBrowser().catch(ignoreGone);
    const hasCrashed = isLost && !!ended?.hasCrashed;
    for (const listener of this.#allClosed) listener(hasCrashed);
  }
}
