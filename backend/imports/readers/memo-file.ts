import { closeSync, fstatSync, openSync, readdirSync, readSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import { refuse } from '../../core/refusal.ts';
import { unreadable } from './texts.ts';

/** The file beside a table that holds its long texts and pictures. */
export class MemoFile {
  readonly size: number;
  readonly #file: number;
  readonly #path: string;

  /** The file has the table's name with another ending, in capitals or not. */
  constructor(table: string, ending: '.dbt' | '.fpt' | '.mb') {
    const folder = dirname(table);
    const memo = `${basename(table, extname(table))}${ending}`;
    const found =
      guard(table, () => readdirSync(folder)).find((file) => file.toLowerCase() === memo.toLowerCase()) ??
      refuse('import_memo_missing', { file: basename(table), memo });
    this.#path = join(folder, found);
    this.#file = guard(this.#path, () => openSync(this.#path, 'r'));
    this.size = fstatSync(this.#file).size;
  }

  /** Returns fewer bytes at the end of the file. */
  read(position: number, length: number): Buffer {
    const bytes = Buffer.allocUnsafe(Math.max(0, Math.min(length, this.size - position)));
    const count = bytes.length
      ? guard(this.#path, () => readSync(this.#file, bytes, 0, bytes.length, position))
      : 0;
    return bytes.subarray(0, count);
  }

  close(): void {
    closeSync(this.#file);
  }
}

function guard<Result>(path: string, action: () => Result): Result {
  try {
    return action();
  } catch (error) {
    return unreadable(path, Object(error).code);
  }
}
