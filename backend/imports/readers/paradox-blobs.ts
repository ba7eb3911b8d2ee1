import { MemoFile } from './memo-file.ts';
import { PART_BYTES, type ParadoxCipher } from './paradox-cipher.ts';

/** Each cell ends in ten bytes that say where its content is, and how long. */
const POINTER_BYTES = 10;
const BLOCK_BYTES = 4096;
const [WHOLE_BLOCKS, SHARED_BLOCK] = [2, 3];
const ENTRIES_PER_BLOCK = 64;

/** Reads long texts and pictures of a Paradox table. Short ones are in its records, the others in a file of their own. */
export class ParadoxBlobs {
  readonly #table: string;
  readonly #cipher: ParadoxCipher | null;
  #file?: MemoFile;

  constructor(table: string, cipher: ParadoxCipher | null) {
    this.#table = table;
    this.#cipher = cipher;
  }

  /** Returns undefined for a content that the file doesn't have. */
  read(cell: Buffer): Buffer | null | undefined {
    const start = cell.length - POINTER_BYTES;
    if (start < 0) return undefined;
    const length = cell.readUInt32LE(start + 4);
    if (length <= start) return length ? cell.subarray(0, length) : null;
    const block = cell.readUInt32LE(start) & ~0xff;
    const head = this.#read(block, 12 + 5 * ENTRIES_PER_BLOCK);
    let at = block + 9;
    if (head[0] === SHARED_BLOCK) {
      // The place within the block, in units of 16 bytes.
      const place = head[12 + 5 * cell[start]!];
      if (!place || place * 16 + length > BLOCK_BYTES) return undefined;
      at = block + place * 16;
    } else if (head[0] !== WHOLE_BLOCKS || head.length < 7 || head.readUInt32LE(3) !== length)
      return undefined;
    const content = this.#read(at, length);
    return content.length === length ? content : undefined;
  }

  #read(position: number, length: number): Buffer {
    this.#file ??= new MemoFile(this.#table, '.mb');
    if (!this.#cipher) return this.#file.read(position, length);
    const before = position % PART_BYTES;
    const parts = Math.ceil((before + length) / PART_BYTES);
    const stored = this.#file.read(position - before, parts * PART_BYTES);
    return this.#cipher.readMemos(stored).subarray(before, before + length);
  }

  close(): void {
    this.#file?.close();
  }
}

/** A formatted text begins with the kind and the length of each of its parts. The first is the text itself. */
export function textOfFormatted(content: Buffer): Buffer {
  if (content.length < 8) return content;
  const start = 2 + 6 * content.readUInt16LE();
  return content.subarray(start, start + content.readUInt32LE(4));
}

/** A picture is stored behind its length. */
export function withoutGraphicHead(content: Buffer): Buffer {
  const hasHead = content.length > 8 && content.readUInt32LE() === GRAPHIC_MARK;
  return hasHead && content.readUInt32LE(4) === content.length - 8 ? content.subarray(8) : content;
}
const GRAPHIC_MARK = 0x01000001;
