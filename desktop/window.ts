import type { CDPSession, Dialog, Page } from 'puppeteer-core';
import { BrowserWindow } from './browser-window.ts';
import type { Bounds, DesktopWindow, WindowOptions } from './desktop.ts';
import { prepareDocument } from './in-page.ts';

/** A "beforeunload" prompt within this time of a navigation belongs to that navigation. */
const NAVIGATION = 1000;

/** How often a page that has crashed is loaded again within a minute. */
const MOST_RELOADS = 2;

/** A window that shows pages of the application. */
export class ApplicationWindow extends BrowserWindow implements DesktopWindow {
  readonly #resized: ((bounds: Bounds) => void)[] = [];
  #save: (() => Promise<boolean>) | null = null;
  #endWait: ((mayClose: boolean) => void) | null = null;
  #navigationAsked = Number.NEGATIVE_INFINITY;
  /** When its page has crashed within the last minute. */
  #crashes: number[] = [];
  /** The address that the page had loaded before it became a window. */
  readonly #loaded: string;

  private constructor(
    readonly key: string,
    page: Page,
    session: CDPSession,
  ) {
    super(page, session);
    this.#loaded = page.url();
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
    if (this.#loaded !== address) return this.loadFirst(address, wanted);
    // The first window loads it while the back end starts.
    await this.page.evaluate(prepareDocument, this.key);
    await Promise.all([this.page.evaluate(domContentLoaded), this.place(wanted)]);
  }

  onResize(listener: (bounds: Bounds) => void): void {
    this.#resized.push(listener);
  }

  async print(): Promise<void> {
    const print = { expression: 'print()', userGesture: true };
    await this.session.send('Runtime.evaluate', print, { timeout: 0 });
  }

  holdClose(save: () => Promise<boolean>): void {
    this.#save = save;
  }

  protected override ended(): void {
    this.#endWait?.(false);
    super.ended();
  }

  #listen(): void {
    const { page } = this;
    page.on('error', () => (this.#endWait ? this.#endWait(true) : this.#reloadCrashed()));
    // A dialog that can't be answered has closed with its page.
    page.on('dialog', (dialog) => this.#answerDialog(dialog).catch(() => {}));
    page.on('domcontentloaded', () => {
      this.#navigationAsked = Number.NEGATIVE_INFINITY;
      this.#endWait?.(false);
      // A browser asks before it closes only when the user has touched the page; our gesture counts as one.
      this.session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    });
  }

  /** The browser would leave its own error in the window. A page that crashes each time keeps it. */
  #reloadCrashed(): void {
    const now = performance.now();
    this.#crashes = this.#crashes.filter((at) => now - at < 60_000);
    if (this.#crashes.length >= MOST_RELOADS) return;
    this.#crashes.push(now);
    this.session.send('Page.reload').catch((error) => console.error('could not reload a page:', error));
  }

  async #watchNavigation(): Promise<void> {
    await this.session.send('Page.enable');
    const { frameTree } = await this.session.send('Page.getFrameTree');
    const follow = ({ frameId }: { frameId: string }) => {
      if (frameId === frameTree.frame.id) this.#navigationAsked = performance.now();
    };
    this.session.on('Page.frameRequestedNavigation', follow);
    this.session.on('Page.frameStartedNavigating', follow);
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
}

/** Runs in the page. */
async function domContentLoaded(): Promise<void> {
  if (document.readyState !== 'loading') return;
  await new Promise((settle) => addEventListener('DOMContentLoaded', settle, { once: true }));
}
