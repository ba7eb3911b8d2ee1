import { MemoFile } from './memo-file.ts';

const END_OF_TEXT = 0x1a;
const PIECE_BYTES = 8192;
const DEFAULT_BLOCK = 512;

/** Reads the long texts of a dBase, Clipper or FoxPro table. They are in a file of their own, in numbered blocks. */
export class DbfMemos {
  readonly #table: string;
  readonly #isFoxPro: boolean;
  #file?: MemoFile;
  #blockSize = DEFAULT_BLOCK;

  constructor(table: string, isFoxPro: boolean) {
    this.#table = table;
    this.#isFoxPro = isFoxPro;
  }

  /** Returns undefined for a text that the file doesn't have. */
  read(pointer: Buffer): Buffer | null | undefined {
    // FoxPro can write the block's number as such, the others write it in digits.
    const block = pointer.length === 4 ? pointer.readUInt32LE() : Number(pointer.toString('latin1').trim());
    if (block === 0) return null;
    // Many tables name a memo file that was never written.
    this.#file ??= this.#open();
    const file = this.#file;
    const start = block * this.#blockSize;
    if (!(start > 0 && start < file.size)) return undefined;
    const head = file.read(start, 8);
    if (this.#isFoxPro) return readSized(file, start + 8, head.length < 8 ? Infinity : head.readUInt32BE(4));
    if (head.length === 8 && head.readUInt32LE() === DBASE_4_MARK)
      return readSized(file, start + 8, head.readUInt32LE(4) - 8);
    return readUntilEnd(file, start);
  }

  close(): void {
    this.#file?.close();
  }

  #open(): MemoFile {
    const file = new MemoFile(this.#table, this.#isFoxPro ? '.fpt' : '.dbt');
    const head = file.read(0, 24);
    if (head.length === 24)
      this.#blockSize = (this.#isFoxPro ? head.readUInt16BE(6) : head.readUInt16LE(20)) || DEFAULT_BLOCK;
    return file;
  }
}
const DBASE_4_MARK = 0x0008ffff;

const readSized = (file: MemoFile, start: number, size: number): Buffer | undefined =>
  size >= 0 && start + size <= file.size ? file.read(start, size) : undefined;

/** dBase III doesn't write the length. */
function readUntilEnd(file: MemoFile, start: number): Buffer {
  const pieces: Buffer[] = [];
  for (let at = start; at < file.size; at += PIECE_BYTES) {
    const piece = file.read(at, PIECE_BYTES);
    const end = piece.indexOf(END_OF_TEXT);
    pieces.push(end < 0 ? piece : piece.subarray(0, end));
    if (end >= 0) break;
  }
  return Buffer.concat(pieces);
}
