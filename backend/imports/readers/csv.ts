import Papa from 'papaparse';
import type { SourceTable } from '../source.ts';
import { readText } from './texts.ts';

/** Reads a text file with one row a line. Quoted cells may hold separators and line breaks. */
export async function readCsv(path: string, name: string, delimiter = ';'): Promise<SourceTable> {
  const rows = readRows(path, delimiter);
  const header = await rows.next();
  const columns = header.done ? [] : header.value.map((cell) => cell.replace(/^\ufeff/, '').trim());
  return { name, columns, rows };
}

async function* readRows(path: string, delimiter: string): AsyncGenerator<string[]> {
  let rest = '';
  let newline: string | undefined;
  for await (const piece of readText(path)) {
    rest += piece;
    // A carriage return at the end may be followed by its line feed.
    newline ??= /\r\n|\n|\r(?!$)/.exec(rest)?.[0];
    if (!newline) continue;
    const { data, meta } = parse(rest, delimiter, newline, true);
    rest = rest.slice(meta.cursor);
    yield* data.filter(isFilled);
  }
  if (rest) yield* parse(rest, delimiter, newline ?? '\n', false).data.filter(isFilled);
}

const isFilled = (row: readonly string[]) => row.length > 1 || !!row[0];

/** The parser below `Papa.parse`, which can leave an unfinished last row for the next piece. */
const parse = (
  text: string,
  delimiter: string,
  newline: string,
  isUnfinished: boolean,
): { data: string[][]; meta: { cursor: number } } =>
  new Papa.Parser({ delimiter, newline: newline as '\n', quoteChar: '"' }).parse(text, 0, isUnfinished);
