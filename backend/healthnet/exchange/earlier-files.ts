import type { Database } from '../../core/database.ts';
import { memoNumbersIn } from '../messages/fac.ts';
import { parseRetfac } from '../messages/replies.ts';
import { indexFac, indexRetfac } from './file-memos.ts';

/** Indexes the files that an earlier version has stored. */
export function indexEarlierFiles(db: Database): void {
  const files = db.all<{ id: number; kind: string; content: Uint8Array }>`
    SELECT id, kind, content FROM cns_files
    WHERE indexed_at IS NULL AND kind IN ('FAC', 'RETFAC') AND state <> 'error' AND content IS NOT NULL`;
  for (const { id, kind, content } of files) {
    const xml = Buffer.from(content).toString();
    db.transaction(() => {
      db.run`UPDATE cns_files SET indexed_at = datetime('now') WHERE id = ${id}`;
      if (kind === 'FAC') return indexFac(db, id, memoNumbersIn(xml));
      const { results, extras } = parseRetfac(xml);
      db.run`UPDATE cns_files SET extras = ${JSON.stringify(extras)} WHERE id = ${id}`;
      indexRetfac(db, id, results);
    });
  }
}
