import type { FileHandle } from 'node:fs/promises';
import { openExportFile, unreadable } from './texts.ts';

/** Each reading takes a while on a busy computer, so that it brings more than was asked for. */
const WINDOW_BYTES = 1 << 20;

/** Reads parts of a table's file, mostly one after the other. */
export class TableFile {
  readonly size: number;
  readonly #path: string;
  readonly #file: FileHandle;
  #window = Buffer.alloc(0);
  #start = 0;

  private constructor(path: string, file: FileHandle, size: number) {
    this.#path = path;
    this.#file = file;
    this.size = size;
  }

  static async open(path: string): Promise<TableFile> {
    const file = await openExportFile(path);
    return new TableFile(path, file, (await file.stat()).size);
  }

  /** The file is cut off if it ends before. */
  async read(position: number, length: number): Promise<Buffer> {
    if (position < this.#start || position + length > this.#start + this.#window.length) {
      const bytes = Buffer.allocUnsafe(Math.max(length, WINDOW_BYTES));
      const { bytesRead } = await this.#file
        .read(bytes, 0, bytes.length, position)
        .catch((error) => unreadable(this.#path, error.code));
      this.#window = bytes.subarray(0, bytesRead);
      this.#start = position;
    }
    const at = position - this.#start;
    if (at + length > this.#window.length) unreadable(this.#path, 'cut-off');
    return this.#window.subarray(at, at + length);
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}
