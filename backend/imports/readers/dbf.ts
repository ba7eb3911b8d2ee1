/*
 * Turns a dBase, Clipper or FoxPro table into columns and batches of typed cells. Opening reads
 * the header, which tells where each field lies in a record, how memos are stored and which code
 * page the texts have; the file is then closed. Records are read when a caller runs `pieces()`,
 * which opens the table again and cuts each record by those offsets. `lostCells` fills up during
 * that run, so its counts are complete only after the last piece.
 */
import { basename, extname } from 'node:path';
import { isDay } from '#shared/dates.ts';
import { exactNumber, moment } from './cell-values.ts';
import { textDecoder } from './code-pages.ts';
import { DbfMemos } from './dbf-memos.ts';
import type {
  RecordCell,
  RecordColumn,
  RecordTable,
  RecordTableOptions,
  TableRecord,
} from './record-table.ts';
import { TableFile } from './table-file.ts';
import { unreadable } from './texts.ts';

interface Field extends RecordColumn {
  /**
   * Counted in bytes from the start of the record, whose byte 0 is the deletion mark. So the first
   * field has offset 1.
   */
  offset: number;
  size: number;
}

interface Header {
  isFoxPro: boolean;
  records: number;
  headerSize: number;
  recordSize: number;
  codePage: number;
  fields: Field[];
}

const PIECE_BYTES = 1 << 16;

/** Opens a table of dBase, Clipper or FoxPro. */
export async function openDbf(
  path: string,
  options: RecordTableOptions = {},
): Promise<Omit<RecordTable, 'rows'>> {
  const { records, headerSize, recordSize, fields, isFoxPro, ...header } = await readHeader(path);
  const codePage = options.codePage ?? header.codePage;
  const lostCells = new Map<string, number>();
  return {
    name: basename(path, extname(path)),
    codePage,
    columns: fields.map(({ name, type, kind }) => ({ name, type, kind })),
    records,
    lostCells,
    async *pieces() {
      const decode = textDecoder(codePage);
      const memos = new DbfMemos(path, isFoxPro);
      // Null from the memo reader means that the cell has no text, undefined that its text can't
      // be found. Only the latter counts as lost, though both end up as null in the row.
      const readMemo = ({ name, kind }: Field, pointer: Buffer): RecordCell => {
        // Returns before the memo file is opened, so with this option it may be absent and no cell
        // counts as lost.
        if (options.withoutMemos) return null;
        const bytes = memos.read(pointer);
        if (bytes === undefined) lostCells.set(name, (lostCells.get(name) ?? 0) + 1);
        if (!bytes?.length) return null;
        return kind === 'bytes' ? bytes : decode(bytes.toString('latin1')).replace(/\0+$/, '');
      };
      const file = await TableFile.open(path);
      try {
        // Pieces hold whole records, so no cell is split between two reads. With records of 200
        // bytes, a piece has 327 of them, or 65,400 bytes.
        const perPiece = Math.max(1, Math.floor(PIECE_BYTES / recordSize));
        for (let first = 0; first < records; first += perPiece) {
          const count = Math.min(perPiece, records - first);
          const piece = await file.read(headerSize + first * recordSize, count * recordSize);
          // Converted once for all cells that are written as text.
          const text = piece.toString('latin1');
          const read: TableRecord[] = [];
          for (let start = 0; start < piece.length; start += recordSize) {
            const cells = fields.map((field): RecordCell => {
              const { type, offset, size } = field;
              const [from, until] = [start + offset, start + offset + size];
              // "latin1" gives one character per byte, so the byte offsets also fit `text`.
              // Decoding must come after the cut: a code page with two-byte characters would shift
              // all later cells.
              if (type === 'C') return decode(withoutPadding(text, from, until)) || null;
              if ('NFDL'.includes(type)) return readWritten(type, withoutPadding(text, from, until));
              const bytes = piece.subarray(from, until);
              return isMemo(type, size) ? readMemo(field, bytes) : readBinary(type, bytes);
            });
            // Deleted records are handed on with their mark, and the caller decides about them.
            read.push({ isDeleted: piece[start] === DELETED, cells });
          }
          yield read;
        }
      } finally {
        // Runs too when the caller stops before the last piece.
        await file.close();
        memos.close();
      }
    },
  };
}
const DELETED = 0x2a;

async function readHeader(path: string): Promise<Header> {
  const file = await TableFile.open(path);
  try {
    const start = await file.read(0, 32);
    const [records, headerSize, recordSize] = [
      start.readUInt32LE(4),
      start.readUInt16LE(8),
      start.readUInt16LE(10),
    ];
    if (headerSize < 33 || file.size < headerSize + records * recordSize) unreadable(path, 'cut-off');
    const descriptors = await file.read(32, headerSize - 32);
    // The sizes decide which reading is right: with the deletion mark they must add up to the
    // record's size. A text of 300 characters has the bytes 44 and 1; read as 44, it leaves the
    // sum 256 short, and the second reading (44 + 1 × 256) fits.
    const fields =
      [false, true]
        .map((hasLongTexts) => readFields(descriptors, hasLongTexts))
        .find((list) => recordSize === 1 + list.reduce((sum, field) => sum + field.size, 0)) ??
      unreadable(path, 'not-a-table');
    // Columns are dropped only here, after the offsets are set, because their bytes still take up
    // room in each record.
    return {
      // FoxPro 2 and Visual FoxPro.
      isFoxPro: start[0] === 0xf5 || start[0]! >> 4 === 3,
      records,
      headerSize,
      recordSize,
      codePage: codePages[start[29]!] ?? DOS_CODE_PAGE,
      // FoxPro's list of empty cells is no column.
      fields: fields.filter(({ type }) => type !== '0'),
    };
  } finally {
    await file.close();
  }
}

