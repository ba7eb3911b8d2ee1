import type { Readable } from 'node:stream';
import { askProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import type { wordTasks } from './word-text.child.ts';

/** In a process of its own, so that a hostile file can't stall the back end. */
const word = askProcess<typeof wordTasks>('documents-word-text', { timeoutMs: 20_000, heapMb: 256 });

/** Reads the text of a Word file. Tables become tabs and lines, or keep their cells for `readParagraphs`. */
export async function readWordDocumentText(bytes: Readable, withTables = false) {
  // In chunks: 100 MB in one message would hold up the back end for half a second.
  const chunks: AsyncIterator<Buffer, undefined> = bytes[Symbol.asyncIterator]();
  const texts = await word
    .read(withTables, { next: async () => (await chunks.next()).value })
    .catch(() => null);
  return texts && Object.values(texts).some(Boolean)
    ? texts
    : refuse('invalid_input', { field: 'upload', message: UNREADABLE });
}

const UNREADABLE = 'Unable to read the Word document';
