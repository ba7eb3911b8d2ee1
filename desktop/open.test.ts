import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { transformWithOxc } from 'vite';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { findBrowser, sandboxArguments } from './browser.ts';
import type { Desktop } from './desktop.ts';
import { openDesktop } from './open.ts';
import { ScreenServer } from './server.ts';

type BridgeModule = typeof import('#screens/data/bridge.ts');
declare const bridge: BridgeModule;

class Refusal extends Error {
  override name = 'Refusal';
  detail = { id: 7 };
  constructor(readonly code: string) {
    super(code);
  }
}

const operations: Record<string, (input: never, caller: string, doctor?: string) => unknown> = {
  greet: ({ name }: { name: string }, _caller, doctor) => `Bonjour ${name}, chez ${doctor}`,
  refuse: () => Promise.reject(new Refusal('patient-missing')),
  break: () => Promise.reject(new Error('disk full')),
  wait: () => new Promise(() => {}),
  whoAmI: (_input, caller) => caller,
};

let folder: string;
let desktop: Desktop;
let browser: Browser;
const told: unknown[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'desktop-'));
  const source = await readFile(join(import.meta.dirname, '../screens/data/bridge.ts'), 'utf8');
  await writeFile(join(folder, 'bridge.js'), (await transformWithOxc(source, 'bridge.ts')).code);
  await writeFile(join(folder, 'page.js'), "import * as bridge from '/bridge.js'; window.bridge = bridge;");
  await writeFile(
    join(folder, 'index.html'),
    '<title>Vuzo</title><script type="module" src="/page.js"></script>',
  );
  await writeFile(`${folder}-beside.txt`, 'no screen');
  desktop = await openDesktop({
    screens: folder,
    dataFolder: join(folder, 'data'),
    headless: true,
    answer: async (caller, call, input, doctor) => {
      if (call === 'tell') return void told.push(input);
      return operations[call]?.(input as never, caller, doctor);
    },
  });
  browser = await puppeteer.launch({ executablePath: findBrowser(), pipe: true, args: sandboxArguments });
});

afterAll(async () => {
  await browser?.close();
  await desktop?.close();
  await rm(folder, { recursive: true, force: true });
  await rm(`${folder}-beside.txt`, { force: true });
});

async function openPage(address = desktop.address()): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(address);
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
    const failures = await page.evaluate(async () => {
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
    await expect.poll(() => told).toEqual(['seen']);
  });

  it('keeps its key over a reload, has its own, and hears events', async () => {
    const [page, other] = [await openPage(), await openPage()];
    const whoAmI = (asked: Page) => asked.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
    const key = await whoAmI(page);
    expect(await whoAmI(other)).not.toBe(key);
    await page.reload();
    await page.waitForFunction(() => 'bridge' in window);
    expect(await whoAmI(page)).toBe(key);

    for (const heard of [page, other]) {
      await heard.evaluate(() => {
        bridge.onBackEndEvent('changed', (payload) => {
          document.title += ` ${payload}`;
        });
      });
    }
    desktop.send(key, 'changed', 'one');
    desktop.send('all', 'changed', 'two');
    await expect.poll(() => page.title()).toBe('Vuzo one two');
    await expect.poll(() => other.title()).toBe('Vuzo two');
  });
});

it('carries files by address, both ways', async () => {
  desktop.serveBytes('/scans', async (asked, response, caller) => {
    if (asked.method === 'GET')
      return void response.end(`<svg xmlns="http://www.w3.org/2000/svg" width="9"/>`);
    let size = 0;
    for await (const piece of asked) size += piece.length;
    if (size === 0) throw new Refusal('empty-file');
    response.end(JSON.stringify({ size, caller }));
  });
  const page = await openPage();
  const key = await page.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
  expect(
    await page.evaluate(async () => [
      await bridge.uploadFile('/scans', new Blob([new Uint8Array(5_000_000)])),
      await bridge.uploadFile('/scans', new Blob([])).catch((error) => error.code),
      await fetch(bridge.fileAddress('/scans/1?page=2')).then((answer) => answer.status),
    ]),
  ).toEqual([{ size: 5_000_000, caller: key }, 'empty-file', 200]);
});

it('fails the calls that lose their connection, and connects again by itself', async () => {
  const answer = vi.fn(async (): Promise<unknown> => new Promise(() => {}));
  const server = new ScreenServer({ screens: folder, answer });
  await server.listen();
  const page = await openPage(server.entrance('/'));
  const lost = page.evaluate(() => {
    bridge.onBackEndEvent('reconnected', () => {
      document.title = 'again';
    });
    return bridge.callBackEnd('wait').catch((error) => error.name);
  });
  await vi.waitFor(() => expect(answer).toHaveBeenCalled(), 10_000);
  server.bridge.close();
  expect(await lost).toBe('ConnectionLostError');
  answer.mockResolvedValue('Bonjour');
  expect(await page.evaluate(() => bridge.callBackEnd('greet'))).toBe('Bonjour');
  expect(await page.title()).toBe('again');
  server.close();
});

it('gives nothing to a wrong host, origin or secret, nor a file outside the screens', async () => {
  const page = await openPage();
  const key = await page.evaluate(() => bridge.callBackEnd<string>('whoAmI'));
  const { port, host, origin } = new URL(desktop.address());
  const [{ name, value } = { name: '', value: '' }] = await browser.cookies();
  const cookie = `${name}=${value}`;
  desktop.serveBytes('/files', (_request, response) => void response.end('the file'));
  const upgrade = { connection: 'Upgrade', upgrade: 'websocket', 'sec-websocket-version': '13' };
  const socket = { ...upgrade, 'sec-websocket-key': Buffer.alloc(16).toString('base64') };

  const cases: [string, Record<string, string>, number][] = [
    ['/', { host }, 200],
    ['/', { host: 'evil.example' }, 403],
    ['/', { host, origin: 'http://evil.example' }, 403],
    ['/enter/wrong/', { host }, 403],
    [`/..%2f${folder.split('/').at(-1)}-beside.txt`, { host }, 404],
    ['/missing.js', { host }, 404],
    [`/files/1?window=${key}`, { host, cookie }, 200],
    [`/files/1?window=${key}`, { host }, 403],
    [`/files/1?window=${key}`, { host, cookie: `${name}=wrong` }, 403],
    ['/files/1?window=wrong', { host, cookie }, 403],
    [`/files/1?window=${key}`, { host, cookie, 'sec-fetch-site': 'same-site' }, 403],
    [`/bridge?window=${key}`, { host, cookie, origin, ...socket }, 101],
    [`/bridge?window=${key}`, { host, cookie, ...socket }, 403],
    [`/bridge?window=${key}`, { host, cookie, origin: `http://localhost:${port}`, ...socket }, 403],
    [`/bridge?window=${key}`, { host, origin, ...socket }, 403],
    ['/bridge?window=wrong', { host, cookie, origin, ...socket }, 403],
  ];
  const given = await Promise.all(cases.map(([path, headers]) => statusOf(Number(port), path, headers)));
  expect(given).toEqual(cases.map(([, , status]) => status));
});

async function statusOf(port: number, path: string, headers: Record<string, string>): Promise<number> {
  const asked = request({ host: '127.0.0.1', port, path, headers }).end();
  const answered = (await Promise.race([once(asked, 'response'), once(asked, 'upgrade')])) as [
    IncomingMessage,
  ];
  asked.destroy();
  return answered[0].statusCode ?? 0;
}