/** Clipper keeps the length of texts beyond 255 characters in the place of their decimals, too. */
function readFields(descriptors: Buffer, hasLongTexts: boolean): Field[] {
  const fields: Field[] = [];
  for (let at = 0, offset = 1; at + 32 <= descriptors.length && descriptors[at] !== 0x0d; at += 32) {
    const type = String.fromCharCode(descriptors[at + 11]!);
    const size = hasLongTexts && type === 'C' ? descriptors.readUInt16LE(at + 16) : descriptors[at + 16]!;
    // The name ends at the first zero byte; whatever follows in its 11 bytes is ignored.
    const name = descriptors
      .toString('latin1', at, at + 11)
      .replace(/\0.*$/s, '')
      .trim();
    fields.push({ name, type, kind: kindOf(type, size), offset, size });
    offset += size;
  }
  return fields;
}

const kinds: Record<string, RecordColumn['kind']> = {
  C: 'text',
  D: 'date',
  F: 'number',
  I: 'number',
  L: 'yes-or-no',
  M: 'text',
  N: 'number',
  T: 'timestamp',
  Y: 'number',
};

/** "B" is a number in FoxPro, and a picture or sound in dBase. */
const kindOf = (type: string, size: number): RecordColumn['kind'] =>
  kinds[type] ?? (type === 'B' && size === 8 ? 'number' : 'bytes');

/**
 * Must agree with `kindOf` on the size of "B": eight bytes are the number itself, any other size
 * points to a memo.
 */
const isMemo = (type: string, size: number) => 'MGP'.includes(type) || (type === 'B' && size !== 8);

/** Cells end in blanks, and some programs fill them with zero bytes. */
function withoutPadding(text: string, from: number, until: number): string {
  let end = until;
  while (end > from && (text.charCodeAt(end - 1) === 32 || text.charCodeAt(end - 1) === 0)) end--;
  return text.slice(from, end);
}

/**
 * What fits no rule stays as text instead of being lost: "T" gives true, "n" false, "?" null, but
 * "x" remains "x".
 */
function readWritten(type: string, written: string): RecordCell {
  const text = written.trim();
  if (!text || (type === 'L' && text === '?')) return null;
  if (type === 'L') return /^[ty]$/i.test(text) || (/^[fn]$/i.test(text) ? false : text);
  return type === 'D' ? dayOf(text) : exactNumber(text);
}

/** Most days stand in a table many times. */
const days = new Map<string, string | null>();

/**
 * "20240131" becomes "2024-01-31" and "00000000" null; what `isDay` refuses is returned as
 * written. Null is a known result too, hence the comparison with undefined. Once the map is full,
 * further days are worked out each time.
 */
function dayOf(text: string): string | null {
  const known = days.get(text);
  if (known !== undefined) return known;
  const day = text.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3');
  const found = day === '0000-00-00' ? null : isDay(day) ? day : text;
  if (days.size < 100_000) days.set(text, found);
  return found;
}

/**
 * "B" needs no check of its length, since `isMemo` has already taken the other sizes. "Y" counts
 * ten-thousandths: 123456 is 12.3456.
 */
function readBinary(type: string, bytes: Buffer): RecordCell {
  if (type === 'I' && bytes.length === 4) return bytes.readInt32LE();
  if (type === 'B') return bytes.readDoubleLE();
  if (type === 'Y' && bytes.length === 8) return Number(bytes.readBigInt64LE()) / 10_000;
  if (type === 'T' && bytes.length === 8) return timestamp(bytes);
  // A copy, because `bytes` is a view of the piece and would keep all of it in memory.
  return Uint8Array.from(bytes);
}

/** The day's number, and the milliseconds since midnight. */
function timestamp(bytes: Buffer): string | null {
  const day = bytes.readInt32LE();
  // Blank, or nothing entered.
  if (day <= 0 || day === 0x20202020) return null;
  // Day 2,460,311 is 19,723 days after 1970 began; with 43,200,000 milliseconds it gives
  // "2024-01-01 12:00:00". A day outside the calendar of `moment` is kept as its number in text.
  return moment((day - DAY_OF_1970) * 86_400_000 + bytes.readInt32LE(4)) ?? String(day);
}
const DAY_OF_1970 = 2_440_588;

/**
 * Stands in for a mark that the list below lacks, 0 included. `options.codePage` goes before both.
 */
const DOS_CODE_PAGE = 850;

/** By the header's mark for the language. */
const codePages: Record<number, number> = {
  1: 437,
  2: 850,
  3: 1252,
  8: 865,
  9: 437,
  10: 850,
  11: 437,
  13: 437,
  14: 850,
  15: 437,
  16: 850,
  17: 437,
  18: 850,
  19: 932,
  20: 850,
  21: 437,
  22: 850,
  23: 865,
  24: 437,
  25: 437,
  26: 850,
  27: 437,
  28: 863,
  29: 850,
  31: 852,
  34: 852,
  35: 852,
  36: 860,
  37: 850,
  38: 866,
  55: 850,
  64: 852,
  77: 936,
  78: 949,
  79: 950,
  80: 874,
  87: 1252,
  88: 1252,
  89: 1252,
  100: 852,
  101: 866,
  102: 865,
  103: 861,
  106: 737,
  107: 857,
  108: 863,
  120: 950,
  121: 949,
  122: 936,
  123: 932,
  124: 874,
  134: 737,
  135: 852,
  136: 857,
  200: 1250,
  201: 1251,
  202: 1254,
  203: 1253,
  204: 1257,
};
