import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import { refuse } from '../../core/refusal.ts';

const PIECE_BYTES = 1 << 20;

/**
 * A file's text in pieces of about a megabyte, which end with a line where they can. UTF-16 is known by its mark. Anything else
 * is UTF-8 or Windows-1252, whatever the file declares: `DetectingDecoder` decides.
 */
export async function* readText(path: string, from = 0, until = Infinity): AsyncGenerator<string> {
  const file = await openExportFile(path);
  try {
    let marked: TextDecoder | undefined;
    const detecting = new DetectingDecoder();
    let rest = Buffer.alloc(0);
    for (let position = from; position < until; ) {
      const bytes = Buffer.allocUnsafe(rest.length + Math.min(PIECE_BYTES, until - position));
      bytes.set(rest);
      const { bytesRead } = await file.read(bytes, rest.length, bytes.length - rest.length, position);
      if (!bytesRead) break;
      const piece = bytes.subarray(0, rest.length + bytesRead);
      if (position === 0) marked = markedDecoder(piece);
      position += bytesRead;
      const end = marked ? piece.length : endOfLines(piece);
      yield marked?.decode(piece, { stream: true }) ?? detecting.decode(piece.subarray(0, end));
      rest = piece.subarray(end);
    }
    if (rest.length) yield detecting.decode(rest);
  } finally {
    await file.close();
  }
}

/** Where the last whole line ends, or in a very long line the last whole character. */
function endOfLines(bytes: Buffer): number {
  const end = bytes.lastIndexOf(LINE_FEED) + 1;
  if (end) return end;
  let start = bytes.length;
  while (start > bytes.length - 4 && (bytes[start - 1]! & 0xc0) === 0x80) start--;
  return (bytes[start - 1] ?? 0) >= 0xc0 ? start - 1 : bytes.length;
}
const LINE_FEED = 0x0a;

/**
 * Reads UTF-8 or Windows-1252, whichever most accents are. A text may be cut within one, and lines of both kinds may stand in
 * one file: where UTF-8 prevails, each line is judged by itself.
 */
class DetectingDecoder {
  readonly #strict = new TextDecoder('utf-8', { fatal: true });
  readonly #utf8 = new TextDecoder();
  readonly #windows = new TextDecoder('windows-1252');
  /** What the pieces before say: above 0 for UTF-8. It helps to judge one with hardly any accents. */
  #before = 0;

  decode(bytes: Buffer): string {
    let text: string | undefined;
    try {
      text = this.#strict.decode(bytes);
    } catch {
      // The accents tell what it is.
    }
    // In UTF-8, an accent takes more bytes than characters.
    const balance = this.#before + (text === undefined ? weighAccents(bytes)! : bytes.length - text.length);
    this.#before = Math.max(-MOST_BEFORE, Math.min(balance, MOST_BEFORE));
    if (balance < 0) return this.#windows.decode(bytes);
    return text ?? this.#decodeLines(bytes);
  }

  #decodeLines(bytes: Buffer): string {
    let text = '';
    let decoded = 0;
    for (let start = 0; start < bytes.length; ) {
      const end = bytes.indexOf(LINE_FEED, start) + 1 || bytes.length;
      const balance = weighAccents(bytes, start, end);
      if (balance !== null && balance <= 0) {
        text += this.#utf8.decode(bytes.subarray(decoded, start));
        text += this.#windows.decode(bytes.subarray(start, end));
        decoded = end;
      }
      start = end;
    }
    return text + this.#utf8.decode(bytes.subarray(decoded));
  }
}
const MOST_BEFORE = 20;

/**
 * Above 0 if most characters beyond ASCII are whole in UTF-8, and null without any. One alone proves little: "é »" in Windows-1252 can be a Chinese
 * sign. But nobody writes "Ã¼", which is what a Latin accent would be.
 */
function weighAccents(bytes: Uint8Array, start = 0, end = bytes.length): number | null {
  let balance: number | null = null;
  for (let at = start; at < end; at++) {
    const byte = bytes[at]!;
    if (byte < 0x80) continue;
    const length = byte < 0xc2 || byte > 0xf4 ? 1 : byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4;
    let next = at + 1;
    while (next < at + length && next < end && (bytes[next]! & 0xc0) === 0x80) next++;
    const isWhole = length > 1 && next === at + length;
    if (isWhole) at = next - 1;
    balance = (balance ?? 0) + (!isWhole ? -1 : byte <= 0xc3 ? LATIN_WEIGHT : 1);
  }
  return balance;
}
const LATIN_WEIGHT = 3;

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
