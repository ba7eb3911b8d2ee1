import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import { refuse } from '../../core/refusal.ts';

const PIECE_BYTES = 1 << 20;

/**
 * A file's text in pieces of about a megabyte. UTF-16 is known by its mark; what isn't valid UTF-8 is read as
 * Windows-1252 from there on, whatever the file declares.
 */
export async function* readText(path: string, from = 0, until = Infinity): AsyncGenerator<string> {
  let decoder = new TextDecoder('utf-8', { fatal: true });
  const file = await openExportFile(path);
  try {
    for (let position = from; position < until; ) {
      const bytes = Buffer.allocUnsafe(Math.min(PIECE_BYTES, until - position));
      const { bytesRead } = await file.read(bytes, 0, bytes.length, position);
      if (!bytesRead) break;
      const piece = bytes.subarray(0, bytesRead);
      if (position === 0) decoder = markedDecoder(piece) ?? decoder;
      position += bytesRead;
      try {
        yield decoder.decode(piece, { stream: true });
      } catch {
        decoder = new TextDecoder('windows-1252');
        yield decoder.decode(piece, { stream: true });
      }
    }
  } finally {
    await file.close();
  }
}

function markedDecoder([first, second]: Uint8Array): TextDecoder | undefined {
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le');
  return first === 0xfe && second === 0xff ? new TextDecoder('utf-16be') : undefined;
}

/** Opens a file of an export. The refusal names the file: a drive may have been pulled out. */
export const openExportFile = (path: string) => open(path).catch((error) => unreadable(path, error.code));

type Damage =
  'cut-off' | 'custom-dump' | 'doctype' | 'no-restore-sql' | 'not-a-table' | 'not-a-workbook' | 'too-large';

/** Says which file can't be read, and why: it is damaged, or the system gives this code. */
export function unreadable(path: string, because: Damage | `E${string}`): never {
  const file = basename(path);
  if (because === 'custom-dump') refuse('import_custom_dump', { file });
  if (because === 'doctype') refuse('import_doctype', { file });
  return refuse(because.startsWith('E') ? 'import_unreadable' : 'import_damaged', { file, because });
}
