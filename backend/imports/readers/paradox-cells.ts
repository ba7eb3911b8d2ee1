import { exactNumber, moment } from './cell-values.ts';
import type { RecordCell, RecordColumn } from './record-table.ts';

/** Reads the cell of this size at a place of its block. */
export type CellReader = (block: Buffer, at: number, size: number) => RecordCell;

interface CellKind {
  type: string;
  kind: RecordColumn['kind'];
  /** Where the field says how many decimals it has instead. */
  size?: number;
  /** Texts, and what is in the memo file, are read with the table. */
  read?: CellReader;
}

/** What Paradox calls the types of its fields, by their codes. */
export const cellReaders: Record<number, CellKind> = {
  1: { type: 'Alpha', kind: 'text' },
  2: { type: 'Date', kind: 'date', read: day },
  3: { type: 'Short', kind: 'number', read: signed },
  4: { type: 'Long', kind: 'number', read: signed },
  5: { type: 'Currency', kind: 'number', read: double },
  6: { type: 'Number', kind: 'number', read: double },
  9: { type: 'Logical', kind: 'yes-or-no', read: (block, at) => block[at] === 0x81 },
  12: { type: 'Memo', kind: 'text' },
  13: { type: 'BLOb', kind: 'bytes' },
  14: { type: 'Formatted memo', kind: 'text' },
  15: { type: 'OLE', kind: 'bytes' },
  16: { type: 'Graphic', kind: 'bytes' },
  20: { type: 'Time', kind: 'time', read: timeOfDay },
  21: { type: 'Timestamp', kind: 'timestamp', read: timestamp },
  22: { type: 'Autoincrement', kind: 'number', read: signed },
  23: { type: 'BCD', kind: 'number', size: 17, read: decimal },
  24: {
    type: 'Bytes',
    kind: 'bytes',
    read: (block, at, size) => Uint8Array.from(block.subarray(at, at + size)),
  },
};

/** An empty cell has only zeros. Numbers never do: their first bit is turned over. */
export function isNothing(block: Buffer, at: number, size: number): boolean {
  for (let place = at; place < at + size; place++) if (block[place]) return false;
  return true;
}

function signed(block: Buffer, at: number, size: number): number {
  return block.readUIntBE(at, size) - 2 ** (size * 8 - 1);
}

/** Negative numbers have all their bits turned over, so that the bytes sort like the numbers. */
function double(block: Buffer, at: number): number {
  // Of the others, only the sign is.
  if (block[at]! & 0x80) return -block.readDoubleBE(at);
  return Buffer.from(block.subarray(at, at + 8).map((byte) => ~byte)).readDoubleBE();
}

/** Paradox counts from 1 January of the year 1. */
const DAYS_BEFORE_1970 = 719_163;
const MS_PER_DAY = 86_400_000;

/** Most days stand in a table many times. */
const days = new Map<number, string>();

function day(block: Buffer, at: number): string {
  const number = signed(block, at, 4);
  const known = days.get(number);
  if (known) return known;
  const found = moment((number - DAYS_BEFORE_1970) * MS_PER_DAY)?.slice(0, 10) ?? String(number);
  if (days.size < 100_000) days.set(number, found);
  return found;
}

function timeOfDay(block: Buffer, at: number): string {
  const ms = signed(block, at, 4);
  return (ms >= 0 && ms < MS_PER_DAY && moment(ms)?.slice(11)) || String(ms);
}

function timestamp(block: Buffer, at: number): string {
  const ms = double(block, at);
  return moment(ms - DAYS_BEFORE_1970 * MS_PER_DAY) ?? String(ms);
}

/** Two digits a byte, after a first byte with the sign and the number of decimals. */
function decimal(block: Buffer, at: number, size: number): RecordCell {
  const bytes = block.subarray(at, at + size);
  const isNegative = !(bytes[0]! & 0x80);
  const decimals = bytes[0]! & 0x3f;
  // Behind the digits that it has computed, Paradox leaves what was in its memory.
  const stored = Buffer.from(bytes.subarray(1).map((byte) => (isNegative ? ~byte : byte)));
  const [digits] = /^\d*/.exec(stored.toString('hex'))!;
  const whole = digits.slice(0, 32 - decimals).replace(/^0+(?=\d)/, '') || '0';
  const fraction = digits.slice(32 - decimals).replace(/0+$/, '');
  return exactNumber(`${isNegative ? '-' : ''}${whole}${fraction && `.${fraction}`}`);
}
