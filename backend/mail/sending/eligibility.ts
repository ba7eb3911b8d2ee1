/*
 * Decides for one invoice which mail is due, who gets it and what stands in the way. The kind
 * follows from the invoice's row, the addressee from the linked payer organization, guardian or
 * patient, and the skip reason from both plus earlier sending attempts. Everything is read from
 * the database at the time of the call, so an answer can be out of date a moment later and must be
 * asked for again right before sending.
 */
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { usableAddresses } from '#shared/mail/addresses.ts';
import type {
  InvoiceEmailEligibility,
  InvoiceEmailKind,
  InvoiceEmailSkipReason,
} from '#shared/mail/invoice-emails.ts';
import { getInvoiceAddressees, getInvoiceRows } from '../../billing/billing.ts';
import type { Database } from '../../core/database.ts';

/** Tells as what and to whom an invoice may be mailed now, or why not. */
export function invoiceEmailEligibility(db: Database, invoiceId: number): InvoiceEmailEligibility {
  const [row] = getInvoiceRows(db, [invoiceId]);
  if (!row) return { invoiceId, kind: null, recipient: null, recipientName: null, skipReason: 'not_found' };
  const addressee = invoiceEmailRecipient(db, row.patient_id);
  const kind = kindOf(row);
  // A missing address is reported only if nothing else stands in the way. The kind is null
  // whenever there is a skip reason, so a caller can't take a blocked invoice for a due one.
  const skipReason = skipReasonOf(db, row, kind) ?? (addressee.recipient ? null : 'no_email');
  return { invoiceId, ...addressee, kind: skipReason ? null : kind, skipReason };
}

const kindsByStatus: Partial<Record<InvoiceListStatus, InvoiceEmailKind>> = {
  invoice_not_sent: 'invoice',
  ready_for_rappel1: 'rappel1',
  ready_for_rappel2: 'rappel2',
};

/**
 * A PID invoice is judged only by whether the patient still owes something, never by its list
 * status. For the others, a status outside the table gives null, which becomes "not_due".
 */
function kindOf(row: InvoiceHistoryRow): InvoiceEmailKind | null {
  if (row.invoice_is_pid) return row.invoice_pid_patient_due ? 'pid_patient_due' : null;
  return kindsByStatus[row.invoice_status] ?? null;
}

/**
 * The first matching reason wins, so the order matters. "tribunal_sent" has no entry in
 * `kindsByStatus`, for example, and an ordinary invoice with that status would be reported as
 * "not_due" if the check for a missing kind came first.
 */
function skipReasonOf(
  db: Database,
  row: InvoiceHistoryRow,
  kind: InvoiceEmailKind | null,
): InvoiceEmailSkipReason | null {
  const { invoice_id: id, invoice_status: status } = row;
  if (status === 'deleted' || status === 'paid') return status;
  if (db.value`SELECT parent_id FROM invoices WHERE id = ${id}`) return 'child_invoice';
  if (!row.invoice_is_pid && row.invoice_other_payer_id) return 'payer';
  if (status === 'tribunal_sent') return 'tribunal';
  if (!kind) return 'not_due';
  if (kind.startsWith('rappel') && row.invoice_paid_by_patient_at) return 'partially_paid';
  // A queued attempt of the same kind blocks for one day: a row from 23 hours ago still holds the
  // mail back, one from 25 hours ago doesn't. The plus sign keeps SQLite from using an index on
  // the status for this condition.
  const isUnconfirmed = db.value`SELECT 1 FROM invoice_emails
    WHERE invoice_id = ${id} AND kind = ${kind} AND +status = 'queued' AND created_at > datetime('now', '-1 day')`;
  return isUnconfirmed ? 'unconfirmed' : null;
}

interface Addressee {
  email: string | null;
  name: string;
  surname?: string | null;
  maiden_name?: string | null;
}

function invoiceEmailRecipient(db: Database, patientId: number) {
  const { guardianId, payerOrganizationId } = getInvoiceAddressees(db, [patientId])[0] ?? {};
  const card = (id?: number | null) =>
    db.get<Addressee>`SELECT email, name, surname, maiden_name FROM patients WHERE id = ${id}`;
  const organization = db.get<Addressee>`SELECT email, name FROM payer_organizations WHERE id = ${payerOrganizationId}`;
  // An organization replaces the guardian and the patient altogether. If it has no usable address,
  // the recipient is null and the invoice gets "no_email".
  const candidates = organization
    ? [organization]
    : [card(guardianId), card(patientId)].filter((one) => !!one);
  const [named] = candidates;
  // Surname, maiden name and name are joined without the empty ones, so "Muller" and "Élise" give
  // "Muller Élise".
  const names = [named?.surname, named?.maiden_name, named?.name].map((name) => name?.trim());
  return {
    recipient: candidates.flatMap(({ email }) => usableAddresses(email))[0] ?? null,
    recipientName: names.filter(Boolean).join(' ') || null,
  };
}
