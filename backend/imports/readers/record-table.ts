import { extname } from 'node:path';
import type { SourceTable } from '../source.ts';

/** Opens a table of dBase, Clipper or FoxPro (.dbf), or of Paradox (.db). */
export async function openRecordTable(path: string, options: RecordTableOptions = {}): Promise<RecordTable> {
  const table =
    extname(path).toLowerCase() === '.db'
      ? await (await import('./paradox.ts')).openParadoxTable(path, options)
      : await (await import('./dbf.ts')).openDbf(path, options);
  async function* rows() {
    for await (const piece of table.pieces()) yield* piece;
  }
  return { ...table, rows };
}

/** In the staging file, "1" marks a record that the program had deleted. */
export const DELETED_COLUMN = 'is_deleted';

/**
 * For the staging file: numbers as texts, like in every other export, and without the records that were deleted, or with
 * their mark.
 */
export function asSourceTable(table: RecordTable, withDeleted = false): SourceTable {
  async function* rows() {
    for await (const piece of table.pieces())
      for (const { isDeleted, cells } of piece)
        if (withDeleted) yield [...cells.map(textOrBytes), isDeleted ? '1' : '0'];
        else if (!isDeleted) yield cells.map(textOrBytes);
  }
  const columns = table.columns.map(({ name }) => name);
  return {
    name: table.name,
    columns: withDeleted ? [...columns, DELETED_COLUMN] : columns,
    rows: rows(),
    lostCells: table.lostCells,
  };
}

const textOrBytes = (cell: RecordCell): string | Uint8Array | null => {
  if (typeof cell === 'boolean') return cell ? '1' : '0';
  return typeof cell === 'number' ? String(cell) : cell;
};

/**
 * A table of dBase or Paradox, as its file holds it. It feeds the staging file and the table explorer. A cell that can't
 * be what its column says is given as the stored text, never as a guess.
 */
export interface RecordTable {
  /** "PATIENT", without the file's ending. */
  name: string;
  /** In which texts were decoded: what the user has chosen, or else what the header says. */
  codePage: number;
  columns: readonly RecordColumn[];
  /** How many records the header names, deleted ones included. */
  records: number;
  /** By column, how many long texts and pictures the memo file turned out not to have. Their cells are null. */
  lostCells: ReadonlyMap<string, number>;
  /** One record at a time, in the order of the file. */
  rows(): AsyncIterable<TableRecord>;
  /** The same, as many at a time as the file was read: much faster for a whole table. */
  pieces(): AsyncIterable<readonly TableRecord[]>;
}

export interface RecordColumn {
  name: string;
  /** The file's own name for it, as the explorer shows it: "Alpha", "N". */
  type: string;
  /** A date is "YYYY-MM-DD", a time of day "HH:MM:SS", both together with a blank between them. */
  kind: 'text' | 'number' | 'date' | 'time' | 'timestamp' | 'yes-or-no' | 'bytes';
}

export interface TableRecord {
  isDeleted: boolean;
  cells: readonly RecordCell[];
}

export type RecordCell = string | number | boolean | Uint8Array | null;

export interface RecordTableOptions {
  /** In place of the header's mark, which is often wrong. */
  codePage?: number;
  /** Leaves out long texts and pictures: they are in a second file, which then needn't be there. */
  withoutMemos?: true;
}
