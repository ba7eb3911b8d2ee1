/*
 * Builds the web demo, embeds it in a host page from another local address, and steers it mostly
 * by messages, as a site that shows it around would. A message goes out through send, the script
 * in the host page gathers the answers in a list, and heard takes them out of it. Each test gets a
 * new page and begins once the demo has said that its search is loaded. The browser, both servers
 * and the lists of faults and of hosts asked are shared, so an error in one test also fails a
 * later one that checks the faults.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import puppeteer, { type Browser, type Frame, type JSHandle, type Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';

const top = join(import.meta.dirname, '..');
const servers: Server[] = [];
const faults: unknown[] = [];
const asked = new Set<string>();
let browser: Browser;
let host: string;
let page: Page;
let demo: Frame;

beforeAll(async () => {
  // The call blocks until the build has ended. If it fails, the next line shows what the build
  // wrote to its error output.
  const built = spawnSync(process.execPath, [join(top, 'tools', 'web-demo.mjs')], { encoding: 'utf8' });
  expect(built.status, built.stderr).toBe(0);
  // The demo is served first, because the host page needs its address. Two ports make two origins,
  // so the frame is a stranger to the page around it.
  const address = await serve(staticFiles(join(top, 'dist', 'web-demo')));
  host = await serve((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html>
      <iframe src="${address}" style="position: fixed; inset: 0; width: 100%; height: 100%; border: 0"></iframe>
      <script>heard = []; onmessage = ({ data }) => heard.push(data);</script>`),
  );
  browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
});
beforeEach(async () => {
  page = await browser.newPage();
  await page.setViewport({ width: 1280, height: 800 });
  page.on('pageerror', (error) => faults.push(error));
  // Listening starts before the page is opened, so its very first requests are counted too.
  page.on('request', (request) => asked.add(new URL(request.url()).hostname));
  // Browsers may refuse a page in somebody else's its storage.
  await page.evaluateOnNewDocument(() => {
    const get = () => {
      throw new DOMException('Access is denied', 'SecurityError');
    };
    // A page that is not in a frame is its own parent, so the host page keeps its storage. The
    // property stays configurable, which lets the demo define a storage of its own in its place.
    for (const storage of self === parent ? [] : ['localStorage', 'sessionStorage'])
      Object.defineProperty(globalThis, storage, { get, configurable: true });
  });
  await page.goto(host);
  // The first frame is the host page itself, the second is the demo.
  demo = page.frames()[1]!;
  const failed = new Promise((_, fail) => page.once('pageerror', fail));
  // An error in the page ends the wait at once, instead of after the two minutes that heard
  // allows.
  await Promise.race([heard('SEARCH-PATIENT-LOADED'), failed]);
});
afterAll(async () => {
  await browser?.close();
  for (const server of servers) server.close();
});

test('a host page shows a visitor around by messages, and nothing asks another host', async () => {
  await points('SEARCH-PATIENT', 'LEFT-MENU-INVOICE-HISTORY');
  await send('DARK-MODE');
  await demo.waitForSelector('[data-mantine-color-scheme=dark]');
  await send('LIGHT-MODE');
  await demo.waitForSelector('[data-mantine-color-scheme=light]');

  await send('TYPE-SEARCH-PATIENT', { value: 'becker r' });
  await send('SUBMIT-FOUND-PATIENT');
  await points('HEADER-PATIENT-NAME', 'HEADER-PATIENT-ADDRESS', 'HEADER-DOTS-MENU');
  await send('GO-TO-PATIENT', { patientId: 2 });
  await heard('PATIENT-LOADED');
  await points('HISTORY', 'CONSULTATION', 'FIXED-DATA', 'CHARTS', 'NEW-MEDICATION');

  // The newest prescription is the first row, with four medicines.
  await send('HISTORY-PRESS-MEDICATION-CHECKBOX', { index0: 0, index1: 9 });
  // Positions count from 0, so 3 is the last of the four medicines. The 9 sent before points at
  // none and must be passed over without an error.
  await send('HISTORY-PRESS-MEDICATION-CHECKBOX', { index0: 0, index1: 3 });
  await demo.waitForSelector('[data-demo=historyList] [data-index="0"] :checked');
  await send('HISTORY-PRESS-MEDICATION-GROUP-CHECKBOX', { index0: 0 });
  // Four medicines and the box of the whole group make five ticks.
  await expect
    .poll(() => demo.$$eval('[data-demo=historyList] [data-index="0"] :checked', (ticks) => ticks.length))
    .toBe(5);
  await send('GET-SELECTED-AREA-HISTORY-MEDICATION-CHECKBOX', { index0: 0, index1: 0 });
  await heard('SELECTED-AREA-HISTORY-MEDICATION-CHECKBOX');
  await send('GET-SELECTED-AREA-HISTORY-MEDICATION-GROUP-CHECKBOX', { index0: 0 });
  await heard('SELECTED-AREA-HISTORY-MEDICATION-GROUP-CHECKBOX');

  // Two messages of one type are obeyed in their order.
  await send('TYPE-MEDICATION', { value: 'Atorva' });
  await send('TYPE-MEDICATION', { value: 'statine 20' });
  await points('CNS-MEDICATION-PRICE');
  await send('TYPE-ENTER-ON-MEDICATION');
  // Gives an empty text also when the field is not there, so waiting for an empty text accepts
  // both a cleared field and one that has gone.
  const typed = () =>
    demo.$eval('[data-demo=instructions]', (field) => (field as HTMLTextAreaElement).value).catch(() => '');
  // Nobody has typed this text: it must appear by itself once the medicine is chosen.
  await expect.poll(typed).toBe('1 comprimé le soir, pendant 3 mois');
  await send('TYPE-SHIFT-ENTER-ON-MEDICATION-INSTRUCTION');
  await expect.poll(typed).toMatch(/\n$/);
  await send('TYPE-MEDICATION-INSTRUCTION', { value: 'puis contrôle' });
  await expect.poll(typed).toMatch(/\npuis contrôle$/);
  await send('TYPE-ENTER-ON-MEDICATION-INSTRUCTION');
  await expect.poll(typed).toBe('');
  await points('HEADER-PRINT-BUTTON', 'HEADER-FAST-PRINT-BUTTON');
  await send('PRESS-PRINT');
  await demo.waitForSelector('[role=dialog] iframe');
  await page.keyboard.press('Escape');
  await demo.waitForSelector('[role=dialog]', { hidden: true });

  await send('PRESS-HEADER-DOTS-MENU');
  await demo.locator('[role=menuitem] ::-p-text(scolaire)').click();
  await points('CERTIFICATE-SCOLARE-MODAL-INCAPSCHOOL-CHECKBOX', 'CERTIFICATE-SCOLARE-MODAL-PREVIEW-BUTTON');
  await send('PRESS-CERTIFICATE-SCOLARE-MODAL-PREVIEW-BUTTON');
  await demo.waitForSelector('[role=dialog] iframe');
  // A host name has no port, so the host page and the demo count as one entry here. Any other host
  // would add a second.
  expect(asked).toEqual(new Set(['127.0.0.1']));
  expect(faults).toEqual([]);
});

test('an invoice is paid directly, and found again', async () => {
  await send('GO-TO-CORVAN-TIDE-STEP-1');
  await points('INVOICE-PATIENT-SEARCH');
  await send('TYPE-SEARCH-INVOICE-PATIENT', { value: 'becker r' });
  await send('FIND-INVOICE-PATIENT-SEARCH-1-OPTION');
  await points('INVOICE-PATIENT-SEARCH-1-OPTION');
  // The search only marks the option; the message after this one chooses it. Sent before René is
  // marked, it could choose nobody.
  await demo.waitForSelector('[role=option][data-combobox-selected] ::-p-text(René)');
  await send('SUBMIT-INVOICE-STEP-1-FOUND-PATIENT');
  await points('INVOICE-STEP-1-TOP-BUTTON');
  await send('SUBMIT-INVOICE-STEP-1-TOP-BUTTON');
  await demo.waitForSelector('[data-row="1"]');
  await demo.locator('button ::-p-text(Paiement direct)').click();
  await points(
    'INVOICE-STEP-2-PID-CNS-CODE-INFO',
    'INVOICE-STEP-2-PID-CNS-RESULT-INFO',
    'INVOICE-STEP-2-PID-PAYMENT-BUTTONS',
  );
  await send('SUBMIT-INVOICE-STEP-2-PID-PAYMENT-BY-CARD');
  await points('INVOICE-STEP-3-PID-PRINT', 'INVOICE-STEP-3-PID-PRINT-AND-MARK-AS-PAID-BY-CNS');
  await send('SUBMIT-INVOICE-STEP-3-PID-PRINT-AND-MARK-AS-PAID-BY-CNS');
  await demo.waitForSelector('[data-demo=print]', { hidden: true });

  await send('GO-TO-CORVAN-TIDE-HISTORY');
  await points(
    'INVOICE-HISTORY-NEW-INVOICES-BUTTON',
    'INVOICE-HISTORY-OPEN-STATUSES-BUTTON',
    'INVOICE-HISTORY-NUMBER-CELLS',
  );
  await send('SUBMIT-INVOICE-HISTORY-OPEN-STATUSES-BUTTON');
  await send('FIND-INVOICE-HISTORY-PAID-STATUS-BUTTON');
  await points('INVOICE-HISTORY-PAID-STATUS-BUTTON');
  await send('SUBMIT-INVOICE-HISTORY-PAID-STATUS-BUTTON');
  await points('INVOICE-HISTORY-RESET-FILTERS-BUTTON');
  // The invoice was marked as paid above, so it has to be found with the filter on paid ones.
  await demo.waitForSelector('main [role=grid] tbody ::-p-text(René)');
  await send('SUBMIT-INVOICE-HISTORY-RESET-FILTERS-BUTTON');
  // The button to reset goes away when no filter is left, which shows that the message was obeyed.
  await demo.waitForSelector('[data-demo=reset-filters]', { hidden: true });
  await send('GO-TO-DASHBOARD');
  await heard('DASHBOARD-LOADED');
  await send('GO-TO-SEARCH-PATIENT');
  await heard('SEARCH-PATIENT-LOADED');
  expect(faults).toEqual([]);
});

test('a file of the record, and a document as a PDF, come from the page itself', async () => {
  // Calls the back end from inside the frame and gives the status and the first 200 characters as
  // one text, so that one pattern checks both. A PDF gives "200 %PDF" and more. With a body it is
  // a POST, without one a GET.
  const call = (name: string, input: object, body?: string) =>
    demo.evaluate(
      async (name, input, body) => {
        const query = new URLSearchParams({ window: sessionStorage.getItem('vuzo-window')!, input });
        const headers = { 'content-type': 'application/octet-stream' };
        // The path leads to the demo's own address, where the server hands out only files of the
        // built folder. The answers to these calls therefore have to be made in the page.
        const answer = await fetch(`/call/${name}?${query}`, body ? { method: 'POST', headers, body } : {});
        return `${answer.status} ${(await answer.text()).slice(0, 200)}`;
      },
      name,
      JSON.stringify(input),
      body,
    );
  expect(await call('render-pdf', {}, '<p>Bonjour</p>')).toMatch(/^200 %PDF/);
  // What is a process of its own elsewhere leaves the back end as it was.
  const options = { period: { mode: 'all' }, categories: ['patients'], includeFiles: false };
  expect(await call('preview-export', { options })).toMatch(/^200 ./);
  expect(await call('read-file', { fileId: 1 })).toMatch(/^200 ./);
  // An unknown file is refused with an answer of its own, not with a failed request.
  expect(await call('read-file', { fileId: 999_999 })).toMatch(/^422 .*refusal/);
});

/**
 * The frame has another origin, and "*" lets the message through whatever that is. The promise
 * ends when the message is posted, not when it is obeyed, so a test must wait for the effect
 * itself.
 */
