/*
 * Keeps the CNS's answer on an invoice and takes an invoice out for good. Both writes go by id
 * alone, then announce the change and log it, so an unknown id shows up only as `rowsAffected` 0
 * in the log.
 */
import { logActivity } from '../../core/calls/activity-log.ts';
import type { Database } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';

/* What a memoire's deposit at the CNS, and its cancellation, change on the invoice. */

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/**
 * Undefined means that there is no such invoice or that it is fully deleted, null that it has no
 * answer yet.
 */
export const invoiceEconnectorResponse = (db: Database, id: number): string | null | undefined =>
  db.value<
    string | null
  >`SELECT econnector_response FROM invoices WHERE id = ${id} AND fully_deleted_at IS NULL`;

/** From then on, the invoice can't be corrected or converted. */
export function setInvoiceEconnectorResponse(
  call: Here,
  invoiceId: number,
  answer: object,
  sentAt: string,
): void {
  const json = JSON.stringify(answer);
  // A sending date that is already there wins over `sentAt`, so storing a second answer replaces
  // the answer but not the date.
  const { changes: rowsAffected } = call.db.run`
    UPDATE invoices SET econnector_response = ${json}, mail_at = coalesce(mail_at, ${sentAt}), updated_at = datetime('now') WHERE id = ${invoiceId}`;
  announce('invoices', call.doctor);
  const logged = { invoiceId, responseLength: json.length, responseType: 'json', rowsAffected };
  logActivity(call, 'invoices', 'setInvoiceEconnectorResponse', logged);
}

export function markInvoiceAsFullyDeleted(call: Here, id: number): void {
  const { changes: rowsAffected } = call.db.run`
    UPDATE invoices SET fully_deleted_at = datetime('now'), updated_at = datetime('now') WHERE id = ${id}`;
  announce('invoices', call.doctor);
  logActivity(call, 'invoices', 'markInvoicesAsFullyDeleted', { invoiceIds: [id], rowsAffected });
}
