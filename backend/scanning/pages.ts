import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm } from 'node:fs/promises';
import { userDataFile } from '../core/data/installation.ts';
import { askWorker } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';
import type { Scan } from './driver.ts';
import type { tasks } from './pdf.worker.ts';

/* Scanned pages are files until they are saved. Windows know them by id, never by path. */

const FOLDER = 'scanned-pages';
const windowOfPage = new Map<string, string | null>();
let isScanning = false;

export const pagePath = (pageId: string): string => userDataFile(FOLDER, `${pageId}.jpg`);

/** Runs one scan at a time in a folder of its own, and keeps only the finished pages. */
export async function scanPages(window: string | null, scan: (folder: string) => Promise<Scan>) {
  if (isScanning) refuse('scanner_busy');
  const folder = userDataFile(FOLDER, randomUUID());
  isScanning = true;
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const { paths, isComplete } = await scan(folder);
    const pageIds: string[] = [];
    for (const path of paths) {
      const pageId = randomUUID();
      await rename(path, pagePath(pageId));
      windowOfPage.set(pageId, window);
      pageIds.push(pageId);
    }
    return { pageIds, isComplete };
  } finally {
    isScanning = false;
    await remove(folder);
  }
}

export async function discardPages(pageIds: readonly string[]): Promise<void> {
  for (const pageId of pageIds) windowOfPage.delete(pageId);
  await Promise.all(pageIds.map(pagePath).map(remove));
}

export const discardPagesOfWindow = (window: string): void =>
  void discardPages([...windowOfPage].flatMap(([pageId, owner]) => (owner === window ? [pageId] : [])));

export const discardAllPages = (): Promise<void> => remove(userDataFile(FOLDER));

/** What can't be removed now is removed at the next start. */
const remove = (path: string) =>
  rm(path, { recursive: true, force: true }).catch((error) => console.warn('[scanner] not removed:', error));

const worker = askWorker<typeof tasks>('scanning-pdf');

/** Puts JPEG or PNG images, given as paths or bytes, on one A4 page each. */
export const buildScannedPagesPdf = (images: readonly (string | Uint8Array)[]): Promise<Uint8Array> =>
  images.length ? worker.build(images) : refuse('No scanned images to recognize');
