import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { HiddenBrowser } from './hidden.ts';
import { ScreenServer } from './server.ts';

let folder: string;
let server: ScreenServer;
let hidden: HiddenBrowser;
const launch = puppeteer.launch.bind(puppeteer);
let lastBrowser: Promise<Browser>;
vi.spyOn(puppeteer, 'launch').mockImplementation((options) => (lastBrowser = launch(options)));

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'hidden-'));
  await writeFile(
    join(folder, 'logo.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="10"/>',
  );
  server = new ScreenServer({ screens: folder, answer: async () => {} });
  await server.listen();
  hidden = new HiddenBrowser(server.port);
});
afterAll(async () => {
  await hidden.close();
  server.close();
  await rm(folder, { recursive: true });
});

it('prints on the paper that is asked for, unless the document chooses its own', async () => {
  const [a4, label, own] = await Promise.all([
    hidden.pdf('<p style="break-after: page">Mémoire d’honoraires</p><p>Total 56,70 €</p>', {
      footer: '<span style="font-size: 10px">page <span class="pageNumber"></span></span>',
      margin: 15,
    }),
    hidden.pdf('<p>Étiquette', { page: { width: 89, height: 36 } }),
    hidden.pdf('<style>@page { size: A5 landscape }</style><p>Ordonnance', { page: 'A4' }),
  ]);
  expect(await read(a4)).toEqual([
    { size: [210, 297], text: 'Mémoire d’honoraires page 1' },
    { size: [210, 297], text: 'Total 56,70 € page 2' },
  ]);
  expect(await read(label)).toEqual([{ size: [89, 36], text: 'Étiquette' }]);
  expect(await read(own)).toEqual([{ size: [210, 148], text: 'Ordonnance' }]);
});

it('takes pictures of the whole document, page by page, or of its elements', async () => {
  const tall = '<style>body { margin: 0 }</style><div style="height: 1500px; background: red"></div>';
  const label = '<i style="display: block; width: 40px; height: 20px; background: red"></i>';
  const sizes = (images: Uint8Array[]) =>
    images.map((png) =>
      [...new Uint32Array(2).keys()].map((at) => Buffer.from(png).readUInt32BE(16 + 4 * at)),
    );
  expect(sizes(await hidden.images(tall))).toEqual([[810, 1500]]);
  expect(sizes(await hidden.images(tall, { width: 600, pageHeight: 700 }))).toEqual(
    Array(3).fill([600, 700]),
  );
  expect(sizes(await hidden.images(tall, { pageHeight: 700, most: 2 }))).toHaveLength(2);
  expect(sizes(await hidden.images(label + label, { selector: 'i', scale: 2 }))).toEqual(
    Array(2).fill([80, 40]),
  );
});

it('shows a document in light colours, with our files, without its scripts and without the network', async () => {
  const asked: string[] = [];
  const elsewhere = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.end();
  }).listen(0, '127.0.0.1');
  await once(elsewhere, 'listening');
  const { port } = elsewhere.address() as AddressInfo;
  const html = `<meta http-equiv="refresh" content="0; url=http://127.0.0.1:${port}/moved">
    <img src="/logo.svg"><img src="http://127.0.0.1:${port}/seen.png"><img src="http://localhost:${port}/seen.png">
    <script>document.title = 'ran'</script>`;
  const seen = await hidden.evaluate(
    html,
    `({
      light: matchMedia('(prefers-color-scheme: light)').matches,
      images: [...document.images].map((image) => image.naturalWidth),
      title: document.title,
    })`,
  );
  await new Promise((settle) => setTimeout(settle, 200));
  elsewhere.close();
  expect(seen).toEqual({ light: true, images: [30, 0, 0], title: '' });
  expect(asked).toEqual([]);
});

it('never gives a blank page, and starts again after its browser has died', async () => {
  await expect(hidden.pdf(' ')).rejects.toThrow('could not be laid out: it is empty');
  const first = await lastBrowser;
  const atWork = async (end: (page: Page) => unknown) => {
    const work = hidden.evaluate('<p>x', 'document.title = "busy"; new Promise(() => {})');
    const ended = vi.waitFor(async () => {
      const pages = await Promise.all((await first.pages()).map(async (page) => [page, await page.title()]));
      end(pages.find(([, title]) => title === 'busy')![0] as Page);
    }, 60_000);
    const [outcome] = await Promise.allSettled([work, ended]);
    return outcome.status === 'rejected' && outcome.reason.message;
  };
  const crash = async (page: Page) => (await page.createCDPSession()).send('Page.crash').catch(() => {});
  expect(await atWork(crash)).toBe('A document could not be laid out: Page crashed!');
  expect(await atWork(() => first.process()!.kill('SIGKILL'))).toContain('A document could not be laid out');

  expect(await read(await hidden.pdf('<p>Bonjour'))).toMatchObject([{ text: 'Bonjour' }]);
  expect(await lastBrowser).not.toBe(first);
});

/** The size of each page in millimetres, and its text. */
async function read(pdf: Uint8Array): Promise<{ size: number[]; text: string }[]> {
  const document = await getDocument({ data: new Uint8Array(pdf), verbosity: 0 }).promise;
  return Promise.all(
    Array.from({ length: document.numPages }, async (_, index) => {
      const page = await document.getPage(index + 1);
      const { width, height } = page.getViewport({ scale: 1 });
      const { items } = await page.getTextContent();
      const text = items.map((item) => ('str' in item ? item.str : '')).join(' ');
      return {
        size: [width, height].map((points) => Math.round((points / 72) * 25.4)),
        text: text.replace(/\s+/g, ' ').trim(),
      };
    }),
  );
}

it('leaves no profile behind, even after a kill', async () => {
  expect((await lastBrowser).process()!.spawnargs.join()).toContain('vuzo-profiles-');
  const killed = spawnSync(process.execPath, ['--eval', 'process.stdout.write(String(process.pid))']);
  const leftover = await mkdtemp(join(tmpdir(), `vuzo-profiles-${killed.stdout}-`));
  await writeFile(join(leftover, 'Cookies'), '');
  vi.resetModules();
  const { profilesFolder } = await import('./browser-profiles.ts');
  const own = profilesFolder();
  expect([existsSync(leftover), existsSync(own)]).toEqual([false, true]);
});
