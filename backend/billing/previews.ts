/*
 * Stores and removes invoice previews, the act lines kept for later, and announces 'invoices' when
 * the table has changed.
 */
import { logActivity } from '../core/activity-log.ts';
import { announce } from '../core/events.ts';
import type { Call } from '../core/operation.ts';
import { sql } from '../db/database.ts';
import { currentDoctorId } from './bank-accounts.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/** Keeps act lines for an invoice that is to come. */
export function addInvoicePreview(
  { db, doctor }: Here,
  preview: { patientId: number; codesCNS: unknown[]; totalAmount: number },
): { previewId: number } {
  // The act lines are stored as one JSON text, beside a total that is taken from the caller and
  // not recomputed from them.
  const { id } = db.run`
    INSERT INTO invoices_preview (doctor_id, patient_id, created_at, data, total_amount)
    VALUES (${currentDoctorId(db)}, ${preview.patientId}, datetime('now'), ${JSON.stringify(preview.codesCNS)},
      ${preview.totalAmount})`;
  announce('invoices', doctor);
  return { previewId: id };
}

export function deleteInvoicePreviews(call: Here, ids: readonly number[]): { changes: number } {
  // Ids without a preview are passed over, so `changes` can be lower than the number of ids.
  const { changes } = call.db.run`DELETE FROM invoices_preview WHERE id IN ${sql.list(ids)}`;
  if (changes) announce('invoices', call.doctor);
  // Logged even when no row was found, with the count telling the difference.
  logActivity(call, 'invoices', 'deleteInvoicePreviews', { previewIds: ids, rowsAffected: changes });
  return { changes };
}
