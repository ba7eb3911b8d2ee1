import { exactNumber, moment } from './cell-values.ts';
import type { RecordCell, RecordColumn } from './record-table.ts';

export type CellReader = (bytes: Buffer) => RecordCell;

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
  9: { type: 'Logical', kind: 'yes-or-no', read: ([byte]) => byte === 0x81 },
  12: { type: 'Memo', kind: 'text' },
  13: { type: 'BLOb', kind: 'bytes' },
  14: { type: 'Formatted memo', kind: 'text' },
  15: { type: 'OLE', kind: 'bytes' },
  16: { type: 'Graphic', kind: 'bytes' },
  20: { type: 'Time', kind: 'time', read: timeOfDay },
  21: { type: 'Timestamp', kind: 'timestamp', read: timestamp },
  22: { type: 'Autoincrement', kind: 'number', read: signed },
  23: { type: 'BCD', kind: 'number', size: 17, read: decimal },
  24: { type: 'Bytes', kind: 'bytes', read: (bytes) => Uint8Array.from(bytes) },
};

/** An empty cell has only zeros. Numbers never do: their first bit is turned over. */
export const isNothing = (bytes: Buffer): boolean => bytes.every((byte) => byte === 0);

function signed(bytes: Buffer): number {
  const half = 2 ** (bytes.length * 8 - 1);
  return bytes.readUIntBE(0, bytes.length) - half;
}

/** Negative numbers have all their bits turned over, so that the bytes sort like the numbers. */
function double(bytes: Buffer): number {
  const bits = bytes.readBigUInt64BE();
  const isPositive = bits >> 63n;
  turned.setBigUint64(0, isPositive ? bits ^ (1n << 63n) : ~bits);
  return turned.getFloat64(0);
}
const turned = new DataView(new ArrayBuffer(8));

/** Paradox counts from 1 January of the year 1. */
const DAYS_BEFORE_1970 = 719_163;
const MS_PER_DAY = 86_400_000;

function day(bytes: Buffer): string {
  const days = signed(bytes);
  return moment((days - DAYS_BEFORE_1970) * MS_PER_DAY)?.slice(0, 10) ?? String(days);
}

function timeOfDay(bytes: Buffer): string {
  const ms = signed(bytes);
  return (ms >= 0 && ms < MS_PER_DAY && moment(ms)?.slice(11)) || String(ms);
}

function timestamp(bytes: Buffer): string {
  const ms = double(bytes);
  return moment(ms - DAYS_BEFORE_1970 * MS_PER_DAY) ?? String(ms);
}

/** Two digits a byte, after a first byte with the sign and the number of decimals. */
function decimal(bytes: Buffer): RecordCell {
  const isNegative = !(bytes[0]! & 0x80);
  const decimals = bytes[0]! & 0x3f;
  // Behind the digits that it has computed, Paradox leaves what was in its memory.
  const stored = Buffer.from(bytes.subarray(1).map((byte) => (isNegative ? ~byte : byte)));
  const [digits] = /^\d*/.exec(stored.toString('hex'))!;
  const whole = digits.slice(0, 32 - decimals).replace(/^0+(?=\d)/, '') || '0';
  const fraction = digits.slice(32 - decimals).replace(/0+$/, '');
  return exactNumber(`${isNegative ? '-' : ''}${whole}${fraction && `.${fraction}`}`);
}
