import { serveProcess } from '../core/processes/process.ts';
import { readingConnection } from '../db/reading.ts';
import { columnsOf, type RowsWanted, readTyped, rowsOf, tablesOf } from './reading.ts';

/** Runs in a process of its own, which can be ended: a typed query may take for ever. */
export const readerTasks = serveProcess({
  tables: (file: string) => tablesOf(readingConnection(file)),
  columns: (file: string, table: string) => columnsOf(readingConnection(file), table),
  rows: (file: string, wanted: RowsWanted) => rowsOf(readingConnection(file), wanted),
  query: (file: string, text: string) => readTyped(readingConnection(file), text),
});
