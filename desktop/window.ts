import { setTimeout as wait } from 'node:timers/promises';
import type { CDPSession, Dialog, Page } from 'puppeteer-core';
import type { Bounds, DesktopWindow, WindowOptions } from './desktop.ts';
import { prepareDocument } from './in-page.ts';

type State = Awaited<ReturnType<DesktopWindow['state']>>;

/** A "beforeunload" prompt within this time of a navigation belongs to that navigation. */
const NAVIGATION = 1000;

export class ApplicationWindow implements DesktopWindow {
  readonly #page: Page;
  readonly #session: CDPSession;
  readonly #resized: ((bounds: Bounds) => void)[] = [];
  readonly #closed: (() => void)[] = [];
  #save: (() => Promise<boolean>) | null = null;
  #endWait: ((mayClose: boolean) => void) | null = null;
  #navigationAsked = Number.NEGATIVE_INFINITY;

  private constructor(
    readonly key: string,
    page: Page,
    session: CDPSession,
  ) {
    this.#page = page;
    this.#session = session;
  }

  /** Sets a new page up as an application window, before it loads anything of ours. */
  static async prepare(
    key: string,
    page: Page,
    openOutside: (address: string) => void,
  ): Promise<ApplicationWindow> {
    const session = await page.createCDPSession();
    const window = new ApplicationWindow(key, page, session);
    window.#listen();
    await Promise.all([
      window.#watchNavigation(),
      page.exposeFunction('vuzoOpenOutside', openOutside),
      page.exposeFunction('vuzoResized', () => window.#emitResized()),
      page.evaluateOnNewDocument(prepareDocument, key),
    ]);
    return window;
  }

  async load(address: string, wanted: WindowOptions): Promise<void> {
    // Read from the blank page, before it navigates away. On a busy computer its own loading can cut the first try.
    const screen = await this.#page.evaluate(screenSize).catch(() => this.#page.evaluate(screenSize));
    const placed = this.#place(wanted, screen);
    await this.#page.goto(address, { waitUntil: 'domcontentloaded' });
    // Keep the blank page out of the history.
    await Promise.all([placed, this.#session.send('Page.resetNavigationHistory')]);
  }

  async bounds(): Promise<Bounds> {
    const { width = 0, height = 0, left, top } = (await this.#window()).bounds;
    return { width, height, left, top };
  }

  async resize(bounds: Partial<Bounds>): Promise<void> {
    await this.setState('normal');
    await this.#setBounds(bounds);
  }

  onResize(listener: (bounds: Bounds) => void): void {
    this.#resized.push(listener);
  }

  async state(): Promise<State> {
    return (await this.#window()).bounds.windowState ?? 'normal';
  }

  async setState(state: State): Promise<void> {
    const before = await this.state();
    if (before === state) return;
    // The browser wants a window restored before it changes a minimised or a full one otherwise.
    const isRestored = before === 'normal' || (before === 'maximized' && state !== 'normal');
    if (!isRestored) await this.#change('normal');
    if (state !== 'normal') await this.#change(state);
  }

  /** The window manager applies changes asynchronously, and mixes up those that arrive meanwhile. */
  async #change(state: State): Promise<void> {
    const before = await this.state();
    if (before === state) return;
    await this.#setBounds({ windowState: state });
    for (let tries = 0; tries < 40 && (await this.state()) === before; tries++) await wait(25);
  }

  async show(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal');
    await this.#page.bringToFront();
  }

  async print(): Promise<void> {
    const print = { expression: 'print()', userGesture: true };
    await this.#session.send('Runtime.evaluate', print, { timeout: 0 });
  }

  holdClose(save: () => Promise<boolean>): void {
    this.#save = save;
  }

  async close(): Promise<void> {
    if (!this.#page.isClosed()) await this.#page.close();
  }

  onClosed(listener: () => void): void {
    this.#closed.push(listener);
  }

  #ended(): void {
    this.#endWait?.(false);
    for (const listener of this.#closed.splice(0)) listener();
  }

  #listen(): void {
    const page = this.#page;
    page.once('close', () => this.#ended());
    page.browser().once('disconnected', () => this.#ended());
    page.on('error', () => this.#endWait?.(true));
    // A dialog that can't be answered has closed with its page.
    page.on('dialog', (dialog) => this.#answerDialog(dialog).catch(() => {}));
    page.on('domcontentloaded', () => {
      this.#navigationAsked = Number.NEGATIVE_INFINITY;
      this.#endWait?.(false);
      // A browser asks before it closes only when the user has touched the page; our gesture counts as one.
      this.#session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    });
  }

  async #watchNavigation(): Promise<void> {
    await this.#session.send('Page.enable');
    const { frameTree } = await this.#session.send('Page.getFrameTree');
    const follow = ({ frameId }: { frameId: string }) => {
      if (frameId === frameTree.frame.id) this.#navigationAsked = performance.now();
    };
    this.#session.on('Page.frameRequestedNavigation', follow);
    this.#session.on('Page.frameStartedNavigating', follow);
  }

  async #answerDialog(dialog: Dialog): Promise<void> {
    // The browser itself shows a page's other dialogs.
    if (dialog.type() !== 'beforeunload') return;
    const isNavigation = performance.now() - this.#navigationAsked < NAVIGATION;
    this.#navigationAsked = Number.NEGATIVE_INFINITY;
    if (isNavigation || !this.#save) return dialog.accept();
    await dialog.dismiss();
    if (!this.#endWait) await this.#saveAndClose(this.#save);
  }

  async #saveAndClose(save: () => Promise<boolean>): Promise<void> {
    const ended = new Promise<boolean>((settle) => {
      this.#endWait = settle;
    });
    const mayClose = await Promise.race([ended, save().catch(() => true)]);
    this.#endWait = null;
    if (mayClose) await this.close();
  }

  async #emitResized(): Promise<void> {
    const bounds = await this.bounds();
    for (const listener of this.#resized) listener(bounds);
  }

  /** Places the window at the wanted position or centred, and never larger than the screen. */
  async #place(wanted: WindowOptions, screen: ReturnType<typeof screenSize>): Promise<void> {
    // The user has already minimised or maximised it.
    if ((await this.state()) !== 'normal') return;
    const before = await this.bounds();
    const width = Math.min(wanted.width ?? before.width, screen.width);
    const height = Math.min(wanted.height ?? before.height, screen.height);
    const isPlaced = wanted.left !== undefined || wanted.top !== undefined;
    const { left = 0, top = 0 } = isPlaced
      ? wanted
      : { left: Math.round((screen.width - width) / 2), top: Math.round((screen.height - height) / 2) };
    await this.#setBounds({ width, height, left, top });
  }

  async #window() {
    return this.#session.send('Browser.getWindowForTarget');
  }

  async #setBounds(bounds: Partial<Bounds> & { windowState?: State }): Promise<void> {
    const { windowId } = await this.#window();
    await this.#session.send('Browser.setWindowBounds', { windowId, bounds });
  }
}

/** Runs in the page. */
const screenSize = () => ({ width: window.screen.availWidth, height: window.screen.availHeight });
