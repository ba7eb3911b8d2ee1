/*
 * Joins printed pieces into one PDF file and lays a header over each page. The headers are asked
 * for last, because their number depends on the pages of all pieces together.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { PDFDocument } from '@cantoo/pdf-lib';
import { reportAlive, serveProcess } from '../../core/processes/process.ts';

interface Printer {
  /** Returns as many pages with nothing but their headers. */
  headers(pages: number): Promise<Uint8Array>;
}

export const pageTasks = serveProcess({
  /** Joins PDF files, and puts a header on each page. */
  async joinPages(parts: string[], target: string, printer: Printer): Promise<void> {
    const joined = await PDFDocument.create();
    for (const part of parts) {
      reportAlive();
      const pdf = await PDFDocument.load(await readFile(part));
      for (const page of await joined.copyPages(pdf, pdf.getPageIndices())) joined.addPage(page);
    }
    const headers = await PDFDocument.load(await printer.headers(joined.getPageCount()));
    const drawn = await joined.embedPages(headers.getPages());
    // Header and page are matched by index, so the printer must return at least as many pages as
    // it was asked for.
    for (const [index, page] of joined.getPages().entries()) page.drawPage(drawn[index]!);
    reportAlive();
    await writeFile(target, await joined.save());
  },
});
