import { readFile } from 'node:fs/promises';
import { PDFDocument } from '@cantoo/pdf-lib';
import { refuse } from '../../core/refusal.ts';
import { serveTasks } from '../../core/worker.ts';

export const pageTasks = serveTasks({
  countPages: async (path: string) => (await open(path)).getPageCount(),

  /** Returns a document of the given pages, which count from 1. */
  async takePages(path: string, pages: readonly number[]) {
    const source = await open(path);
    const taken = await PDFDocument.create();
    const indexes = pages.map((page) => page - 1);
    for (const page of await taken.copyPages(source, indexes)) taken.addPage(page);
    return taken.save();
  },
});

/** Many scans are encrypted without a password. Read without one, their pages would come out blank. */
async function open(path: string): Promise<PDFDocument> {
  const bytes = new Uint8Array(await readFile(path));
  try {
    return await PDFDocument.load(bytes, { password: '' });
  } catch {
    return refuse('scan_unreadable');
  }
}
