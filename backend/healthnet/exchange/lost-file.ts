import { type Database, insert, sql } from '../../core/database.ts';
import { isFromElsewhere, lastIdBeforeCopy } from '../../db/install-id.ts';
import { parseHealthNetFileName } from '../messages/file-names.ts';
import type { Retfac } from '../messages/replies.ts';
import { providerCode } from '../records/people.ts';
import { hasLeft, indexFac, numbersOf } from './file-memos.ts';

/**
 * A billing file that left after the backup that was restored since is missing here, and its memos wait again. Its answer
 * names them, so the file is recorded as sent before the answer is applied. Only the doctor's own code counts: in an
 * association, another member's memos may have the same numbers.
 */
export function recordLostFac(
  db: Database,
  replyName: string,
  { fileReference, entryDate, results }: Retfac,
): void {
  if (parseHealthNetFileName(replyName)?.billerCode !== providerCode(db)) return;
  const known = db.get<{ id: number; isLost: 0 | 1 }>`
    SELECT id, content IS NULL AS isLost FROM cns_files AS fac
    WHERE kind = 'FAC' AND direction = 'up' AND reference = ${fileReference} AND ${hasLeft} ORDER BY id DESC`;
  // The CNS may answer the memos of a lost file one after the other.
  if (known && !known.isLost) return;
  const named = results.filter(({ kind }) => kind === 'result').map(({ number }) => number);
  // Also those that have left again since, in another month's file: the CNS refuses them there.
  const numbers = db.all<{ id: number; number: number }>`
    SELECT id, number FROM cns_memos
    WHERE mode = 'TP' AND number IN ${sql.list(named)} AND id <= ${lastIdBeforeCopy(db, 'cns_memos')}`
    .filter(({ id }) => !isFromElsewhere(db, 'cns_memos', id))
    .map(({ number }) => number);
  if (!numbers.length) return;
  const id =
    known?.id ??
    insert(db, 'cns_files', {
      kind: 'FAC',
      direction: 'up',
      name: fileReference,
      reference: fileReference,
      period: /^\d{4}-\d{2}(?=[A-Z])/.exec(fileReference)?.[0],
      state: 'sent',
      sent_at: sql`coalesce(${entryDate}, datetime('now'))`,
      indexed_at: sql`datetime('now')`,
    });
  indexFac(db, id, [...new Set([...numbersOf(db, id), ...numbers])]);
}
