import { setTimeout as wait } from 'node:timers/promises';
import type { CDPSession, Page } from 'puppeteer-core';
import type { Bounds, PlacedWindow } from './desktop.ts';

type State = Awaited<ReturnType<PlacedWindow['state']>>;

/** A window of the browser: its place on the screen, and its end. */
export class BrowserWindow implements PlacedWindow {
  readonly page: Page;
  readonly session: CDPSession;
  readonly #closed: (() => void)[] = [];

  constructor(page: Page, session: CDPSession) {
    this.page = page;
    this.session = session;
    page.once('close', () => this.ended());
    page.browser().once('disconnected', () => this.ended());
  }

  async bounds(): Promise<Bounds> {
    const { width = 0, height = 0, left, top } = (await this.#window()).bounds;
    return { width, height, left, top };
  }

  async resize(bounds: Partial<Bounds>): Promise<void> {
    await this.setState('normal');
    await this.#setBounds(bounds);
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

  async show(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal');
    await this.page.bringToFront();
  }

  async close(): Promise<void> {
    if (!this.page.isClosed()) await this.page.close();
  }

  onClosed(listener: () => void): void {
    this.#closed.push(listener);
  }

  protected ended(): void {
    for (const listener of this.#closed.splice(0)) listener();
  }

  /** Loads the first page, placed as wanted, and keeps the blank one out of the history. */
  protected async loadFirst(address: string, wanted: Partial<Bounds>): Promise<void> {
    // Read from the blank page, before it navigates away.
    const placed = this.#place(wanted, await this.page.evaluate(screenSize));
    await this.page.goto(address, { waitUntil: 'domcontentloaded' });
    await Promise.all([placed, this.session.send('Page.resetNavigationHistory')]);
  }

  /** Places a window whose page has loaded already. */
  protected async place(wanted: Partial<Bounds>): Promise<void> {
    await this.#place(wanted, await this.page.evaluate(screenSize));
  }

  /** The window manager applies changes asynchronously, and mixes up those that arrive meanwhile. */
  async #change(state: State): Promise<void> {
    const before = await this.state();
    if (before === state) return;
    await this.#setBounds({ windowState: state });
    for (let tries = 0; tries < 40 && (await this.state()) === before; tries++) await wait(25);
  }

  /** Places the window at the wanted position or centred, and never larger than the screen. */
  async #place(wanted: Partial<Bounds>, screen: ReturnType<typeof screenSize>): Promise<void> {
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
    return this.session.send('Browser.getWindowForTarget');
  }

  async #setBounds(bounds: Partial<Bounds> & { windowState?: State }): Promise<void> {
    const { windowId } = await this.#window();
    await this.session.send('Browser.setWindowBounds', { windowId, bounds });
  }
}

/** Runs in the page. */
const screenSize = () => ({ width: window.screen.availWidth, height: window.screen.availHeight });
