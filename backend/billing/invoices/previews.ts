/*
 * Keeps act lines for a later invoice in invoices_preview, and registers such a preview as
 * something an invoice can be made from. A preview lasts until somebody deletes it or an invoice
 * that names it is settled, which deletes the row too. Adding one also moves the patient's billed
 * visit on, before any invoice exists.
 */
import { moveBilledVisitOn } from '../../agenda/agenda.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { nextNumber } from '../../db/numbers.ts';
import { currentDoctorId } from '../payers/bank-accounts.ts';
import { knownPatient } from './known-patient.ts';
import { lineSourceKinds } from './line-sources.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/** Stores act lines for a future invoice. */
export function addInvoicePreview(
  { db, doctor }: Here,
  preview: { patientId: number; codesCNS: unknown[]; totalAmount: number },
): { lastInsertRowId: number; changes: number } {
  const { id, changes } = db.run`
    INSERT INTO invoices_preview (id, doctor_id, patient_id, created_at, data, total_amount)
    VALUES (
      ${nextNumber(db, 'invoice previews', db.value`SELECT max(id) FROM invoices_preview`)},
      ${currentDoctorId(db)}, ${knownPatient(db, preview.patientId)}, datetime('now'),
      ${JSON.stringify(preview.codesCNS)}, ${preview.totalAmount})`;
  announce('invoices', doctor);
  moveBilledVisitOn({ db, doctor }, preview.patientId);
  return { lastInsertRowId: id, changes };
}

export const listPatientInvoicePreviews = (db: Database, patientId: number) =>
  db.all<{ id: number; patient_id: number; created_at: string; data: string; total_amount: number }>`
    SELECT id, patient_id, created_at, data, total_amount FROM invoices_preview
    WHERE patient_id = ${patientId} ORDER BY id DESC`;

export function deleteInvoicePreviews(call: Here, ids: readonly number[]): { changes: number } {
  const { changes } = call.db.run`DELETE FROM invoices_preview WHERE id IN ${sql.list(ids)}`;
  // Ids that match no row leave changes at 0 and announce nothing, but the log still records which
  // ids were asked for.
  if (changes) announce('invoices', call.doctor);
  logActivity(call, 'invoices', 'deleteInvoicePreviews', { previewIds: ids, rowsAffected: changes });
  return { changes };
}

export const previewSource = lineSourceKinds.add({
  kind: 'preview',
  // Without created_at the column is compared with itself, so { kind: 'preview', id: 7 } matches
  // on id and patient alone. With it, a different preview under the same id doesn't count as open.
  isOpen: (db, { id, created_at }, patientId) =>
    !!db.value`
      SELECT 1 FROM invoices_preview WHERE id = ${id} AND patient_id = ${patientId}
        AND created_at IS ${created_at ? created_at : sql`created_at`}`,
  // Deleting the row is what closes the source: a second invoice that names it finds isOpen false.
  settle: (here, { id }) => void deleteInvoicePreviews(here, [id]),
});
