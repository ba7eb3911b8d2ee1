import { groupBy } from '#shared/group-by.ts';
import type { InvoiceResult } from '#shared/healthnet/paid-lines.ts';
import type { Database } from '../../core/database.ts';

/* Which memos each file names, and what a reply says of them: an index of `cns_files.content`. */

export function indexFac(db: Database, fileId: number, numbers: readonly number[]): void {
  db.run`DELETE FROM cns_file_memos WHERE file_id = ${fileId}`;
  for (const number of numbers) {
    db.run`INSERT INTO cns_file_memos (file_id, number) VALUES (${fileId}, ${number})`;
  }
  markIndexed(db, fileId);
}

export function indexRetfac(
  db: Database,
  fileId: number,
  results: readonly (InvoiceResult & { number: number })[],
): void {
  db.run`DELETE FROM cns_file_memos WHERE file_id = ${fileId}`;
  for (const [number, ofMemo] of groupBy(results, (result) => result.number)) {
    db.run`
      INSERT INTO cns_file_memos (file_id, number, results) VALUES (${fileId}, ${number}, ${JSON.stringify(ofMemo)})`;
  }
  markIndexed(db, fileId);
}

const markIndexed = (db: Database, fileId: number) =>
  db.run`UPDATE cns_files SET indexed_at = datetime('now') WHERE id = ${fileId}`;

export const numbersOf = (db: Database, fileId: number): number[] =>
  db.all<{ number: number }>`SELECT DISTINCT number FROM cns_file_memos WHERE file_id = ${fileId}`.map(
    ({ number }) => number,
  );
