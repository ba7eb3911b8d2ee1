import { readFile } from 'node:fs/promises';
import { PageSizes, PDFDocument } from '@cantoo/pdf-lib';
import { serveTasks } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';

export const tasks = serveTasks({
  /** A JPEG is embedded as it is, so that it loses nothing. */
  async build(images: readonly (string | Uint8Array)[]) {
    const pdf = await PDFDocument.create();
    for (const [index, source] of images.entries()) {
      const image = await embed(pdf, source).catch(() => refuse('scan_page_unreadable', { page: index + 1 }));
      const [pageWidth, pageHeight] = PageSizes.A4;
      const { width, height } = image.scaleToFit(pageWidth, pageHeight);
      const [x, y] = [(pageWidth - width) / 2, (pageHeight - height) / 2];
      pdf.addPage(PageSizes.A4).drawImage(image, { x, y, width, height });
    }
    return pdf.save();
  },
});

async function embed(pdf: PDFDocument, source: string | Uint8Array) {
  // The library reads from the start of the underlying buffer, which small Buffers share.
  const bytes = new Uint8Array(typeof source === 'string' ? await readFile(source) : source);
  return bytes[0] === 0x89 ? pdf.embedPng(bytes) : pdf.embedJpg(bytes);
}
