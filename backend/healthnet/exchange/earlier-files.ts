import { type Database, sql } from '../../core/database.ts';
import { memoNumbersIn } from '../messages/fac.ts';
import { parseRetfac } from '../messages/replies.ts';
import { hasLeft, indexFac, indexRetfac, isResult } from './file-memos.ts';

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
  indexLostFacs(db);
}

/** A colleague's copy of a file that `recordLostFac` has recorded: it has no content, but its replies name the memos. */
function indexLostFacs(db: Database): void {
  const isLost = sql`fac.kind = 'FAC' AND fac.content IS NULL AND fac.indexed_at IS NULL AND ${hasLeft}`;
  db.transaction(() => {
    db.run`
      INSERT INTO cns_file_memos (file_id, number)
      SELECT DISTINCT fac.id, named.number FROM cns_files AS fac
        JOIN cns_files AS reply ON reply.reference = fac.reference AND reply.kind = 'RETFAC'
        JOIN cns_file_memos AS named ON named.file_id = reply.id
      WHERE ${isLost} AND ${isResult(sql`named`)}`;
    db.run`UPDATE cns_files AS fac SET indexed_at = datetime('now') WHERE ${isLost}`;
  });
}
