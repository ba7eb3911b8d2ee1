import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';

export interface InvoiceWriteRequest {
  patient_id: number;
  /** The idempotency key, the same for every retry. Without one, every call writes a new invoice. */
  requestKey: string | null;
  /** The newest of all invoices that the user knew. The write refuses if the patient has a later one. */
  latestInvoiceId?: number | null;
  /** Counts the user's choices under the key: a higher one may replace what an earlier one wrote. */
  requestAttempt?: number;
}

export interface InvoiceWriteResult {
  invoiceId: number;
  /** The key was known. */
  repeated: boolean;
  rewritten: boolean;
}

/**
 * Writes an invoice once per request key. Both are written in one transaction, so the key exists exactly when its
 * invoice does.
 */
export function writeInvoiceOnce(
  db: Database,
  { patient_id, latestInvoiceId, requestKey, requestAttempt = 0 }: InvoiceWriteRequest,
  insert: () => number,
  rewrite?: (invoiceId: number) => boolean,
): InvoiceWriteResult {
  return db.transaction(() => {
    const known = requestKey ? findInvoiceWriteRequest(db, requestKey) : undefined;
    if (!known) {
      refuseBilledVisit(db, patient_id, latestInvoiceId);
      const invoiceId = insert();
      if (requestKey) {
        db.run`
          INSERT INTO invoice_write_requests (request_key, invoice_id, request_attempt)
          VALUES (${requestKey}, ${invoiceId}, ${requestAttempt})`;
      }
      return { invoiceId, repeated: false, rewritten: false };
    }
    const { invoiceId, patientId, attempt } = known;
    if (patientId !== patient_id) refuse('request_key_taken', { invoiceId });
    if (!rewrite || requestAttempt <= attempt) return { invoiceId, repeated: true, rewritten: false };
    const rewritten = rewrite(invoiceId);
    db.run`
      UPDATE invoice_write_requests SET request_attempt = ${requestAttempt} WHERE request_key = ${requestKey}`;
    return { invoiceId, repeated: true, rewritten };
  });
}

/**
 * Keeps two windows from billing the same visit: the second one must see the first one's invoice. A linked invoice, such
 * as a reminder's fee, is no visit.
 */
export function refuseBilledVisit(db: Database, patientId: number, latestInvoiceId?: number | null): void {
  if (latestInvoiceId == null) return;
  const invoiceId = db.value<number>`
    SELECT max(id) FROM invoices
    WHERE patient_id = ${patientId} AND id > ${latestInvoiceId} AND parent_id IS NULL
      AND deleted_at IS NULL AND fully_deleted_at IS NULL`;
  if (invoiceId) refuse('visit_billed', { invoiceId });
}

/** Looks a request key up, to learn whether an unconfirmed write succeeded. */
export function findInvoiceWriteRequest(db: Database, requestKey: string) {
  return db.get<{ invoiceId: number; patientId: number; attempt: number }>`
    SELECT invoices.id AS invoiceId, patient_id AS patientId, request_attempt AS attempt
    FROM invoice_write_requests JOIN invoices ON invoices.id = invoice_id
    WHERE request_key = ${requestKey}`;
}
