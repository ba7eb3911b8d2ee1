import { groupBy } from '#shared/group-by.ts';
import type { InvoiceResult } from '#shared/healthnet/paid-lines.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';

/*
 * Which memos each file names, and what a reply says of them: an index of `cns_files.content`. Whoever stores a content
 * sets `indexed_at` with it, since each update of such a row writes the whole content anew.
 */

export function indexFac(db: Database, fileId: number, numbers: readonly number[]): void {
  db.run`DELETE FROM cns_file_memos WHERE file_id = ${fileId}`;
  db.run`INSERT INTO cns_file_memos (file_id, number) SELECT ${fileId}, value FROM ${sql.list(numbers)}`;
}

export function indexRetfac(
  db: Database,
  fileId: number,
  results: readonly (InvoiceResult & { number: number })[],
): void {
  db.run`DELETE FROM cns_file_memos WHERE file_id = ${fileId}`;
  const byMemo = [...groupBy(results, ({ number }) => number)];
  const rows = byMemo.map(([number, ofMemo]) => [number, JSON.stringify(ofMemo)]);
  db.run`
    INSERT INTO cns_file_memos (file_id, number, results)
    SELECT ${fileId}, value ->> 0, value ->> 1 FROM json_each(${JSON.stringify(rows)})`;
}

export const numbersOf = (db: Database, fileId: number): number[] =>
  db.all<{ number: number }>`SELECT DISTINCT number FROM cns_file_memos WHERE file_id = ${fileId}`.map(
    ({ number }) => number,
  );

/** Whether a reply answers the billing of a memo, not only corrects what was paid before. */
export const isResult = (named: Sql) => sql`instr(${named}.results, '"kind":"result"')`;

/**
 * Whether a billing file, `fac`, has begun to leave. Until then, a reply to its reference answers somebody else's: that
 * of another member of the association, or one that this practice sent after the backup that was restored since.
 */
export const hasLeft = sql`(fac.final_at IS NOT NULL OR fac.sent_at IS NOT NULL)`;
