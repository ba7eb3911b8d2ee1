/*
 * Offers the export's packaging as worker tasks: building the Word package, and joining PDF parts
 * in the order given.
 */
import { PDFDocument } from '@cantoo/pdf-lib';
import { serveTasks } from '../core/processes/worker.ts';
import { buildDocxPackage } from './docx.ts';

export const tasks = serveTasks({
  buildDocxPackage,

  /** Also returns the indexes of the parts that couldn't be read. */
  async mergeDossierPdfs(parts: Uint8Array[], title: string) {
    const merged = await PDFDocument.create();
    merged.setTitle(title);
    const failed: number[] = [];
    for (const [index, bytes] of parts.entries()) {
      try {
        const part = await PDFDocument.load(bytes);
        for (const page of await merged.copyPages(part, part.getPageIndices())) merged.addPage(page);
      } catch {
        // The index is the part's place in `parts`. A part that can't be loaded is skipped, and
        // the others are still merged.
        failed.push(index);
      }
    }
    return { bytes: await merged.save(), failed };
  },
});
