import { localMoment } from '#shared/dates.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { callService, isServiceSetUp, type ServiceResponse } from '../../network/services.ts';

/** The web interface that the tablet offers over its USB cable. */
const ADDRESS = 'http://10.11.99.1';
const TIMEOUT_MS = 30_000;
const FOLDERS_AT_ONCE = 4;

interface Entry {
  ID?: string;
  Type?: string;
  /** The tablet spells it so. */
  VissibleName?: string;
  ModifiedClient?: string;
}

export interface TabletDocument {
  id: string;
  title: string;
  /** As local time, if the tablet's own can be read. */
  modifiedAt: string | null;
}

/** Finds the document that was changed last, through all folders of the tablet. */
export async function findNewestDocument(): Promise<TabletDocument> {
  const newest = pickNewest(await listDocuments());
  const time = timeOf(newest);
  return {
    id: newest.ID!,
    title: newest.VissibleName || 'reMarkable document',
    modifiedAt: Number.isNaN(time) ? null : localMoment(new Date(time)),
  };
}

/** Downloads a document as the tablet renders it. */
export async function downloadDocument({ id, title }: Pick<TabletDocument, 'id' | 'title'>): Promise<Buffer> {
  const about = `"${title}" (${id})`;
  const download = (form: string) =>
    call(`download/${encodeURIComponent(id)}/${form}`).catch((error) =>
      fail(`Failed to download document ${about} as PDF: ${reasonOf(error)}.`),
    );
  let answer = await download('pdf');
  if (answer.status === 404) answer = await download('placeholder');
  if (!answer.ok) fail(`Failed to download document ${about} as PDF: ${answer.status}.`);
  if (answer.body.toString('latin1', 0, 4) !== '%PDF')
    fail(`Downloaded file "${title}" is not a valid PDF (empty or wrong format).`);
  return answer.body;
}

const call = (path: string): Promise<ServiceResponse> =>
  callService('tablet', {
    path,
    timeoutMs: TIMEOUT_MS,
    ...(!isServiceSetUp('tablet') && { address: ADDRESS }),
  });

async function listDocuments(): Promise<Entry[]> {
  const documents: Entry[] = [];
  const seen = new Set(['']);
  // The loop also reaches the folders that are added meanwhile.
  const folders = [''];
  while (folders.length) {
    const listings = await Promise.all(folders.splice(0, FOLDERS_AT_ONCE).map(listFolder));
    for (const entry of listings.flat()) {
      if (!entry.ID) continue;
      if (entry.Type === 'DocumentType') documents.push(entry);
      if (entry.Type !== 'CollectionType' || seen.has(entry.ID)) continue;
      seen.add(entry.ID);
      folders.push(entry.ID);
    }
  }
  return documents;
}

async function listFolder(id: string): Promise<Entry[]> {
  const answer = await call(`documents/${encodeURIComponent(id)}`).catch((error) => {
    console.error('[reMarkable] Failed to list documents:', error);
    // A tablet that sleeps, or whose web interface is off, looks like a missing one.
    return fail(
      'The tablet does not answer. Connect it by USB, unlock it and switch on its USB web interface.',
    );
  });
  try {
    const entries = JSON.parse(answer.body.toString());
    if (answer.ok && Array.isArray(entries)) return entries;
  } catch {
    // Not a listing.
  }
  return fail('Failed to list documents from the tablet.');
}

/** Of equal times the first counts. One that can't be read gives way to any other. */
function pickNewest(entries: readonly Entry[]): Entry {
  const [first, ...others] = entries;
  if (!first) return fail('No documents found on the tablet.');
  return others.reduce((choice, entry) => {
    const [before, time] = [timeOf(choice), timeOf(entry)];
    if (Number.isNaN(time)) {
      console.warn(
        '[reMarkable] Skipping document with invalid ModifiedClient:',
        entry.VissibleName,
        entry.ID,
      );
      return choice;
    }
    return Number.isNaN(before) || time > before ? entry : choice;
  }, first);
}

const timeOf = ({ ModifiedClient }: Entry) => Date.parse(ModifiedClient ?? '');

function reasonOf(error: unknown): string {
  const reason = error instanceof Refusal && error.detail?.reason;
  return reason === 'timeout' ? `timed out after ${TIMEOUT_MS}ms` : 'network error';
}

const fail = (message: string): never => refuse('tablet', { message: `[reMarkable] ${message}` });
