import type { HealthNetAnomaly, HealthNetExtras } from '#shared/healthnet/records.ts';
import { parseJson } from '#shared/json.ts';
import { type Database, type DoctorData, sql, update } from '../../core/database.ts';
import { isFromElsewhere } from '../../db/install-id.ts';
import { parseRetfac, type Retfac } from '../messages/replies.ts';
import { releaseMemos } from './billing-changes.ts';
import { hasLeft, indexRetfac, isResult, numbersOf } from './file-memos.ts';
import { recordLostFac } from './lost-file.ts';
import { extrasOfReplies, settlePayments } from './payments.ts';
import { storeReply } from './stored-replies.ts';

interface FacRow {
  id: number;
  state: string;
  reference: string;
  period: string | null;
  extras: string | null;
}

/** Applies the CNS's answer to a billing file, and its corrections of earlier ones. */
export function applyRetfac(here: DoctorData, name: string, xml: string): void {
  const { db } = here;
  const retfac = parseRetfac(xml);
  const { fileReference, extras } = retfac;
  db.transaction(() => {
    recordLostFac(db, name, retfac);
    const fac = db.get<FacRow>`
      SELECT id, state, reference, period, extras FROM cns_files AS fac
      WHERE kind = 'FAC' AND direction = 'up' AND reference = ${fileReference} AND ${hasLeft} ORDER BY id DESC LIMIT 1`;
    // The same content under another name is one reply.
    const isRepeated = db.value`
      SELECT 1 FROM cns_files WHERE kind = 'RETFAC' AND state <> 'error' AND reference = ${fileReference}
        AND content = ${Buffer.from(xml)}`;
    const id = storeReply(here, 'RETFAC', name, xml, {
      reference: fileReference,
      period: fac?.period,
      extras: JSON.stringify(extras),
      state: fac ? 'replied' : 'unmatched',
    });
    if (isRepeated) return;
    indexRetfac(db, id, retfac.results);
    if (fac) markAnswered(here, fac, retfac);
    settlePayments(here, numbersOf(db, id));
  });
}

function markAnswered(
  { db }: DoctorData,
  fac: FacRow,
  { entryDate, groupAnomalies, ...reply }: Retfac,
): void {
  const isRefused = groupAnomalies.length > 0 && !isAnyAnswered(db, fac);
  // The doctor's other place sends its memos again, and tells it with the next import.
  if (isRefused && isFromElsewhere(db, 'cns_files', fac.id)) return;
  if (isRefused) releaseMemos(db, fac.id);
  const sentTwice = isRefused ? [] : takeMemosBack(db, fac, reply.results);
  const known: number[] = (parseJson(fac.extras) as HealthNetExtras | undefined)?.sentTwice ?? [];
  const allTwice = [...new Set([...known, ...sentTwice])];
  update(db, 'cns_files', fac.id, {
    state: isRefused ? 'rejected' : 'replied',
    // The answer proves that the file arrived, whatever was known of its upload.
    send: null,
    sent_at: sql`coalesce(sent_at, final_at)`,
    ack_at: sql`coalesce(ack_at, ${entryDate})`,
    reply_at: sql`datetime('now')`,
    reject_reason: isRefused ? reasonOf(groupAnomalies) : null,
    extras: JSON.stringify({
      ...extrasOfReplies(db, fac.reference),
      ...(allTwice.length && { sentTwice: allTwice }),
    }),
    updated_at: sql`datetime('now')`,
  });
}

/** Whether any reply to a billing file says what becomes of one of its memos. */
const isAnyAnswered = (db: Database, { id, reference }: FacRow): boolean =>
  !!db.value`
    SELECT 1 FROM cns_file_memos AS named JOIN cns_files AS reply ON reply.id = named.file_id
    WHERE reply.kind = 'RETFAC' AND reply.state = 'replied' AND reply.reference = ${reference}
      AND ${isResult(sql`named`)} AND named.number IN (SELECT number FROM cns_file_memos WHERE file_id = ${id})`;

const reasonOf = (anomalies: readonly HealthNetAnomaly[]): string =>
  anomalies
    .map(({ type, code, motif }) => [code, motif ?? type].filter(Boolean).join(' '))
    .filter(Boolean)
    .join(' ; ');

/**
 * The CNS has answered a file that the user had marked as rejected, or a memo that he had given up waiting for. These
 * memos come back from a new file that still waits. Returns the numbers of those that have left again, or whose sessions
 * may have: deleted ones, and those that have lost a line since.
 */
function takeMemosBack(db: Database, fac: FacRow, results: Retfac['results']): number[] {
  const answers = results.filter(({ kind }) => kind === 'result');
  const isNamed = sql`number IN ${sql.list(answers.map(({ number }) => number))}`;
  const isReleased = sql`file_id IS NOT ${fac.id}
    AND number IN (SELECT number FROM cns_file_memos WHERE file_id = ${fac.id})
    AND ${fac.state === 'rejected' ? sql`1` : isNamed}`;
  const isGone = sql`(deleted_at IS NOT NULL
    OR EXISTS (SELECT 1 FROM cns_files WHERE id = file_id AND final_at IS NOT NULL))`;
  const answered = answers.flatMap(({ lines }) => lines.map(({ reference }) => reference));
  const sentTwice = db.all<{ number: number }>`
    SELECT number FROM cns_memos WHERE ${isReleased} AND (${isGone} OR EXISTS (
      SELECT value FROM ${sql.list(answered)} WHERE value LIKE number || '-%'
      EXCEPT SELECT line_reference FROM cns_memo_lines WHERE memo_id = cns_memos.id)) ORDER BY number`;
  db.run`
    UPDATE cns_memos SET file_id = ${fac.id}, rejected_file_id = NULL, updated_at = datetime('now')
    WHERE ${isReleased} AND NOT ${isGone}`;
  return sentTwice.map(({ number }) => number);
}
