import { readFile } from 'node:fs/promises';
import { PDFDocument } from '@cantoo/pdf-lib';
import { serveTasks } from '../../core/processes/worker.ts';
import { refuse } from '../../core/refusal.ts';
import { takePages } from './take-pages.ts';

export const pageTasks = serveTasks({
  countPages: async (path: string) => (await open(path)).getPageCount(),

  takePages: async (path: string, pages: readonly number[]) => takePages(await open(path), pages),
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
