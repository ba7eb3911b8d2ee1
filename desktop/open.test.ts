/*
 * Tests the bridge between page and back end with a real server and a real browser: calls, events,
 * files, lost connections and refused requests. The page's own bridge modules are compiled into a
 * temporary folder, which the server then offers as its screens. Calls are answered from a small
 * table of operations by name. The desktop, the browser and the list of told inputs are shared by
 * the tests, while each opens its own pages.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { transformWithOxc } from 'vite';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { file } from '#backend/core/calls/bytes.ts';
import { findBrowser, sandboxArguments } from './browser.ts';
import type { Desktop } from './desktop.ts';
import type { Transfer } from './file-answer.ts';
import { openDesktop } from './open.ts';
import { ScreenServer } from './server.ts';

type BridgeModule = typeof import('#screens/data/bridge.ts');
/**
 * Exists only in the page, where `page.js` puts it on `window`. Functions given to `evaluate` run
 * there as well and can't reach the variables of the test around them.
 */
declare const bridge: BridgeModule;

/**
 * Carries a name, a code and a detail besides its message, all of which the page is expected to
 * get back. Of the plain error in `break` it gets the message alone.
 */
class Refusal extends Error {
  override name = 'Refusal';
  detail = { id: 7 };
  constructor(readonly code: string) {
    super(code);
  }
}

/**
 * The keys are the names that pages call. Each operation gives back part of what it received, so
 * that a test can see what arrived.
 */
const operations: Record<
  string,
  (input: never, caller: string, doctor?: string, transfer?: Transfer, key?: string) => unknown
> = {
  greet: ({ name }: { name: string }, _caller, doctor) => `Bonjour ${name}, chez ${doctor}`,
  refuse: () => Promise.reject(new Refusal('patient-missing')),
  break: () => Promise.reject(new Error('disk full')),
  wait: () => new Promise(() => {}),
  create: (_input, _caller, _doctor, _transfer, key) => key,
  whoAmI: (_input, caller) => caller,
  weigh: async (input: object, caller, doctor, transfer, key) => {
    // Reads the upload to its end, so the size shows that every byte came through. `transfer` is
    // there because the tests call this by upload only.
    const { length: size } = await buffer(transfer!.upload!);
    if (size === 0) throw new Refusal('empty-file');
    return { ...input, size, caller, doctor, key };
  },
  show: ({ text = '' }: { text?: string }) => file(Buffer.from(text), { type: 'text/plain' }),
};

let folder: string;
let desktop: Desktop;
let browser: Browser;
const told: unknown[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'desktop-'));
  // Browsers can't run TypeScript. The types are stripped, and the import of the socket module is
  // pointed to the compiled file.
  for (const module of ['bridge', 'socket']) {
    const source = await readFile(join(import.meta.dirname, `../screens/data/${module}.ts`), 'utf8');
    const { code } = await transformWithOxc(source, `${module}.ts`);
    await writeFile(join(folder, `${module}.js`), code.replace('./socket.ts', './socket.js'));
  }
  await writeFile(join(folder, 'page.js'), "import * as bridge from '/bridge.js'; window.bridge = bridge;");
  await writeFile(
    join(folder, 'index.html'),
    '<title>Vuzo</title><script type="module" src="/page.js"></script>',
  );
  // Lies outside the screens, yet its path begins with theirs: `/tmp/desktop-x-beside.txt` beside
  // `/tmp/desktop-x`. Comparing only the beginnings of the paths would let it through.
  await writeFile(`${folder}-beside.txt`, 'no screen');
  desktop = await openDesktop({
    screens: folder,
    dataFolder: join(folder, 'data'),
    headless: true,
    answer: async (caller, call, input, doctor, transfer, key) => {
      // Recorded for the test to look at, since the page that sends it gets no answer.
      if (call === 'tell') return void told.push(input);
      return operations[call]?.(input as never, caller, doctor, transfer, key);
    },
  });
  browser = await puppeteer.launch({ executablePath: findBrowser(), pipe: true, args: sandboxArguments });
});

