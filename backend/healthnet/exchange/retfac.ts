import { inEuros } from '#shared/healthnet/amounts.ts';
import type { InvoiceResult } from '#shared/healthnet/paid-lines.ts';
import { cents } from '#shared/money.ts';
import { type Database, type DoctorData, sql, update } from '../../core/database.ts';
import { parseRetfac, type Retfac } from '../messages/replies.ts';
import { hasLeft, indexRetfac, numbersOf } from './file-memos.ts';
import { settlePayments } from './payments.ts';
import { storeReply } from './stored-replies.ts';

interface FacRow {
  id: number;
  state: string;
  period: string | null;
}

/** Applies the CNS's answer to a billing file, and its corrections of earlier ones. */
export function applyRetfac(here: DoctorData, name: string, xml: string): void {
  const { db } = here;
  const retfac = parseRetfac(xml);
  const { fileReference, extras } = retfac;
  db.transaction(() => {
    const fac = db.get<FacRow>`
      SELECT id, state, period FROM cns_files AS fac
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

function markAnswered({ db }: DoctorData, fac: FacRow, { entryDate, extras, results }: Retfac): void {
  const sentTwice = fac.state === 'rejected' ? takeMemosBack(db, fac.id, results) : [];
  const paid = results
    .filter(({ kind }) => kind === 'result')
    .reduce((sum, result) => sum + paidOf(result), 0);
  update(db, 'cns_files', fac.id, {
    state: 'replied',
    // The answer proves that the file arrived, whatever was known of its upload.
    send: null,
    sent_at: sql`coalesce(sent_at, final_at)`,
    ack_at: sql`coalesce(ack_at, ${entryDate})`,
    reply_at: sql`datetime('now')`,
    reject_reason: null,
    extras: JSON.stringify({ ...extras, paid: inEuros(paid), ...(sentTwice.length && { sentTwice }) }),
    updated_at: sql`datetime('now')`,
  });
}

const paidOf = ({ lines, paidNet }: InvoiceResult) =>
  lines.length ? lines.reduce((sum, line) => sum + cents(line.paid), 0) : cents(paidNet);

/**
 * The CNS has answered a file that the user had marked as rejected. Its memos come back from a new file that still
 * waits. Returns the numbers of those that have left again, or whose sessions may have: deleted ones, and those that
 * have lost a line since.
 */
function takeMemosBack(db: Database, facId: number, results: Retfac['results']): number[] {
  const carried = sql`number IN (SELECT number FROM cns_file_memos WHERE file_id = ${facId})`;
  const isGone = sql`(deleted_at IS NOT NULL
    OR EXISTS (SELECT 1 FROM cns_files WHERE id = file_id AND final_at IS NOT NULL AND id <> ${facId}))`;
  const answered = results.flatMap(({ lines }) => lines.map(({ reference }) => reference));
  const sentTwice = db.all<{ number: number }>`
    SELECT number FROM cns_memos WHERE ${carried} AND (${isGone} OR EXISTS (
      SELECT value FROM ${sql.list(answered)} WHERE value LIKE number || '-%'
      EXCEPT SELECT line_reference FROM cns_memo_lines WHERE memo_id = cns_memos.id)) ORDER BY number`;
  db.run`
    UPDATE cns_memos SET file_id = ${facId}, rejected_file_id = NULL, updated_at = datetime('now')
    WHERE ${carried} AND NOT ${isGone}`;
  return sentTwice.map(({ number }) => number);
}
