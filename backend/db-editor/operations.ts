/*
 * Checks the input of the editor's calls and passes it on. Lists of tables, columns and rows, and
 * typed queries, go to a reader process with a time limit; single rows are read and written in
 * this process on the call's own database; typed texts that write go to `executeOne` or
 * `executeAll`. What the database itself reports becomes a `sql_failed` refusal with its message,
 * through `read` for promises and `typed` for synchronous work.
 */
import { z } from 'zod';
import { count, filled } from '../core/calls/fields.ts';
import { type Call, operation } from '../core/operation.ts';
import { askProcess } from '../core/processes/process.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import type { readerTasks } from './reader.child.ts';
import { keyColumnsOf, rowOf } from './reading.ts';
import { deleteRow, executeAll, executeOne, insertRow, updateRow } from './writing.ts';

/**
 * One constant for three uses that must agree: the reader's time-out, the number named in
 * `sql_too_slow`, and the base of `seconds` below.
 */
const SECONDS = 30;
const reader = askProcess<typeof readerTasks>('db-editor-reader', {
  timeoutMs: SECONDS * 1000,
  isReused: true,
  spareMs: 60_000,
});

const table = filled;
const cell = z.union([z.string(), z.number(), z.null()]);
const values = z.record(z.string(), cell);
/**
 * An empty key is turned down here, as `isRow` would have no condition to build from it.
 */
const key = values.refine((columns) => Object.keys(columns).length > 0);
/**
 * Trimmed before its length is checked, so a text of blanks alone is turned down.
 */
const text = z.string().trim().min(1).max(1_000_000);
/**
 * Pages count from 0: page 2 with 50 rows each starts at OFFSET 100.
 */
const page = { page: count(0, 1_000_000_000), pageSize: count(50) };
const needs = 'admin';
/**
 * Five more than the reader's 30, which leaves time to answer `sql_too_slow` after the reader has
 * been ended.
 */
const seconds = SECONDS + 5;

/** A maintenance tool, for the computer that holds the databases alone. */
export const dbEditorOperations = {
  'get-db-editor-tables': operation('computer', {
    needs,
    reads: 'db-editor',
    run: (_, { db }) => read(reader.tables(db.file)),
  }),
  'get-db-editor-columns': operation('computer', {
    needs,
    reads: 'db-editor',
    input: { table },
    async run({ table }, { db }) {
      const columns = await read(reader.columns(db.file, table));
      return { columns, keyColumns: keyColumnsOf(columns) };
    },
  }),
  'get-db-editor-rows': operation('computer', {
    needs,
    reads: 'db-editor',
    seconds,
    input: {
      table,
      ...page,
      sortColumn: z.string().nullable().default(null),
      sortDirection: z.string().nullable().default(null),
      filters: z.array(z.object({ id: z.string(), value: z.unknown() })).default([]),
    },
    run: (wanted, { db }) => read(reader.rows(db.file, wanted)),
  }),
  'get-db-editor-row': operation('computer', {
    needs,
    reads: 'db-editor',
    input: { table, key },
    run: ({ table, key }, { db }) => typed(() => rowOf(db, table, key)),
  }),
  'insert-db-editor-row': operation('computer', {
    needs,
    largeInput: true,
    input: { table, values },
    run: ({ table, values }, call) => typed(() => insertRow(call, table, values)),
  }),
  'update-db-editor-row': operation('computer', {
    needs,
    largeInput: true,
    input: { table, key, changes: values },
    run: ({ table, key, changes }, call) => typed(() => updateRow(call, table, key, changes)),
  }),
  'delete-db-editor-row': operation('computer', {
    needs,
    input: { table, key },
    run: ({ table, key }, call) => typed(() => deleteRow(call, table, key)),
  }),
  /** Answers the rows of a query, and otherwise the number of changes. */
  'execute-db-editor-sql': operation('computer', {
    needs,
    seconds: 120,
    largeInput: true,
    input: { text },
    run: ({ text }, call) => execute(call, text),
  }),
  'execute-db-editor-script': operation('computer', {
    needs,
    seconds: 120,
    largeInput: true,
    input: { text },
    run: ({ text }, call) => executeAll(call, text),
  }),
  'get-db-editor-log': operation('computer', {
    needs,
    reads: 'db-editor',
    input: { ...page, table: z.string().nullable().default(null) },
    async run({ table, page, pageSize }, { db }) {
      // A null `table` makes the condition true for all entries. `id` decides between entries of
      // the same moment, so their order doesn't vary from page to page. Data is cut, since a
      // logged text alone may have a million characters.
      const all = db.all<LogEntry>`
        SELECT id, table_name, operation, row_id, substr(old_data, 1, 2000) AS old_data,
          substr(new_data, 1, 2000) AS new_data, user_id, created_at
        FROM db_editor_logs WHERE ${table} IS NULL OR table_name = ${table}
        ORDER BY created_at DESC, id DESC LIMIT ${pageSize} OFFSET ${page * pageSize}`;
      const totalCount = db.value<number>`
        SELECT count(*) FROM db_editor_logs WHERE ${table} IS NULL OR table_name = ${table}`!;
      return { rows: all, totalCount };
    },
  }),
};

interface LogEntry {
  id: number;
  table_name: string;
  operation: string;
  /**
   * Null for typed texts, which name no row.
   */
  row_id: string | null;
  old_data: string | null;
  new_data: string | null;
  user_id: number | null;
  created_at: string;
}

/**
 * Tries the text in the reader first and hands it to `executeOne` only if the database answers
 * SQLITE_READONLY. So `SELECT 1` ends with `isSelect: true`, an UPDATE is refused there without
 * effect and then runs in the writer, and a syntax error is reported at once without a second
 * attempt.
 */
async function execute(call: Call, text: string) {
  try {
    const { rows, count } = await reader.query(call.db.file, text);
    return { success: true, rows, count, isSelect: true as const };
  } catch (error) {
    // A query is what a database that is open to read accepts.
    if (!/^SQLITE_READONLY/.test(codeOf(error))) throw readable(error);
    return read(executeOne(call, text));
  }
}

async function read<Answer>(answer: Promise<Answer>): Promise<Answer> {
  return answer.catch((error) => {
    throw readable(error);
  });
}

/**
 * Takes a function rather than a value, because synchronous work would otherwise throw before this
 * `try` begins.
 */
function typed<Answer>(run: () => Answer): Answer {
  try {
    return run();
  } catch (error) {
    throw readable(error);
  }
}

/** The database's own words: who works here understands them. */
function readable(error: unknown): unknown {
  if (error instanceof Refusal) return error;
  // `refuse` throws by itself, whereas the other branches return an error for the caller to throw.
  if (codeOf(error) === 'ETIMEDOUT') refuse('sql_too_slow', { seconds: SECONDS });
  return new Refusal('sql_failed', { reason: (error as Error).message });
}

const codeOf = (error: unknown): string => String((error as NodeJS.ErrnoException).code ?? '');
