import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asObject, parseJson } from '#shared/json.ts';
import { refuse } from '../refusal.ts';
import { writeJson } from './files.ts';

/**
 * A file in the documents' root folder that identifies the disk, to detect another disk under the same drive letter.
 */
export const DOCUMENTS_DISK_MARK = 'documents-disk.json';

/**
 * Returns the id of the disk that holds a documents folder. A registered folder must carry its disk's mark; any other
 * folder gets a new mark if it has none.
 */
export async function documentsDiskId(folder: string, registered: string | null): Promise<string> {
  const mark = join(folder, DOCUMENTS_DISK_MARK);
  const text = await readMark(mark);
  const found = text === null ? null : parseDocumentsDiskMark(text);
  if (registered && found !== registered) refuse('documents_disk_mismatch', { folder });
  if (found) return found;
  if (text !== null) throw new Error(`${mark}: not a mark of a documents disk`);
  const id = randomBytes(16).toString('hex');
  writeJson(mark, { id });
  return id;
}

/** Returns the id in a mark file, or null for any other text. */
export function parseDocumentsDiskMark(text: string): string | null {
  const { id } = asObject(parseJson(text));
  return typeof id === 'string' && /^[0-9a-f]{32}$/.test(id) ? id : null;
}

async function readMark(mark: string): Promise<string | null> {
  try {
    return await readFile(mark, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}