afterAll(async () => {
  // If the preparation failed halfway, the browser or the desktop may not exist.
  await browser?.close();
  await desktop?.close();
  await rm(folder, { recursive: true, force: true });
  await rm(`${folder}-beside.txt`, { force: true });
});

/**
 * The default address is worked out at each call, when `desktop` has been set.
 */
async function openPage(address = desktop.address()): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(address);
  // The script may not have run yet when navigation ends, and every test needs the bridge.
  await page.waitForFunction(() => 'bridge' in window);
  return page;
}

describe('a page in a browser', () => {
  it('calls the back end and learns answers, refusals and faults', async () => {
    const page = await openPage(desktop.address('/patients/12'));
    expect(new URL(page.url()).pathname).toBe('/patients/12');
    expect(await page.evaluate(() => bridge.callBackEnd('greet', { name: 'Anne' }, '90123456'))).toBe(
      'Bonjour Anne, chez 90123456',
    );
    expect(await page.evaluate(() => bridge.callBackEnd('create', {}, '7', 'k1'))).toBe('k1');
    const failures = await page.evaluate(async () => {
      // Spreading an error copies only its own enumerable fields. The message isn't among them and
      // has to be added by hand.
      const caught = (error: Error) => ({ ...error, message: error.message });
      return [
        await bridge.callBackEnd('refuse').catch(caught),
        await bridge.callBackEnd('break').catch(caught),
      ];
    });
    expect(failures).toEqual([
      { name: 'Refusal', code: 'patient-missing', detail: { id: 7 }, message: 'patient-missing' },
      { message: 'disk full' },
    ]);
    await page.evaluate(() => bridge.sendBackEnd('tell', 'seen'));
    // Sending waits for no answer, so the arrival has to be polled for.
    await expect.poll(() => told).toEqual(['seen']);
  });

  it('keeps its key over a reload, has its own, and hears events', async () => {
    const [page, other] = [await openPage(), await openPage()];
    // The operation returns its caller, which is the key by which the server knows the window.
    const whoAmI = (asked: Page) => asked.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
    const key = await whoAmI(page);
    expect(await whoAmI(other)).not.toBe(key);
    await page.reload();
    await page.waitForFunction(() => 'bridge' in window);
    expect(await whoAmI(page)).toBe(key);

    // Both pages must listen before anything is sent. Each event is added to the title, which thus
    // shows what came and in which order.
    for (const heard of [page, other]) {
      await heard.evaluate(() => {
        bridge.onBackEndEvent('changed', (payload) => {
          document.title += ` ${payload}`;
        });
      });
    }
    // Goes to one window only, so the other page's title must lack `one`.
    desktop.send(key, 'changed', 'one');
    desktop.send('all', 'changed', 'two');
    await expect.poll(() => page.title()).toBe('Vuzo one two');
    await expect.poll(() => other.title()).toBe('Vuzo two');
  });
});

it('carries files both ways, and reports the progress of an upload', async () => {
  const page = await openPage();
  const key = await page.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
  expect(
    await page.evaluate(async () => {
      // Keeps the last share reported. The list below is evaluated in order, so it is read after
      // the large upload has finished and must be 1 by then.
      let sent = 0;
      const options = { doctor: '7', key: 'k1', onProgress: (share: number) => (sent = share) };
      // Leaves out the first three bytes, so `Bonjour` comes back as `jour`.
      const part = { headers: { range: 'bytes=3-' } };
      return [
        await bridge.uploadToBackEnd('weigh', { name: 'é€' }, new Blob([new Uint8Array(5_000_000)]), options),
        sent,
        await bridge.uploadToBackEnd('weigh', {}, new Blob([])).catch((error) => error.code),
        await ((await bridge.uploadToBackEnd('show', { text: 'made' }, new Blob([]))) as Blob).text(),
        await (await fetch(bridge.callUrl('show', { text: 'Bonjour' }), part)).text(),
      ];
    }),
  ).toEqual([
    { name: 'é€', size: 5_000_000, caller: key, doctor: '7', key: 'k1' },
    1,
    'empty-file',
    'made',
    'jour',
  ]);
});

