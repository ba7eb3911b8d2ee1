/*
 * Lays out binary table files by hand: a header that describes the fields, then blocks of fixed
 * size filled with records of fixed length. `fieldOf` looks at all values of a column to choose
 * its type, and gives back the function that writes one cell. Long texts and pictures go through
 * `Memos` into a second file, and the record keeps only a pointer to them. The table must
 * therefore be built before anyone asks whether its memos are needed.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { removeDiacritics } from '#shared/text.ts';
import { columnsOf, type SampleRow } from './write-tables.ts';

type Cell = SampleRow[string] | Uint8Array;
export type ParadoxRow = Record<string, Cell>;
interface Field {
  name: string;
  code: number;
  size: number;
  /**
   * Gets no empty value. `cell` is a zeroed view of exactly `size` bytes in the table's body, to
   * be filled in place.
   */
  write(value: NonNullable<Cell>, cell: Buffer, memos: Memos): void;
}

const BLOCK_BYTES = 16_384;
/**
 * The number of the next block, that of the previous one, and the offset of the last record, two
 * bytes each.
 */
const BLOCK_HEAD = 6;
const WINDOWS_1252 = 1252;
/** Where the fields are described, and how long the table's name before theirs is. */
const [FIELDS, TABLE_NAME_BYTES] = [0x78, 261];

/** Writes tables as Paradox 7 does, each with a file for its long texts and pictures. */
export function writeParadoxTables(
  folder: string,
  tables: Readonly<Record<string, readonly ParadoxRow[]>>,
): void {
  mkdirSync(folder, { recursive: true });
  for (const [name, rows] of Object.entries(tables)) {
    // One for each table, filled by `tableOf` as a side effect; `hasAny` means nothing before
    // that.
    const memos = new Memos();
    writeFileSync(join(folder, `${name}.DB`), tableOf(name, rows, memos));
    if (memos.hasAny) writeFileSync(join(folder, `${name}.MB`), memos.bytes());
  }
}

function tableOf(name: string, rows: readonly ParadoxRow[], memos: Memos): Buffer {
  const fields = columnsOf(rows).map((column) =>
    fieldOf(
      column,
      rows.map((row) => row[column]),
    ),
  );
  const recordSize = fields.reduce((sum, { size }) => sum + size, 0);
  // Records do not cross blocks, so one must fit into 16,378 bytes. With records of 100 bytes a
  // block holds 163, and 200 rows take two blocks. A table without rows has no block at all.
  const perBlock = Math.floor((BLOCK_BYTES - BLOCK_HEAD) / recordSize);
  const blocks = Math.ceil(rows.length / perBlock);
  const body = Buffer.alloc(blocks * BLOCK_BYTES);
  for (let block = 0; block < blocks; block++) {
    const start = block * BLOCK_BYTES;
    const records = rows.slice(block * perBlock, (block + 1) * perBlock);
    // Blocks are numbered from 1 while `block` counts from 0. The first of two thus has next 2 and
    // previous 0, the second next 0 and previous 1.
    body.writeUInt16LE(block + 1 < blocks ? block + 2 : 0, start);
    body.writeUInt16LE(block, start + 2);
    // Where the last record begins, counted from the first: 16,200 for 163 records of 100 bytes.
    body.writeInt16LE((records.length - 1) * recordSize, start + 4);
    let at = start + BLOCK_HEAD;
    for (const row of records)
      for (const { name: column, size, write } of fields) {
        const value = row[column];
        // An empty cell keeps its zeros, which stand for blank. `false` and 0 must pass this test,
        // for they are written with other bytes.
        if (value !== null && value !== undefined && value !== '')
          write(value, body.subarray(at, at + size), memos);
        // Moves on after blank cells too, or later fields would slip out of place.
        at += size;
      }
  }
  return Buffer.concat([headerOf(name, fields, { recordSize, blocks, records: rows.length }), body]);
}

function headerOf(
  name: string,
  fields: readonly Field[],
  { recordSize, blocks, records }: Record<'recordSize' | 'blocks' | 'records', number>,
): Buffer {
  const names = Buffer.from(fields.map((field) => `${field.name}\0`).join(''), 'latin1');
  // Each field takes six bytes, of which only type and size are filled in below. Three fields put
  // the table's name at 120 + 18 + 4 = 142 and the field names at 403.
  const tableNameAt = FIELDS + 6 * fields.length + 4;
  const namesAt = tableNameAt + TABLE_NAME_BYTES;
  // Rounded up to whole 2048 bytes. The first block follows directly, so the size stored at offset
  // 2 must be the real length.
  const size = Math.ceil((namesAt + names.length + 2 * fields.length + 16) / 2048) * 2048;
  const header = Buffer.alloc(size);
  header.writeUInt16LE(recordSize);
  header.writeUInt16LE(size, 2);
  header[4] = NO_INDEX;
  header[5] = BLOCK_BYTES / 1024;
  header.writeUInt32LE(records, 6);
  for (const at of [0x0a, 0x0c, 0x10]) header.writeUInt16LE(blocks, at);
  header.writeUInt16LE(blocks ? 1 : 0, 0x0e);
  header.writeUInt16LE(fields.length, 0x21);
  header[0x39] = PARADOX_7;
  header.writeUInt16LE(WINDOWS_1252, 0x6a);
  for (const [index, { code, size: length }] of fields.entries()) {
    header[FIELDS + 2 * index] = code;
    // A single byte, which is why `fieldOf` allows short texts up to 255 bytes only.
    header[FIELDS + 2 * index + 1] = length;
    header.writeUInt16LE(index + 1, namesAt + names.length + 2 * index);
  }
  header.write(`${name}.DB`, tableNameAt, 'latin1');
  names.copy(header, namesAt);
  return header;
}
const [NO_INDEX, PARADOX_7] = [2, 12];

