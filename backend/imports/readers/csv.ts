import type { SourceTable } from '../source.ts';
import { CsvRows } from './csv-rows.ts';
import { readText } from './texts.ts';

/** Reads a text file with one row a line. Quoted cells may hold separators and line breaks. */
export async function readCsv(path: string, name: string, delimiter = ';'): Promise<SourceTable> {
  const strayQuotes: number[] = [];
  const rows = readRows(path, delimiter, strayQuotes);
  const header = await rows.next();
  const columns = header.done ? [] : header.value.map((cell) => cell.replace(/^\ufeff/, '').trim());
  return { name, columns, rows, strayQuotes };
}

async function* readRows(path: string, delimiter: string, strayQuotes: number[]): AsyncGenerator<string[]> {
  let rest = '';
  let reader: CsvRows | undefined;
  for await (const piece of readText(path)) {
    rest += piece;
    // A carriage return at the end may be followed by its line feed.
    const newline = reader ? undefined : /\r\n|\n|\r(?!$)/.exec(rest)?.[0];
    if (newline) reader = new CsvRows(delimiter, newline, strayQuotes);
    if (!reader) continue;
    const { rows, end } = reader.read(rest, false);
    rest = rest.slice(end);
    yield* rows;
  }
  if (rest) yield* (reader ?? new CsvRows(delimiter, '\n', strayQuotes)).read(rest, true).rows;
}
