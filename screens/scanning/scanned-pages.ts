import { Refusal } from '../data/bridge.ts';
import { fileUrl, makeRequest } from '../data/operations.ts';

export const pageUrl = (pageId: string, doctor?: string): string =>
  fileUrl('read-scanned-page', { pageId }, doctor);

export async function readPage(pageId: string, doctor?: string): Promise<Blob> {
  const response = await fetch(pageUrl(pageId, doctor));
  if (!response.ok) throw new Refusal('not_found');
  return response.blob();
}

/** If this fails, the back end removes the pages when the window closes. */
export const discardPages = (pageIds: string[], doctor?: string): void =>
  void makeRequest('discard-scanned-pages', { pageIds }, doctor).catch(() => {});
