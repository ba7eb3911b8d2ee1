import { randomUUID } from 'node:crypto';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { type BilledActs, unbilledActs } from '#shared/billing/estimates.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { sourcesOf } from '#shared/billing/line-sources.ts';
import { asArray, parseJson } from '#shared/json.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { latestInvoiceOfEstimate } from '../history/history-kinds.ts';
import { knownPatient } from '../invoices/known-patient.ts';
import { lineSourceKinds } from '../invoices/line-sources.ts';
import { listPatientInvoicePreviews } from '../invoices/previews.ts';

export function createEstimation(
  { db, doctor }: DoctorData,
  { patientId, codesCNS, kind }: { patientId: number; codesCNS: CnsCodeLine[]; kind: string },
): { lastInsertRowId: number; changes: number } {
  const { id, changes } = db.run`
    INSERT INTO dent_estimations (patient_id, created_at, data, total_amount, kind, uuid)
    VALUES (${knownPatient(db, patientId)}, datetime('now'), ${JSON.stringify(codesCNS)}, ${totalOf(codesCNS)},
      ${kind}, ${randomUUID()})`;
  announce('invoices', doctor);
  return { lastInsertRowId: id, changes };
}

/** The request's 2D code carries the UUID, so other acts get another one. A deleted estimate stays as it is. */
export function updateEstimationCodes(
  { db, doctor }: DoctorData,
  id: number,
  codes: CnsCodeLine[],
  before?: string,
) {
  const totalAmount = totalOf(codes);
  return db.transaction(() => {
    const stored = db.get<{ data: string; uuid: string | null }>`
      SELECT data, uuid FROM dent_estimations WHERE id = ${id} AND deleted_at IS NULL AND fully_deleted_at IS NULL`;
    if (!stored) return { changes: 0, totalAmount };
    const isSame = writeClassicData(readInvoiceData(stored.data)?.lines ?? []) === writeClassicData(codes);
    // After a lost answer, the same acts are stored already.
    if (before !== undefined && before !== stored.data && !isSame) refuse('changed_meanwhile');
    const { changes } = db.run`
      UPDATE dent_estimations SET data = ${JSON.stringify(codes)}, total_amount = ${totalAmount},
        uuid = ${(isSame && stored.uuid) || randomUUID()}
      WHERE id = ${id}`;
    announce('invoices', doctor);
    return { changes, totalAmount };
  });
}

/** Adds an invoice to those made from an estimate. A long treatment may be billed in several. */
export function markEstimationConverted({ db, doctor }: DoctorData, id: number, invoiceId: number): void {
  const stored = parseJson(
    db.value<string>`SELECT converted_to_invoice_id FROM dent_estimations WHERE id = ${id}`,
  );
  const invoiceIds = new Set([...(Array.isArray(stored) ? stored : []), invoiceId]);
  db.run`UPDATE dent_estimations SET converted_to_invoice_id = ${JSON.stringify([...invoiceIds])} WHERE id = ${id}`;
  announce('invoices', doctor);
}

/** The newest invoice made from an estimate, or 0. */
export const latestInvoiceOf = (db: Database, id: number): number =>
  db.value<number>`SELECT ${latestInvoiceOfEstimate} FROM dent_estimations AS item WHERE item.id = ${id}` ??
  0;

/**
 * Its acts that still wait to be billed, as JSON. Null if there are none. Since it was made, some may have been billed
 * without it: typed on another invoice, or as part of another estimate.
 */
export function unbilledDataOf(db: Database, id: number): string | null {
  const linesOf = (stored: string) => readInvoiceData(stored)?.lines ?? [];
  const patientId = db.value<number>`SELECT patient_id FROM dent_estimations WHERE id = ${id}`!;
  const estimates = db.all<{ id: number; created_at: string; data: string; madeInvoices: string | null }>`
    SELECT id, created_at, data, converted_to_invoice_id AS madeInvoices FROM dent_estimations
    WHERE patient_id = ${patientId}`.map(({ madeInvoices, data, ...estimate }) => ({
    ...estimate,
    lines: linesOf(data),
    /** What an invoice can still bill of it. */
    waiting: linesOf(data),
    invoiceIds: asArray(parseJson(madeInvoices)) as number[],
  }));
  const estimate = estimates.find((each) => each.id === id)!;
  const billed: Required<BilledActs> = { fromIt: [], typed: [], fromOthers: [] };
  for (const invoice of db.all<{ id: number; data: string; isSince: number }>`
    SELECT id, data, created_at >= ${estimate.created_at} AS isSince FROM invoices
    WHERE (id IN ${sql.list(estimates.flatMap(({ invoiceIds }) => invoiceIds))} OR patient_id = ${patientId} AND isSince)
      AND deleted_at IS NULL AND fully_deleted_at IS NULL
    ORDER BY id`) {
    const lines = linesOf(invoice.data);
    const madeFrom = estimates.filter(({ invoiceIds }) => invoiceIds.includes(invoice.id));
    if (madeFrom.includes(estimate)) billed.fromIt.push(...lines);
    else if (!madeFrom.length) billed.typed.push(...lines);
    else if (invoice.isSince)
      billed.fromOthers.push({ lines, planned: madeFrom.flatMap(({ waiting }) => waiting) });
    // What one invoice has billed of an estimate, the next one doesn't bill again.
    for (const each of madeFrom) each.waiting = unbilledActs(each.waiting, { fromIt: lines });
  }
  const rest = unbilledActs(estimate.lines, billed);
  return rest.length ? JSON.stringify(rest) : null;
}

/**
 * The patient's estimates that wait to be billed, newest first, with the acts that wait. A pre-invoice made from one
 * stands for it.
 */
export function listOpenEstimates(db: Database, patientId: number) {
  const previewed = previewedEstimates(db, patientId);
  return db.all<{ id: number; created_at: string }>`
      SELECT id, created_at FROM dent_estimations AS item
      WHERE patient_id = ${patientId} AND ${latestInvoiceOfEstimate} IS NULL
        AND deleted_at IS NULL AND fully_deleted_at IS NULL
      ORDER BY created_at DESC, id DESC`.flatMap((estimate) => {
    const data = previewed.includes(estimate.id) ? null : unbilledDataOf(db, estimate.id);
    return data ? { ...estimate, data, total_amount: totalOf(readInvoiceData(data)!.lines) } : [];
  });
}

/** The estimates from which the patient's pre-invoices were made. */
const previewedEstimates = (db: Database, patientId: number): number[] =>
  listPatientInvoicePreviews(db, patientId)
    .flatMap(({ data }) => sourcesOf(readInvoiceData(data)?.lines ?? []))
    .filter(({ kind }) => kind === 'estimate')
    .map(({ id }) => id);

/**
 * A long treatment may be billed in several invoices, so a converted estimate remains open. So does a deleted one while
 * a pre-invoice stands for it.
 */
export const estimateSource = lineSourceKinds.add({
  kind: 'estimate',
  isOpen: (db, { id }, patientId) =>
    !!db.value`
      SELECT 1 FROM dent_estimations
      WHERE id = ${id} AND patient_id = ${patientId} AND deleted_at IS NULL AND fully_deleted_at IS NULL` ||
    previewedEstimates(db, patientId).includes(id),
  latestInvoice: (db, { id }) => latestInvoiceOf(db, id),
  settle: (here, { id }, invoiceId) => markEstimationConverted(here, id, invoiceId),
});
