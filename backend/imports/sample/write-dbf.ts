import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { DBFFile } from 'dbffile';
import iconv from 'iconv-lite';
import { columnsOf, type SampleRow } from './write-tables.ts';

/** The column that marks a row as deleted, instead of being written. */
const DELETED = '*';

/** Writes a dBase III table as DOS programs do, with a file for its long texts. Days are written "YYYY-MM-DD". */
export async function writeDbf(path: string, rows: readonly SampleRow[]): Promise<void> {
  mkdirSync(dirname(path), { recursive: true });
  const fields = columnsOf(rows)
    .filter((name) => name !== DELETED)
    .map((name) =>
      fieldOf(
        name,
        rows.map((row) => row[name] ?? null),
      ),
    );
  const table = await DBFFile.create(path, fields, { encoding: 'cp850' });
  const memos = new Memos();
  const written = ({ type, isLong }: Field, value: SampleRow[string]) => {
    if (!value) return value ?? null;
    if (isLong) return memos.add(String(value));
    return type === 'D' ? new Date(String(value)) : value;
  };
  await table.appendRecords(
    rows.map((row) =>
      Object.fromEntries(fields.map((field) => [field.name, written(field, row[field.name])])),
    ),
  );
  const bytes = readFileSync(path);
  if (memos.hasAny) {
    // The package writes no memo fields: theirs were written as texts with the numbers of their blocks.
    bytes[0] = WITH_MEMOS;
    for (const [index, { isLong }] of fields.entries()) if (isLong) bytes.write('M', 32 * (index + 1) + 11);
    writeFileSync(path.replace(/\.dbf$/i, '.DBT'), memos.bytes());
  }
  for (const [index, row] of rows.entries())
    if (row[DELETED]) bytes.write('*', bytes.readUInt16LE(8) + index * bytes.readUInt16LE(10));
  writeFileSync(path, bytes);
}

interface Field {
  name: string;
  type: 'C' | 'N' | 'D';
  size: number;
  decimalPlaces?: number;
  isLong?: boolean;
}

function fieldOf(name: string, values: readonly SampleRow[string][]): Field {
  const filled = values.filter((value) => value !== null && value !== '');
  if (filled.length && filled.every((value) => typeof value === 'number'))
    return { name, type: 'N', size: 12, decimalPlaces: filled.every(Number.isInteger) ? 0 : 2 };
  if (filled.length && filled.every((value) => /^\d{4}-\d\d-\d\d$/.test(String(value))))
    return { name, type: 'D', size: 8 };
  const longest = filled.reduce<number>((most, value) => Math.max(most, String(value).length), 1);
  const isLong = longest > LONGEST_TEXT || filled.some((value) => /\n|^\{\\rtf/.test(String(value)));
  return { name, type: 'C', size: isLong ? 10 : longest, isLong };
}
const LONGEST_TEXT = 254;
const WITH_MEMOS = 0x83;

/** The file for long texts. Each begins a block of its own, and ends with a mark. */
class Memos {
  readonly #blocks = [Buffer.alloc(MEMO_BLOCK)];
  #next = 1;

  get hasAny(): boolean {
    return this.#blocks.length > 1;
  }

  /** Returns the number of its first block. */
  add(text: string): string {
    const bytes = Buffer.concat([iconv.encode(text, 'cp850'), Buffer.from([0x1a, 0x1a])]);
    const count = Math.ceil(bytes.length / MEMO_BLOCK);
    this.#blocks.push(Buffer.concat([bytes, Buffer.alloc(count * MEMO_BLOCK - bytes.length)]));
    const block = this.#next;
    this.#next += count;
    return String(block).padStart(10);
  }

  bytes = (): Buffer => Buffer.concat(this.#blocks);
}
const MEMO_BLOCK = 512;
