/*
 * Shows a website in a browser page and lets pages of listed origins call functions of the
 * application. open creates the window and waits for #prepare, which registers its listeners
 * before it enables the browser events that feed them, and only then loads the first address. A
 * call goes from startPage through a binding named after the channel to #answer, provided that its
 * scripting context is in #trusted, and the result is evaluated in that same context to settle the
 * promise there. Zoom and start script are kept here, since each new document begins without them.
 */
import { randomUUID } from 'node:crypto';
import type { CDPSession, Page } from 'puppeteer-core';
import { BrowserWindow } from './browser-window.ts';
import type { Site, SiteCookie, SiteOptions } from './desktop.ts';
import { ORIGIN } from './server.ts';

/**
 * The JSON that startPage sends. Ids count from 1 anew in each document, so one has a meaning only
 * together with the context that asked.
 */
interface PageCall {
  id: number;
  name: string;
  values: unknown[];
}

/** Somebody else's website. What it may ask of us is checked here, by its frame and its origin. */
export class SiteWindow extends BrowserWindow implements Site {
  readonly #options: SiteOptions;
  /** The name of the function through which our script asks, and gets its answers. It can't be guessed. */
  readonly #channel = `vuzo${randomUUID().replaceAll('-', '')}`;
  /** The scripting contexts of the site's own pages; those of the pages that they embed are left out. */
  readonly #trusted = new Set<number>();
  /**
   * Set before Runtime.enable, which reports the contexts that already exist; each is compared
   * with this id, so a later assignment would leave them out of #trusted.
   */
  #mainFrame = '';
  #startScript: string | undefined;
  #zoom = 100;

  private constructor(options: SiteOptions, page: Page, session: CDPSession) {
    super(page, session);
    this.#options = options;
    this.#zoom = options.zoom ?? 100;
  }

  static async open(options: SiteOptions, page: Page): Promise<SiteWindow> {
    const site = new SiteWindow(options, page, await page.createCDPSession());
    await site.#prepare();
    // A page that can't be loaded is the user's to see, and to try again.
    await site.loadFirst(options.address, options).catch((error) => {
      if (page.isClosed()) throw error;
    });
    return site;
  }

  address(): string {
    return this.page.url();
  }

  /**
   * The origin is checked within the same evaluation as the expression; a check made from here
   * could be outdated by a navigation in between. The expression is inserted as source, so values
   * in it have to go through JSON.stringify. A promise is awaited.
   */
  async run<Answer>(expression: string): Promise<Answer> {
    return (await this.page.evaluate(
      `(async () => { if (!${this.#isOwnPage}) throw new Error('another site'); return (${expression}); })()`,
    )) as Answer;
  }

