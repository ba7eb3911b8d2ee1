import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { type Correction, refuseGoneSources, settleSources } from '../../billing/billing.ts';
import type { Hooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { refuses } from '../../core/refusal.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';

const KIND = 'healthnetSession';

const isLiveInvoice = sql`EXISTS (SELECT 1 FROM invoices
  WHERE invoices.id = private_invoice_id AND invoices.deleted_at IS NULL AND fully_deleted_at IS NULL)`;
const isOnMemo = sql`EXISTS (SELECT 1 FROM cns_memo_lines JOIN cns_memos ON cns_memos.id = memo_id
  WHERE session_id = session.id AND cns_memos.deleted_at IS NULL)`;

/** A session that a classic invoice bills to the patient. The invoice's own write links it. */
export const sessionSource = {
  kind: KIND,
  isOpen: (db: Database, { id }: { id: number }, patientId: number): boolean =>
    !!db.value`
      SELECT 1 FROM cns_sessions AS session
      WHERE id = ${id} AND patient_id = ${patientId} AND deleted_at IS NULL AND NOT ${isLiveInvoice} AND NOT ${isOnMemo}`,
  settle({ db, doctor }: DoctorData, { id }: { id: number }, invoiceId: number): void {
    const patientId = db.value<number>`
      UPDATE cns_sessions SET private_invoice_id = ${invoiceId}, updated_at = datetime('now')
      WHERE id = ${id} RETURNING patient_id`;
    announce('healthnet', doctor, { patientId: patientId! });
  },
  /** A session whose act was taken off can be billed to the CNS again. One whose act was added can't any more. */
  correct({ db, doctor }: DoctorData, { invoiceId, patientId, before, after }: Correction) {
    const sessions = db.all<{ id: number; acte: string; date: string; isHere: number }>`
      SELECT id, acte, session_date AS date, private_invoice_id IS ${invoiceId} AS isHere
      FROM cns_sessions WHERE patient_id = ${patientId} AND deleted_at IS NULL`;
    type Session = (typeof sessions)[number];
    const [here, elsewhere] = [
      sessions.filter(({ isHere }) => isHere),
      sessions.filter(({ isHere }) => !isHere),
    ];
    const isActOf = ({ code, dateOfService }: CnsCodeLine, { acte, date }: Session) =>
      code === acte && dateOfService === date;
    const isLike = ({ code, dateOfService }: CnsCodeLine, { acte, date }: Session) =>
      code === acte || dateOfService === date;
    const isSameAct = (line: CnsCodeLine, old: CnsCodeLine) =>
      line.code === old.code && line.dateOfService === old.dateOfService;

    const others = [...before];
    const exact = pair(here, others, isActOf);
    const formerly = new Map([...exact, ...pair(without(here, exact), others, isLike)]);
    const lines = [...after];
    const kept = pair(here, lines, isActOf);
    const moved = without([...formerly.keys()], kept);
    const unchanged = pair(moved, lines, (line, session) => isSameAct(line, formerly.get(session)!));
    // The other lines that were there before bill no session.
    pair(others, lines, isSameAct);
    const billed = [...pair(elsewhere, lines, isActOf).keys()];
    // The code or the day of a session's line may have been put right. It still bills the session.
    const open = without(moved, unchanged);
    const freed = without(open, pair(open, lines, isLike));
    if (freed.length) {
      db.run`
        UPDATE cns_sessions SET private_invoice_id = NULL, updated_at = datetime('now')
        WHERE id IN ${sql.list(freed.map(({ id }) => id))}`;
      announce('healthnet', doctor, { patientId });
    }
    return { freed: freed.map(({ id }) => id), billed: billed.map(({ id }) => id) };
  },
};

/** Finds a line for each item, and takes it out of the list, so that none stands for two. */
function pair<Item>(
  items: readonly Item[],
  lines: CnsCodeLine[],
  fits: (line: CnsCodeLine, item: Item) => boolean,
): Map<Item, CnsCodeLine> {
  const pairs = new Map<Item, CnsCodeLine>();
  for (const item of items) {
    const at = lines.findIndex((line) => fits(line, item));
    if (at >= 0) pairs.set(item, lines.splice(at, 1)[0]!);
  }
  return pairs;
}

const without = <Item>(items: readonly Item[], taken: ReadonlyMap<Item, unknown>): Item[] =>
  items.filter((item) => !taken.has(item));

/** A deleted invoice can only come back while nothing else bills its sessions. */
export function takeSessionsBack(db: Database, { invoiceIds }: Hooks['invoices-restoring']): void {
  const sessions = db.all<{ id: number; invoiceId: number; isBilled: number }>`
    SELECT DISTINCT session.id, invoice_id AS invoiceId, (${isLiveInvoice} OR ${isOnMemo}) AS isBilled
    FROM invoice_sources JOIN cns_sessions AS session ON session.id = source_id
    WHERE kind = ${KIND}
      AND invoice_id IN (SELECT id FROM invoices WHERE id IN ${sql.list(invoiceIds)} AND deleted_at IS NOT NULL)`;
  // Two deleted invoices may both have billed a session, one after the other.
  const isDouble = new Set(sessions.map(({ id }) => id)).size < sessions.length;
  if (isDouble || sessions.some(({ isBilled }) => isBilled)) refuseHealthNet('memoSessions');
  for (const { id, invoiceId } of sessions) {
    db.run`UPDATE cns_sessions SET private_invoice_id = ${invoiceId} WHERE id = ${id}`;
  }
}

const newestInvoice = (db: Database, patientId: number): number | null =>
  db.value<number | null>`
    SELECT max(id) FROM invoices
    WHERE patient_id = ${patientId} AND is_pid = 0 AND deleted_at IS NULL AND fully_deleted_at IS NULL` ??
  null;

/** For programs that write the invoice first. The screens name the sessions in the invoice's own write. */
export const lastInvoiceId = (db: Database, patientId: number) => ({ id: newestInvoice(db, patientId) });

export function linkSessions(
  call: Pick<Call, 'db' | 'doctor' | 'user'>,
  {
    patientId,
    sessionIds,
    afterInvoiceId,
  }: { patientId: number; sessionIds: number[]; afterInvoiceId: number },
): { invoiceId?: number } {
  const { db } = call;
  return db.transaction(() => {
    const invoiceId = newestInvoice(db, patientId);
    if (!invoiceId || invoiceId <= afterInvoiceId) return {};
    const sources = sessionIds.map((id) => ({ kind: KIND, id }));
    if (refuses(() => refuseGoneSources(db, patientId, sources, invoiceId))) refuseHealthNet('memoSessions');
    settleSources(call, patientId, sources, invoiceId);
    return { invoiceId };
  });
}

/** The sessions of a live invoice stay with it: they would be billed twice. */
export function unlinkSessions({ db, doctor }: DoctorData, invoiceId: number): { released: number } {
  return db.transaction(() => {
    const sessions = db.all<{ patientId: number; isBilled: number }>`
      SELECT patient_id AS patientId, ${isLiveInvoice} AS isBilled FROM cns_sessions AS session
      WHERE private_invoice_id = ${invoiceId}`;
    if (sessions.some(({ isBilled }) => isBilled)) refuseHealthNet('locked');
    db.run`UPDATE cns_sessions SET private_invoice_id = NULL WHERE private_invoice_id = ${invoiceId}`;
    for (const { patientId } of sessions) announce('healthnet', doctor, { patientId });
    return { released: sessions.length };
  });
}