/** The type that holds all values of a column. */
function fieldOf(name: string, values: readonly Cell[]): Field {
  const filled = values.filter((value) => value !== null && value !== undefined && value !== '');
  // A column without any value passes no test and becomes a text of one byte.
  const all = (test: (value: Cell) => boolean) => filled.length > 0 && filled.every(test);
  if (all((value) => typeof value === 'boolean'))
    return { name, code: 9, size: 1, write: (value, cell) => cell.writeUInt8(value ? 0x81 : 0x80) };
  if (all((value) => typeof value === 'number'))
    return { name, code: 6, size: 8, write: (value, cell) => writeNumber(Number(value), cell) };
  if (all((value) => /^\d{4}-\d\d-\d\d$/.test(String(value))))
    return { name, code: 2, size: 4, write: (value, cell) => writeDay(String(value), cell) };
  // Measured in encoded bytes, as the cell is.
  const longest = filled.reduce<number>((most, value) => Math.max(most, contentOf(value).length), 1);
  const isText = !filled.some((value) => value instanceof Uint8Array);
  if (isText && longest < 256)
    return { name, code: 1, size: longest, write: (value, cell) => contentOf(value).copy(cell) };
  // The ten bytes are the pointer that `Memos.add` writes. A single value of bytes makes the whole
  // column binary, its texts included.
  return {
    name,
    code: isText ? 12 : 13,
    size: 10,
    write: (value, cell, memos) => memos.add(contentOf(value), cell),
  };
}

/** The code page lacks some letters, which people write without their accent. */
const contentOf = (value: Cell): Buffer =>
  value instanceof Uint8Array
    ? Buffer.from(value)
    : iconv.encode(String(value).replace(/[ćč]/gi, removeDiacritics), 'win1252');

/** The bytes sort like the numbers. */
function writeNumber(value: number, cell: Buffer): void {
  cell.writeDoubleBE(value);
  const bits = cell.readBigUInt64BE();
  // A positive number has its sign bit flipped, a negative one all its bits: 1 begins with BFF0
  // and -1 with 400F, so -1 sorts first. The mask is needed because `~` makes a bigint negative.
  cell.writeBigUInt64BE(value < 0 ? ~bits & 0xffff_ffff_ffff_ffffn : bits ^ (1n << 63n));
}

/** Days are counted from 1 January of the year 1. */
const writeDay = (day: string, cell: Buffer): number =>
  cell.writeUInt32BE(Date.parse(day) / 86_400_000 + 719_163 + 2 ** 31);

/** The file for what is too long for a record. Each content has blocks of its own. */
class Memos {
  /**
   * The first block is no content but keeps the start of the file, so `hasAny` looks for more than
   * one.
   */
  readonly #blocks: Buffer[] = [Buffer.alloc(MEMO_BLOCK)];
  #size = MEMO_BLOCK;

  get hasAny(): boolean {
    return this.#blocks.length > 1;
  }

  add(content: Buffer, cell: Buffer): void {
    // 5000 bytes and the head of 9 need two blocks, 8192 bytes.
    const count = Math.ceil((MEMO_HEAD + content.length) / MEMO_BLOCK);
    const block = Buffer.alloc(count * MEMO_BLOCK);
    block[0] = 2;
    block.writeUInt16LE(count, 1);
    block.writeUInt32LE(content.length, 3);
    block.writeUInt16LE(1, 7);
    content.copy(block, MEMO_HEAD);
    // `#size` is still the offset where this block will begin, so it may grow only afterwards.
    // Offsets are multiples of 4096, and the sum sets their low byte to 0xff: the first content is
    // at 0x10ff.
    cell.writeUInt32LE(this.#size + 0xff, 0);
    cell.writeUInt32LE(content.length, 4);
    cell.writeUInt16LE(1, 8);
    this.#blocks.push(block);
    this.#size += block.length;
  }

  bytes = (): Buffer => Buffer.concat(this.#blocks);
}
const [MEMO_BLOCK, MEMO_HEAD] = [4096, 9];
