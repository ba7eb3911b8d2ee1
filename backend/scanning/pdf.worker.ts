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

/** A PNG is unpacked, and a few bytes can claim any size. A3 at 600 dpi has 70 million. */
const MOST_POINTS = 100_000_000;

async function embed(pdf: PDFDocument, source: string | Uint8Array) {
  // The library reads from the start of the underlying buffer, which small Buffers share.
  const bytes = new Uint8Array(typeof source === 'string' ? await readFile(source) : source);
  if (bytes[0] !== 0x89) return pdf.embedJpg(bytes);
  const header = new DataView(bytes.buffer);
  const [width, height] = [header.getUint32(16), header.getUint32(20)];
  if (width * height > MOST_POINTS) throw new Error(`a PNG of ${width} × ${height} points`);
  return pdf.embedPng(bytes);
}
