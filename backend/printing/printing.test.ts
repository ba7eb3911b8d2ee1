/*
 * Tests printing with a real hidden browser and a mocked spooler. `fast-print` makes a real PDF,
 * the mock records it with its options, and `printed` measures the paper and the text in it. The
 * server and the browser are shared by the tests, while the recorded calls are cleared before each
 * one.
 */
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop, Printers } from '#desktop/desktop.ts';
import { HiddenBrowser } from '#desktop/hidden.ts';
import { ScreenServer } from '#desktop/server.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { pageHeaderTemplate } from './operations.ts';

const server = new ScreenServer({ screens: import.meta.dirname, answer: async () => {} });
const print = vi.fn<Printers['print']>(async () => {});
let hidden: HiddenBrowser;
beforeAll(async () => {
  await server.listen();
  hidden = new HiddenBrowser(server.port);
  // Only these two parts of the desktop exist here, hence the cast. An operation that lists the
  // printers would fail.
  setDesktop({ hidden, printers: { print } } as unknown as Desktop);
});
// `void` matters: Vitest runs a function returned from `beforeEach` as a cleanup, and `mockClear`
// returns the mock, which is a function.
beforeEach(() => void print.mockClear());
afterAll(async () => {
  await hidden.close();
  server.close();
});

test('the heading of a page tells the local time', () => {
  // Only `Date` is faked, so real timers keep running. The expected 10:05 is summer time, two
  // hours ahead of UTC.
  vi.useFakeTimers({ now: Date.parse('2026-07-01T08:05:00Z'), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  expect(pageHeaderTemplate()).toContain('01/07/2026 10:05');
});

const html = `<!doctype html><html><head><style>@page { size: A4; margin: 0 }</style></head>
  <body style="font-size: 10mm">Muller</body></html>`;

/** The last job's paper, and the left edge and size of its text, in millimetres. */
async function printed() {
  // A copy, because PDF.js may take over the buffer it is given, and the mock's record should stay
  // whole.
  const data = new Uint8Array(print.mock.lastCall![0]);
  const page = await (await getDocument({ data, verbosity: 0 }).promise).getPage(1);
  const [text] = (await page.getTextContent()).items.filter((item) => 'str' in item);
  // PDF lengths are in points, 72 to the inch of 25.4 mm: a width of about 595 points rounds to
  // 210 mm.
  const points = [page.view[2], page.view[3], text!.transform[4], text!.height];
  const [width, height, left, size] = points.map((length) => Math.round((length * 25.4) / 72));
  return { width, height, left, size };
}

// The text is 10 mm high, so the stored scale gives 9. A scale in the call replaces the stored one
// instead of multiplying it: 0.5 gives 5, not 4.5. The last case names only the left margin, and
// the others default to 0.
test.each([
  [{}, { width: 210, height: 297, left: 0, size: 9 }],
  [{ noScale: true }, { size: 10 }],
  [{ scaleFactor: 0.5 }, { size: 5 }],
  [
    { pageSize: 'A5' as const, landscape: true },
    { width: 210, height: 148 },
  ],
  [
    { pageSize: { width: 62, height: 29 }, margins: { left: 4 } },
    { width: 62, height: 29, left: 4 },
  ],
])('with a stored scale of 0.9, %j prints %j', async (options, paper) => {
  const { ask } = testPractice();
  const settings = { regular: { scaleFactor: 0.9, dpi: {} } };
  await ask('set-printers-config', { regular: 'Reception', settings });
  // The invalid 0 copies fall back to 1, which the last expectation checks.
  await ask('fast-print', { html, copies: 0, ...options });
  expect(await printed()).toMatchObject(paper);
  const page = 'pageSize' in options ? options.pageSize : 'A4';
  expect(print.mock.lastCall![1]).toMatchObject({ printer: 'Reception', copies: 1, page });
});

// "system" leads to the dialog whether it comes from the call or, through "default", from the
// stored setting.
test.each([
  ['Reception', 'system'],
  ['system', 'default'],
])(
  'with "%s" stored, "%s" goes to the dialog and never to the spooler',
  async (regular, printerSelection) => {
    const { ask } = testPractice();
    await ask('set-printers-config', { regular });
    const { dialog } = await ask('fast-print', { html, printerSelection, copies: 2, scaleFactor: 0.8 });
    expect(dialog).toEqual({ html: expect.stringContaining('zoom: 0.8'), copies: 2 });
    expect(print).not.toHaveBeenCalled();
  },
);

test.each([
  'The printer or class does not exist.',
  'no default destination available.',
  'There is no printer Reception',
])('"%s" says that the printer is missing', async (complaint) => {
  print.mockRejectedValueOnce(new Error(complaint));
  const { ask } = testPractice();
  await expect(ask('fast-print', { html })).rejects.toMatchObject({ code: 'printer_missing' });
});