const send = (type: string, data?: object) =>
  page.evaluate((message) => frames[0]!.postMessage(message, '*'), { type, data });

/** Takes the first message of this type that the host page has got. */
const heard = (type: string): Promise<{ data: { rect: DOMRect } }> =>
  page
    .waitForFunction(
      (type) => {
        const { heard } = globalThis as unknown as { heard: { type: string }[] };
        // The message is taken out of the list, so a second wait for the same type needs a new
        // one. Messages of other types stay for later. While there is none, the result is false
        // and the browser asks again.
        const at = heard.findIndex((message) => message.type === type);
        return at >= 0 && heard.splice(at, 1)[0];
      },
      { timeout: 120_000 },
      type,
    )
    .then((answer) => (answer as JSHandle<never>).jsonValue());

/** The demo must tell where each of these is, within what the visitor sees. */
async function points(...areas: string[]): Promise<void> {
  for (const area of areas) {
    await send(`GET-SELECTED-AREA-${area}`);
    const { rect } = (await heard(`SELECTED-AREA-${area}`)).data;
    expect(rect.width * rect.height, area).toBeGreaterThan(0);
    // The limits are the size of the view, 1280 by 800. An area may run out at the bottom as long
    // as it begins inside: one from 700 to 1000 passes, one that begins at 800 does not.
    expect([rect.x >= 0, rect.y >= 0, rect.right <= 1280, rect.y < 800], area).not.toContain(false);
  }
}

/**
 * Port 0 lets the system choose a free one, which can be read only after the server listens.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  servers.push(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Browsers run a module only with a JavaScript type, and compile WebAssembly from a stream only
 * with its own type.
 */
const types: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.wasm': 'application/wasm',
};

const staticFiles =
  (folder: string): RequestListener =>
  ({ url = '/' }, response) => {
    // Reading the path through URL cuts off a query: "/a.js?v=1" becomes "/a.js". The host "demo"
    // only completes the address and is never asked.
    const file = join(folder, url === '/' ? 'index.html' : new URL(url, 'http://demo').pathname);
    if (!existsSync(file)) response.writeHead(404).end();
    else
      response
        .writeHead(200, { 'content-type': types[extname(file)] ?? 'application/octet-stream' })
        .end(readFileSync(file));
  };
