/*
 * Prints a report in several pieces with a real hidden browser, and reads the resulting PDF back
 * to see that it is one document. The screen server, the browser and the codecs are started once
 * and shared.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import codecs from 'dcmjs-codecs';
import { getDocument, OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { HiddenBrowser } from '#desktop/hidden.ts';
import { ScreenServer } from '#desktop/server.ts';
import { testPractice } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { encodeJpeg } from './jpeg.ts';
import { printReport } from './print-report.ts';

const server = new ScreenServer({ screens: import.meta.dirname, answer: async () => {} });
let hidden: HiddenBrowser;
beforeAll(async () => {
  // The browser needs the server's port, and drawing the test pictures needs the codecs, so both
  // are ready first.
  await Promise.all([server.listen(), codecs.NativeCodecs.initializeAsync()]);
  hidden = new HiddenBrowser(server.port);
});
afterAll(async () => {
  await hidden.close();
  server.close();
});

test('a loop with more pictures than the browser prints at once is one document', async () => {
  const { folder } = testPractice();
  setDesktop({ hidden } as unknown as Desktop);
  mkdirSync(join(folder, 'pictures'));
  // Each fills a page, and is known by its width.
  const pictures = [100, 101, 102, 103, 104].map((width) => {
    const path = join(folder, 'pictures', `${width}.jpg`);
    // One byte for each pixel makes a grey picture, here a black one.
    writeFileSync(path, encodeJpeg(width, 120, new Uint8Array(width * 120)));
    // Not the real size: with at most 20 to a piece, 10 + 10 fits and a third doesn't, so five
    // pictures make pieces of two, two and one.
    return { path, size: 10 };
  });
  const person = { surname: 'Muller', name: 'Élise', birthDateIso: '1985-03-15' };
  const study = { person, rawName: '', takenOn: '2026-12-24', modality: 'US', description: null };
  const report = await printReport({ study, pictures, unread: 0, isIncomplete: false }, { mostBytes: 20 });
  const data = new Uint8Array(await buffer(report as NodeJS.ReadableStream));
  const pdf = await getDocument({ data, verbosity: 0 }).promise;
  const widths: number[] = [];
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const text = (await page.getTextContent()).items.map((item) => ('str' in item ? item.str : '')).join('');
    // The numbers must run through the whole document, not start again with each piece.
    expect(text).toContain(`Page ${number} de ${pdf.numPages}`);
    // Only the first piece is given the report's details.
    expect(text.includes('Muller Élise')).toBe(number === 1);
    const { fnArray, argsArray } = await page.getOperatorList();
    for (const [at, code] of fnArray.entries())
      if (code === OPS.paintImageXObject) widths.push(argsArray[at][1]);
  }
  expect(widths).toEqual([100, 101, 102, 103, 104]);
});