  /**
   * Takes effect with the next document; the one on show keeps its data until a reload.
   */
  async startWith(data: unknown): Promise<void> {
    const { start, origins } = this.#options;
    if (!start) return;
    const before = this.#startScript;
    // A function can't be sent, only its text, so the arguments are written out as literals: data
    // of { token: 'x' } appears in the call as {"token":"x"}. The start script goes in unquoted,
    // because it is itself a function expression.
    const source = `(${startPage})(${[origins, this.#channel, data ?? null].map((value) => JSON.stringify(value)).join(', ')}, ${start.script})`;
    const { identifier } = await this.session.send('Page.addScriptToEvaluateOnNewDocument', { source });
    this.#startScript = identifier;
    // The earlier script goes last, so a document created between the two commands isn't left
    // without one.
    if (before) await this.session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: before });
  }

  async setCookies(cookies: readonly SiteCookie[]): Promise<void> {
    for (const { url, name, value } of cookies) {
      if (value === null) await this.session.send('Network.deleteCookies', { url, name });
      else {
        const secure = url.startsWith('https:');
        await this.session.send('Network.setCookie', { url, name, value, secure });
      }
    }
  }

  async cookie(url: string, name: string): Promise<string | null> {
    const { cookies } = await this.session.send('Network.getCookies', { urls: [url] });
    return cookies.find((each) => each.name === name)?.value ?? null;
  }

  /**
   * Stored before it is tried: run rejects on another site's page, but #ready still applies the
   * value to later pages. 125 becomes the style "1.25".
   */
  async zoom(percent: number): Promise<void> {
    this.#zoom = percent;
    await this.run(`document.documentElement.style.zoom = ${JSON.stringify(String(percent / 100))}`);
  }

  /**
   * The sheet belongs to the current document and is gone after a navigation or reload.
   */
  async style(css: string): Promise<void> {
    // Unlike an element, a sheet of this kind isn't subject to the page's own policy.
    await this.run(`(() => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(css)});
      document.adoptedStyleSheets.push(sheet);
    })()`);
  }

  async goTo(address: string): Promise<void> {
    await this.page.goto(address, { waitUntil: 'domcontentloaded' });
  }

  async reload(): Promise<void> {
    await this.page.reload({ waitUntil: 'domcontentloaded' });
  }

  get #isOwnPage(): string {
    return `${JSON.stringify(this.#options.origins)}.includes(location.origin)`;
  }

  async #prepare(): Promise<void> {
    const { page, session } = this;
    const { title, cookies, start } = this.#options;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
      // Isolated worlds share the frame and aren't the page's own scripts; isDefault leaves them
      // out.
      const isOwn = this.#options.origins.includes(context.origin);
      if (isDefault && isOwn && frameId === this.#mainFrame) this.#trusted.add(context.id);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#trusted.delete(executionContextId),
    );
    session.on('Runtime.executionContextsCleared', () => this.#trusted.clear());
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === this.#channel && this.#trusted.has(executionContextId))
        void this.#answer(JSON.parse(payload), executionContextId);
    });
    session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      // The slash after ORIGIN keeps a longer host or port that begins alike from matching. Our
      // own server is barred to embedded frames too, while blocks is asked about the main frame
      // only.
      const isBlocked =
        request.url.startsWith(`${ORIGIN}/`) ||
        (frameId === this.#mainFrame && this.#options.blocks?.(request.url));
      // The page stays for an answer without content; an error would take its place.
      const settled = isBlocked
        ? session.send('Fetch.fulfillRequest', { requestId, responseCode: 204 })
        : session.send('Fetch.continueRequest', { requestId });
      settled.catch(() => {});
    });
    page.on('domcontentloaded', () => void this.#ready());
    // A failure is reported by request id alone. Keeping the id of the main frame's latest
    // document tells its failure from that of an image, an embedded page or a navigation since
    // replaced.
    let loading = '';
    session.on('Network.requestWillBeSent', ({ requestId, type, frameId }) => {
      if (type === 'Document' && frameId === this.#mainFrame) loading = requestId;
    });
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (requestId === loading && !/ABORTED|BLOCKED_BY_CLIENT/.test(errorText))
        this.#options.onFailed?.(errorText);
    });

    await session.send('Page.enable');
    this.#mainFrame = (await session.send('Page.getFrameTree')).frameTree.frame.id;
    await session.send('Runtime.enable');
    if (start) await session.send('Runtime.addBinding', { name: this.#channel });
    await Promise.all([
      this.startWith(start?.data),
      cookies && this.setCookies(cookies),
      title && page.evaluateOnNewDocument(keepTitle, title),
      this.#options.onFailed && session.send('Network.enable'),
      session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      // Without it, the timers of a covered window all but stop.
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    ]);
  }

  async #ready(): Promise<void> {
    // The page may have gone on already, or belong to another site.
    if (this.#zoom !== 100) await this.zoom(this.#zoom).catch(() => {});
    try {
      await this.#options.onPage?.(this, this.address());
    } catch (error) {
      if (!this.page.isClosed()) console.error('[vuzo] a website’s page could not be prepared:', error);
    }
  }

  /**
   * Replies even when the call fails or its name is unknown, since a promise in the page waits for
   * it. Object.hasOwn keeps inherited names such as toString from being called.
   */
  async #answer({ id, name, values }: PageCall, contextId: number): Promise<void> {
    const { calls = {} } = this.#options.start!;
    let answer: unknown = null;
    let isAnswered = false;
    try {
      if (Object.hasOwn(calls, name)) {
        answer = (await calls[name]!(...values)) ?? null;
        isAnswered = true;
      }
    } catch (error) {
      console.error('[vuzo] a website’s request failed:', name, (error as Error).message);
    }
    // If the first call is double(21), this ends in answer(1, true, 42).
    const expression = `globalThis.${this.#channel}.answer(${id}, ${isAnswered}, ${JSON.stringify(answer)})`;
    // The page may have gone meanwhile.
    await this.session.send('Runtime.evaluate', { expression, contextId }).catch(() => {});
  }
}

/** Runs in every document of the site, before its own scripts. It can't use anything outside itself. */
function startPage(
  origins: readonly string[],
  channel: string,
  data: unknown,
  start: (data: unknown, call: (name: string, ...values: unknown[]) => Promise<unknown>) => void,
): void {
  const ask = (globalThis as unknown as Record<string, (payload: string) => void>)[channel]!;
  // The browser runs this script in embedded frames and on other sites as well, so start is
  // reached only past this check.
  if (window !== top || !origins.includes(location.origin)) return;
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let last = 0;
  Object.assign(ask, {
    answer(id: number, isAnswered: boolean, value: unknown) {
      const answered = waiting.get(id);
      waiting.delete(id);
      if (isAnswered) answered?.resolve(value);
      else answered?.reject(new Error('refused'));
    },
  });
  start(data, (name, ...values) => {
    const answer = Promise.withResolvers<unknown>();
    // Registered before the request leaves, so that an answer always finds its promise.
    waiting.set(++last, answer);
    ask(JSON.stringify({ id: last, name, values }));
    return answer.promise;
  });
}

/** Runs in every document of the site. */
function keepTitle(title: string): void {
  if (window !== top) return;
  const put = () => {
    // Setting the title wakes the observer again; this check ends the loop. "Site" becomes "Marie
    // Weber · Site", and an empty title becomes the prefix alone.
    if (!document.title.startsWith(title))
      document.title = [title, document.title].filter(Boolean).join(' · ');
  };
  addEventListener('DOMContentLoaded', () => {
    put();
    new MutationObserver(put).observe(document.head, { subtree: true, childList: true, characterData: true });
  });
}
