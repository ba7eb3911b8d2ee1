import type { CDPSession, Page } from 'puppeteer-core';
import type { HiddenPages, ImageOptions, PageSize, PdfOptions } from './desktop.ts';
import { BLANK } from './server.ts';
import { launchBrowser, SharedBrowser } from './shared-browser.ts';

/** The size of the page pool. Further calls wait for a free page. */
const PAGES = 4;
const MILLIMETRES_PER_INCH = 25.4;
const SIZES = { A4: { width: 210, height: 297 }, A5: { width: 148, height: 210 } };

const VIEWPORT = { width: 810, height: 1146 };

interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface HiddenPage {
  page: Page;
  session: CDPSession;
  /** Rejects if the page's process crashes, which its pending calls would never report. */
  crash: Promise<never>;
}

/** Renders documents in a headless browser, which starts on first use and is reused. */
export class HiddenBrowser implements HiddenPages {
  readonly #port: number;
  readonly #waiting: (() => void)[] = [];
  readonly #browser = new SharedBrowser();
  #idle: HiddenPage[] = [];
  #busy = 0;

  constructor(port: number) {
    this.#port = port;
  }

  prepare(): void {
    if (!this.#idle.length && !this.#busy) this.evaluate('<p>-</p>', '1').catch(() => {});
  }

  pdf(html: string, options: PdfOptions = {}): Promise<Uint8Array> {
    return this.#withPage(html, async ({ session }) => {
      const { width, height } = sizeOf(options.page);
      const margin = (options.margin ?? 0) / MILLIMETRES_PER_INCH;
      const { data } = await session.send('Page.printToPDF', {
        landscape: options.landscape,
        paperWidth: width / MILLIMETRES_PER_INCH,
        paperHeight: height / MILLIMETRES_PER_INCH,
        marginTop: margin,
        marginBottom: margin,
        marginLeft: margin,
        marginRight: margin,
        displayHeaderFooter: Boolean(options.header || options.footer),
        headerTemplate: options.header || '<span></span>',
        footerTemplate: options.footer || '<span></span>',
        printBackground: true,
        preferCSSPageSize: true,
        generateTaggedPDF: false,
      });
      return Buffer.from(data, 'base64');
    });
  }

  images(html: string, options: ImageOptions = {}): Promise<Uint8Array[]> {
    const { width = VIEWPORT.width, scale = 1, selector, pageHeight, most } = options;
    return this.#withPage(html, async ({ page, session }) => {
      await page.setViewport({ ...VIEWPORT, width });
      const areas = selector
        ? await page.evaluate(areasOf, selector)
        : pagesOf(width, await page.evaluate(contentHeight), pageHeight).slice(0, most);
      const images: Uint8Array[] = [];
      for (const area of areas) {
        const clip = { ...area, scale };
        const { data } = await session.send('Page.captureScreenshot', { clip, captureBeyondViewport: true });
        images.push(Buffer.from(data, 'base64'));
      }
      await page.setViewport(VIEWPORT);
      return images;
    });
  }

  evaluate<Answer>(html: string, expression: string): Promise<Answer> {
    return this.#withPage(html, async ({ page }) => (await page.evaluate(expression)) as Answer);
  }

  close(): Promise<void> {
    return this.#browser.close();
  }

  async #withPage<Answer>(html: string, use: (hidden: HiddenPage) => Promise<Answer>): Promise<Answer> {
    if (this.#busy < PAGES) this.#busy++;
    else await new Promise<void>((resume) => this.#waiting.push(resume));
    let hidden: HiddenPage | undefined;
    try {
      this.#idle = this.#idle.filter(({ page }) => page.browser().connected);
      hidden = this.#idle.pop() ?? (await this.#newPage());
      const answer = await Promise.race([hidden.crash, show(hidden.page, html).then(() => use(hidden!))]);
      this.#idle.push(hidden);
      return answer;
    } catch (error) {
      hidden?.page.close().catch(() => {});
      throw new Error(`A document could not be laid out: ${(error as Error).message}`, { cause: error });
    } finally {
      const resume = this.#waiting.shift();
      if (resume) resume();
      else this.#busy--;
    }
  }

  async #newPage(): Promise<HiddenPage> {
    const rules = `MAP vuzo.localhost 127.0.0.1:${this.#port}, MAP * ~NOTFOUND`;
    const args = [`--host-resolver-rules=${rules}`, '--disable-gpu'];
    const browser = await this.#browser.get(() => launchBrowser({ args }));
    // A tab behind another one paints nothing, so each page has a window to itself.
    const page = await browser.newPage({ type: 'window' });
    const crash = new Promise<never>((_, fail) => {
      page.once('error', fail);
    });
    crash.catch(() => {
      this.#idle = this.#idle.filter((hidden) => hidden.page !== page);
    });
    await Promise.all([
      page.setJavaScriptEnabled(false),
      page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: 'light' }]),
      page.setViewport(VIEWPORT),
    ]);
    // The security policy of this address applies to every document that is written into the page later.
    await page.goto(BLANK);
    return { page, session: await page.createCDPSession(), crash };
  }
}

async function show(page: Page, html: string): Promise<void> {
  await page.setContent(html);
  const isEmpty = await page.evaluate(async () => {
    await document.fonts.ready;
    return !document.body?.firstElementChild && !document.body?.textContent.trim();
  });
  if (isEmpty) throw new Error('it is empty');
}

function sizeOf(page: PageSize | 'A4' | 'A5' = 'A4'): PageSize {
  return typeof page === 'string' ? SIZES[page] : page;
}

/** Runs in the page: returns the bounds of the elements that match a selector. */
function areasOf(selector: string): Area[] {
  return [...document.querySelectorAll(selector)].map((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return { x: x + scrollX, y: y + scrollY, width, height };
  });
}

/** Runs in the page: returns the height of the visible content, whatever height the document reports. */
function contentHeight(): number {
  for (const { style } of [document.documentElement, document.body]) {
    style.height = 'auto';
    style.minHeight = '0';
    style.maxHeight = 'none';
  }
  const bottoms = [...document.body.querySelectorAll('*')].map((element) => {
    const { position, visibility } = getComputedStyle(element);
    const { width, height, bottom } = element.getBoundingClientRect();
    return position === 'fixed' || visibility === 'hidden' || !width || !height ? 0 : bottom + scrollY;
  });
  return Math.ceil(bottoms.reduce((lowest, bottom) => Math.max(lowest, bottom), 0));
}

function pagesOf(width: number, height: number, pageHeight = Math.max(height, 1)): Area[] {
  const count = Math.max(1, Math.ceil(height / pageHeight));
  return Array.from({ length: count }, (_, page) => ({
    x: 0,
    y: page * pageHeight,
    width,
    height: pageHeight,
  }));
}
