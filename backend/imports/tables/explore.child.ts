import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { reportAlive, serveProcess } from '../../core/processes/process.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { openRecordTable, type RecordCell } from '../readers/record-table.ts';
import { listTableFiles } from '../readers/table-folder.ts';
import { refuseUnreadable } from '../readers/unreadable.ts';

/** What a clipboard still takes. */
const LONGEST_COPY = 100_000_000;

/** The tables of a folder. One that can't be opened has the reason in place of its counts. */
async function list(folder: string, ending: '.dbf' | '.db') {
  const tables = [];
  const files = await listTableFiles(folder, ending).catch((error) => refuseUnreadable(error, folder));
  for (const path of files.values()) {
    const file = path.slice(folder.length).replace(/^[\\/]+/, '');
    const { size } = await stat(path);
    try {
      const { records, columns } = await openRecordTable(path);
      tables.push({ file, size, records, columns: columns.length, error: null });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      tables.push({ file, size, records: null, columns: null, error: error.code });
    }
  }
  return tables;
}

/** The structure of a table, and its first rows. */
async function read(folder: string, file: string, most: number) {
  const { codePage, records, columns, rows } = await openRecordTable(join(folder, file));
  const shown: { isDeleted: boolean; cells: (string | number | boolean | null)[] }[] = [];
  if (most)
    for await (const { isDeleted, cells } of rows()) {
      shown.push({ isDeleted, cells: cells.map(withoutBytes) });
      if (shown.length % 1000 === 0) reportAlive();
      if (shown.length === most) break;
    }
  return { file, codePage, records, columns, rows: shown };
}

const withoutBytes = (cell: RecordCell) => (cell instanceof Uint8Array ? `(${cell.length} B)` : cell);

/** The structure and the first rows of one table, or of all, as JSON for the clipboard. */
async function copy(
  folder: string,
  { ending, file, most }: { ending: '.dbf' | '.db'; file?: string; most: number },
) {
  const files = file ? [file] : (await list(folder, ending)).map((table) => table.file);
  const texts: string[] = [];
  let [rows, length] = [0, 0];
  for (const name of files) {
    const table = await read(folder, name, most).catch((error) => {
      if (file || !(error instanceof Refusal)) throw error;
      return { file: name, error: error.code, rows: [], columns: [] };
    });
    const text = JSON.stringify(copyForm(table), null, 2);
    rows += table.rows.length;
    length += text.length;
    if (length > LONGEST_COPY) refuse('import_copy_too_long');
    texts.push(text);
  }
  return { tables: files.length, rows, text: file ? texts[0]! : `[\n${texts.join(',\n')}\n]` };
}

type Preview = Pick<Awaited<ReturnType<typeof read>>, 'columns' | 'rows'>;

const copyForm = ({ columns, rows, ...table }: Preview) => ({
  ...table,
  fields: columns.map(({ name, type }) => ({ name, type })),
  // Two columns may have one name, so that a row is a list of cells.
  rows: rows.map(({ isDeleted, cells }) => (isDeleted ? { deleted: cells } : cells)),
});

export const exploreTasks = serveProcess({ list, read, copy });
