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
  const { Client } = (await import('pg')).default;
  const client = new Client({
    ...server,
    options: '-c default_transaction_read_only=on',
    connectionTimeoutMillis: 10_000,
    query_timeout: SECONDS * 1000,
    statement_timeout: SECONDS * 1000,
  });
  // A server that goes away after the answer is no fault of ours.
  client.on('error', () => {});
  try {
    await client.connect();
    // The extended protocol takes a single statement, so that the text can't leave the transaction and go on.
    await client.query('BEGIN READ ONLY');
    const { rows } = await client.query({ text: query, queryMode: 'extended' } as { text: string });
    return { rows };
  } catch (error) {
    const { message, code } = error as { message?: string; code?: string };
    return { error: message || String(code) };
  } finally {
    await client.end().catch(() => {});
  }
}
