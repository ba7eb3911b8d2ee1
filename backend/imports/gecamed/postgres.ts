import type { Client as PostgresClient } from 'pg';
import { refuse } from '../../core/refusal.ts';
import type { SourceTable } from '../source.ts';

export interface PostgresServer {
  host: string;
  port: number;
  database: string;
  user: string;
  password: string;
}

const SECONDS = 30;

/** Runs one query that can't change anything. Returns its rows, or what the server said. */
export async function queryPostgres(
  server: PostgresServer,
  query: string,
): Promise<{ rows: unknown[] } | { error: string }> {
  let client: PostgresClient | undefined;
  try {
    client = await connect(server, {
      options: '-c default_transaction_read_only=on',
      query_timeout: SECONDS * 1000,
      statement_timeout: SECONDS * 1000,
    });
    // The extended protocol takes a single statement, so that the text can't leave the transaction and go on.
    await client.query('BEGIN READ ONLY');
    const { rows } = await client.query({ text: query, queryMode: 'extended' } as { text: string });
    return { rows };
  } catch (error) {
    return { error: reasonOf(error) };
  } finally {
    await client?.end().catch(() => {});
  }
}

/** Rows that one FETCH brings. Those with long cells, such as stored documents, come in small groups. */
const [MOST_ROWS, MOST_LONG_ROWS] = [2000, 50];

/**
 * The tables of a running database, as its dump would have them. They are read in one transaction, so that they fit
 * together while people go on working. A table that the user may not read is listed as unreadable.
 */
export async function* readDatabase(server: PostgresServer): AsyncGenerator<SourceTable> {
  const client = await connect(server, { keepAlive: true }).catch(refuseUnanswered);
  const query = (text: string): Promise<(string | null)[][]> =>
    client
      .query<(string | null)[]>({ text, rowMode: 'array', types: asSent })
      .then(({ rows }) => rows, refuseUnanswered);
  try {
    await query('BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY');
    for (const setting of dumpSettings) await query(`SET LOCAL ${setting}`);
    const columns = await query(listColumns);
    const tables = Map.groupBy(columns, ([schema, table]) => `${quoted(schema!)}.${quoted(table!)}`);
    for (const [table, cells] of tables) {
      const [[schema, name, , isReadable, hasLongCells]] = cells as [string[]];
      const names = cells.map(([, , column]) => column!);
      async function* rows() {
        if (isReadable !== 't') refuse('import_damaged', { file: name! });
        // ONLY: the rows of a table that inherits from this one come with their own.
        await query(
          `DECLARE export NO SCROLL CURSOR FOR SELECT ${names.map(quoted).join()} FROM ONLY ${table}`,
        );
        const fetch = `FETCH ${hasLongCells === 't' ? MOST_LONG_ROWS : MOST_ROWS} FROM export`;
        for (let found = await query(fetch); found.length; found = await query(fetch)) yield* found;
        await query('CLOSE export');
      }
      yield {
        name: schema === 'public' ? name! : `${schema}.${name}`,
        columns: names,
        rows: rows(),
        isOptional: isReadable !== 't',
      };
    }
  } finally {
    await client.end().catch(() => {});
  }
}

/** Each cell is the text that stands in a dump. */
const asSent = { getTypeParser: () => (text: string) => text } as never;
const dumpSettings = [
  'DateStyle = ISO',
  // All digits. The oldest servers know no 3.
  'extra_float_digits = 2',
  // Each scan begins with the first row.
  'synchronize_seqscans = off',
  'statement_timeout = 0',
];

/** By table, in the order of a dump, with whether the user may read it and whether some cells are stored apart. */
const listColumns = `SELECT nspname, relname, attname,
    has_schema_privilege(pg_namespace.oid, 'USAGE') AND has_table_privilege(pg_class.oid, 'SELECT'),
    CASE WHEN reltoastrelid <> 0 THEN pg_relation_size(reltoastrelid) > 0 END
  FROM pg_class JOIN pg_namespace ON pg_namespace.oid = relnamespace JOIN pg_attribute ON attrelid = pg_class.oid
  WHERE relkind = 'r' AND attnum > 0 AND NOT attisdropped AND nspname !~ '^pg_|^information_schema$'
  ORDER BY nspname, relname, attnum`;

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/**
 * Encrypts the connection wherever the server can. A practice's server has signed its certificate itself, and may be as old
 * as the program.
 */
async function connect(server: PostgresServer, options: object): Promise<PostgresClient> {
  const { Client } = (await import('pg')).default;
  const encryption = {
    rejectUnauthorized: false,
    minVersion: 'TLSv1' as const,
    ciphers: 'DEFAULT@SECLEVEL=0',
  };
  const attempt = async (ssl: typeof encryption | false) => {
    const client = new Client({ ...server, ...options, ssl, connectionTimeoutMillis: 10_000 });
    // What is lost later fails the query. A server that goes away after the answer is no fault of ours.
    client.on('error', () => {});
    await client.connect();
    return client;
  };
  return attempt(encryption).catch((error) =>
    withoutEncryption.test(`${error.code} ${error.message}`) ? attempt(false) : Promise.reject(error),
  );
}

/** It has none, has one that is too old for us, or takes only connections in clear. */
const withoutEncryption = /does not support SSL|ERR_SSL|EPROTO|no pg_hba\.conf entry.*SSL (on|encryption)/;

const reasonOf = (error: unknown): string => {
  const { message, code } = error as { message?: string; code?: string };
  return message || String(code);
};

const refuseUnanswered = (error: unknown): never => refuse('sync_no_connection', { reason: reasonOf(error) });