it('fails the calls that lose their connection, and connects again by itself', async () => {
  const answer = vi.fn(async (): Promise<unknown> => new Promise(() => {}));
  // A server of its own, because closing the bridge would also cut off the pages of the shared
  // desktop.
  const server = new ScreenServer({ screens: folder, answer });
  await server.listen();
  const page = await openPage(server.entrance('/'));
  // Not awaited here, because the call stays unanswered until the connection is cut below.
  const lost = page.evaluate(() => {
    bridge.onBackEndEvent('reconnected', () => {
      document.title = 'again';
    });
    return bridge.callBackEnd('wait').catch((error) => error.name);
  });
  // The call has to be under way on the server, so that closing the bridge really interrupts it.
  await vi.waitFor(() => expect(answer).toHaveBeenCalled(), 60_000);
  server.bridge.close();
  expect(await lost).toBe('ConnectionLostError');
  // From here on calls are answered, so the next one shows that the page has connected again
  // without a reload.
  answer.mockResolvedValue('Bonjour');
  expect(await page.evaluate(() => bridge.callBackEnd('greet'))).toBe('Bonjour');
  expect(await page.title()).toBe('again');
  server.close();
});

it('gives nothing to a wrong host, origin or secret, nor a file outside the screens', async () => {
  const page = await openPage();
  const key = await page.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
  const { port, host, origin } = new URL(desktop.address());
  // Opening the page above has set the cookie. The empty default only gives the destructuring
  // something to work on, and the cases that need a valid cookie would then fail.
  const [{ name, value } = { name: '', value: '' }] = await browser.cookies();
  const cookie = `${name}=${value}`;
  const upgrade = { connection: 'Upgrade', upgrade: 'websocket', 'sec-websocket-version': '13' };
  // A WebSocket handshake carries a key of 16 bytes in Base64.
  const socket = { ...upgrade, 'sec-websocket-key': Buffer.alloc(16).toString('base64') };

  // Most refused cases differ in a single point from one that is accepted, so the status shows
  // that this very point is checked. The origin with `localhost` has the right port and still must
  // fail, since the origin has to match exactly. In the path with `..%2f` the slash is encoded, so
  // it leaves the folder only once decoded.
  const cases: [string, Record<string, string>, number][] = [
    ['/', { host }, 200],
    ['/', { host: 'evil.example' }, 403],
    ['/', { host, origin: 'http://evil.example' }, 403],
    ['/enter/wrong/', { host }, 403],
    [`/..%2f${folder.split('/').at(-1)}-beside.txt`, { host }, 404],
    ['/missing.js', { host }, 404],
    [`/call/show?window=${key}`, { host, cookie }, 200],
    [`/call/show?window=${key}`, { host }, 403],
    [`/call/show?window=${key}`, { host, cookie: `${name}=wrong` }, 403],
    ['/call/show?window=wrong', { host, cookie }, 403],
    [`/call/show?window=${key}`, { host, cookie, 'sec-fetch-site': 'same-site' }, 403],
    [`/bridge?window=${key}`, { host, cookie, origin, ...socket }, 101],
    [`/bridge?window=${key}`, { host, cookie, ...socket }, 403],
    [`/bridge?window=${key}`, { host, cookie, origin: `http://localhost:${port}`, ...socket }, 403],
    [`/bridge?window=${key}`, { host, origin, ...socket }, 403],
    ['/bridge?window=wrong', { host, cookie, origin, ...socket }, 403],
  ];
  const given = await Promise.all(cases.map(([path, headers]) => statusOf(Number(port), path, headers)));
  expect(given).toEqual(cases.map(([, , status]) => status));
});

/**
 * Uses Node's own request because `fetch` doesn't let a caller choose headers such as the host
 * freely.
 */
async function statusOf(port: number, path: string, headers: Record<string, string>): Promise<number> {
  const asked = request({ host: '127.0.0.1', port, path, headers }).end();
  // An accepted upgrade, status 101, arrives as `upgrade` and never as `response`, so whichever
  // comes first counts.
  const answered = (await Promise.race([once(asked, 'response'), once(asked, 'upgrade')])) as [
    IncomingMessage,
  ];
  // An upgraded connection would otherwise stay open, and the body of a response is never read.
  asked.destroy();
  return answered[0].statusCode ?? 0;
}
