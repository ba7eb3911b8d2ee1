import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import type { ColumnMapping } from '#shared/imports/lists/columns.ts';
import { valueText } from '#shared/imports/values.ts';
import { refuse } from '../../core/refusal.ts';
import { readCsv } from '../readers/csv.ts';
import { readText, unreadable } from '../readers/texts.ts';
import { readWorkbook } from '../readers/workbook.ts';
import type { SourceTable } from '../source.ts';
import type { ListFile } from './person-list.ts';

export interface ListTable extends Pick<SourceTable, 'columns' | 'strayQuotes'> {
  /** Every cell as text. */
  rows: AsyncIterable<readonly string[]>;
}

/** Reads the first table of a file, by its ending. The first row names the columns. */
export async function readListTable(file: ListFile): Promise<ListTable> {
  const table = await openTable(file);
  return { ...table, rows: textsOf(table.rows) };
}

/**
 * The rows of a list whose columns the user has named. Excel saves a long number as text the way it shows it: most digits
 * of "1,98001E+12" are lost.
 */
export async function* readMappedRows(
  { rows }: ListTable,
  { name }: ListFile,
  mapping: ColumnMapping,
): AsyncGenerator<readonly string[]> {
  const used = new Set(Object.values(mapping));
  for await (const row of rows) {
    const number = row.find((cell, column) => used.has(column) && /^\d([.,]\d+)?E\+\d+$/i.test(cell));
    if (number) refuse('import_rounded_numbers', { file: name, number });
    yield row;
  }
}

function openTable(file: ListFile): Promise<Pick<SourceTable, 'columns' | 'rows' | 'strayQuotes'>> {
  const ending = extname(file.name).toLowerCase();
  if (ending === '.xlsx') return readWorkbook(file.path, file.name);
  if (ending === '.xls') return readOldWorkbook(file);
  return readSeparated(file);
}

async function* textsOf(rows: SourceTable['rows']): AsyncGenerator<string[]> {
  for await (const row of rows)
    yield Array.from(row, (cell) => (cell instanceof Uint8Array ? '' : valueText(cell)));
}

async function readOldWorkbook({ path }: ListFile): Promise<Pick<SourceTable, 'columns' | 'rows'>> {
  const { read, utils } = await import('@e965/xlsx');
  try {
    const { SheetNames, Sheets } = read(await readFile(path), { dense: true });
    const sheet = Sheets[SheetNames[0]!]!;
    const [columns = [], ...rows] = utils.sheet_to_json<(string | number | null)[]>(sheet, {
      header: 1,
      defval: null,
      raw: true,
    });
    return { columns: columns.map(valueText), rows: eachOf(rows) };
  } catch {
    return unreadable(path, 'not-a-workbook');
  }
}

async function* eachOf<Item>(items: readonly Item[]): AsyncGenerator<Item> {
  yield* items;
}

/** Spreadsheets of other languages write commas or tabs. */
async function readSeparated({ name, path }: ListFile): Promise<SourceTable> {
  let start = '';
  for await (const piece of readText(path)) {
    start = piece;
    break;
  }
  const [header = ''] = start.split(/[\r\n]/, 1);
  // Excel reads this line itself, and shows the next one as the first.
  const named = /^\ufeff?"?sep=([^"])/i.exec(header)?.[1];
  const table = await readCsv(path, name, named ?? mostFrequent(header));
  if (!named) return table;
  const first = await table.rows[Symbol.asyncIterator]().next();
  return { ...table, columns: first.done ? [] : first.value.map((cell) => valueText(cell as string)) };
}

const mostFrequent = (header: string): string =>
  [';', ',', '\t'].reduce((best, each) =>
    header.split(each).length > header.split(best).length ? each : best,
  );
