/*
 * Keeps the authors of imported rows in a table of their own, keyed by table name and local id. An
 * import notes them, and readers look them up by row ids or by patient. A row without an entry
 * counts as the database's own.
 */
import type { Origin } from '#shared/records/aggregate.ts';
import { authorKey, recordKinds } from '#shared/records/kinds.ts';
import { type Database, sql } from '../core/database.ts';

/* Who wrote the visits and documents that an import inserted. It never changes, whoever corrects them and sends them on. */

export interface Author {
  code: string;
  name: string | null;
}

/**
 * Several kinds may share a table; the set keeps it from being queried twice.
 */
const writtenTables: readonly string[] = [
  ...new Set(['consultation_data', ...Object.values(recordKinds).map(({ table }) => table)]),
];

export function noteAuthor(db: Database, table: string, id: number, { code, name }: Author): void {
  // Rows of other tables are passed over silently. Noting a row again replaces its entry.
  if (writtenTables.includes(table))
    db.run`INSERT OR REPLACE INTO exchange_authors (table_name, local_id, doctor_code, doctor_name)
      VALUES (${table}, ${id}, ${code}, ${name})`;
}

/** Returns the authors of those rows that aren't the database's own, by id. */
export const findAuthors = (db: Database, table: string, ids: readonly number[]): Map<number, Author> =>
  new Map(
    db.all<Author & { id: number }>`
      SELECT local_id AS id, doctor_code AS code, doctor_name AS name FROM main.exchange_authors
      WHERE table_name = ${table} AND local_id IN ${sql.list(ids)}`.map(({ id, ...author }) => [id, author]),
  );

export function listDocumentAuthors(db: Database, patientIds: readonly number[]): Record<string, Origin> {
  // Without any imported row, this spares one query for each table.
  if (!db.value`SELECT 1 FROM exchange_authors LIMIT 1`) return {};
  return Object.fromEntries(
    writtenTables.flatMap((table) =>
      db.all<Author & { id: number }>`
        SELECT id, doctor_code AS code, doctor_name AS name FROM ${sql.named(table)}
        JOIN exchange_authors ON table_name = ${table} AND local_id = id
        WHERE patient_id IN ${sql.list(patientIds)}`.map(({ id, code, name }) => [
        authorKey(table, id),
        { doctorCode: code, doctorName: name || code },
      ]),
    ),
  );
}

export const isAuthor = (value: unknown): value is Author => {
  // Object turns null and undefined into an empty object, which can be destructured and then fails
  // the check on code.
  const { code, name } = Object(value);
  return typeof code === 'string' && code !== '' && (name === null || typeof name === 'string');
};
