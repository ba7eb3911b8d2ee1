import { spawn } from 'node:child_process';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page, type Target } from 'puppeteer-core';
import { findBrowser, sandboxArguments } from './browser.ts';
import type { DesktopWindow, Shell, WindowOptions, Windows } from './desktop.ts';
import { preparePreferences, quietArguments } from './profile.ts';
import { ORIGIN, type ScreenServer } from './server.ts';
import { ApplicationWindow } from './window.ts';

/** The windows of the application: those of one browser, with a profile of its own in the data folder. */
export class ApplicationWindows implements Windows {
  readonly #open = new Map<string, ApplicationWindow>();
  readonly #allClosed: (() => void)[] = [];
  readonly #server: ScreenServer;
  readonly #profile: string;
  readonly #openAddress: Shell['openAddress'];
  #browser: Promise<Browser> | null = null;
  #started = 0;

  constructor(server: ScreenServer, dataFolder: string, openAddress: Shell['openAddress']) {
    this.#server = server;
    this.#profile = join(dataFolder, 'windows');
    this.#openAddress = openAddress;
  }

  async open(options: WindowOptions): Promise<DesktopWindow> {
    const page = await this.#newPage(options);
    const { callers, bridge } = this.#server;
    const key = callers.addWindow();
    const { path, drop } = 'html' in options ? this.#server.holdPage(options.html) : { path: options.path };
    const window = await ApplicationWindow.prepare(key, page, (address) => this.#leave(address));
    this.#open.set(key, window);
    window.onClosed(() => {
      this.#open.delete(key);
      bridge.forget(key);
      drop?.();
      if (this.#open.size === 0) void this.#end();
    });
    if ('path' in options) await window.letIn(callers.cookie);
    await window.load(ORIGIN + path, options);
    return window;
  }

  list(): DesktopWindow[] {
    return [...this.#open.values()];
  }

  onAllClosed(listener: () => void): void {
    this.#allClosed.push(listener);
  }

  async close(): Promise<void> {
    this.#allClosed.length = 0;
    await (await this.#browser)?.close();
  }

  /** Starts the browser, or has the running one open a further window, as a second start of it does. */
  async #newPage(options: WindowOptions): Promise<Page> {
    const address = `${ORIGIN}/blank?${++this.#started}`;
    const isRunning = this.#browser !== null;
    this.#browser ??= this.#start(address, options);
    const browser = await this.#browser;
    if (isRunning) {
      spawn(findBrowser(), [`--user-data-dir=${this.#profile}`, `--app=${address}`, ...sandboxArguments], {
        stdio: 'ignore',
      });
    }
    const target = await browser.waitForTarget((found) => found.url() === address);
    return (await target.page())!;
  }

  async #start(address: string, { width, height, left, top }: WindowOptions): Promise<Browser> {
    await preparePreferences(this.#profile);
    const browser = await puppeteer.launch({
      executablePath: findBrowser(),
      pipe: true,
      headless: false,
      defaultViewport: null,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      ignoreDefaultArgs: true,
      args: [
        `--app=${address}`,
        `--user-data-dir=${this.#profile}`,
        `--host-resolver-rules=MAP vuzo.localhost 127.0.0.1:${this.#server.port}`,
        ...(width && height ? [`--window-size=${width},${height}`] : []),
        ...(left !== undefined || top !== undefined ? [`--window-position=${left ?? 0},${top ?? 0}`] : []),
        ...quietArguments,
        ...sandboxArguments,
      ],
    });
    browser.on('targetcreated', (target) => void this.#guard(target));
    browser.on('disconnected', () => {
      this.#browser = null;
      for (const window of this.#open.values()) window.ended();
    });
    const client = await browser.target().createCDPSession();
    await client.send('Browser.grantPermissions', {
      origin: ORIGIN,
      permissions: ['audioCapture', 'videoCapture', 'displayCapture', 'clipboardSanitizedWrite'],
    });
    return browser;
  }

  /** Only this toolkit opens windows: one that a page or a key opened closes, and its address goes outside. */
  async #guard(target: Target): Promise<void> {
    const address = target.url();
    if (target.type() !== 'page' || address.startsWith(`${ORIGIN}/blank?`)) return;
    await (await target.page())?.close();
    this.#leave(address);
  }

  #leave(address: string): void {
    if (!/^(https?|mailto|tel):/.test(address) || address.startsWith(`${ORIGIN}/`)) return;
    this.#openAddress(address).catch((error) => console.error('could not open an address:', error));
  }

  /** On macOS a browser stays when its last window has gone. */
  async #end(): Promise<void> {
    const browser = await this.#browser;
    this.#browser = null;
    await browser?.close();
    for (const listener of this.#allClosed) listener();
  }
}
