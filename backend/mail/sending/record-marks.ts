import { randomUUID } from 'node:crypto';
import { splitAddresses } from '#shared/mail/addresses.ts';
import type { RecordMark } from '#shared/mail/mail.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { findPatientDocument } from '../../record/record.ts';
import { fail, logFailure } from '../mail-error.ts';

/** Notes to whom the documents of a composed mail were sent. An estimate gets no mark. */
export function writeRecordMarks(call: Call, marks: RecordMark[], recipients: string[]): void {
  const recipient = recipients.join(', ').slice(0, 1000);
  for (const mark of marks) {
    if (mark.kind === 'invoices') markInvoice(call, mark.documentId, recipient);
    else if (mark.kind !== 'devis') recordDocumentEmail(call, mark, recipient);
  }
}

/** Adds the mail to the patient's history. */
export function recordDocumentEmail(
  call: Call,
  { patientId, kind, documentId }: RecordMark,
  recipient: string,
): void {
  afterSending(() => {
    call.db.run`INSERT INTO dossier_document_emails (patient_id, kind, document_id, recipient)
      VALUES (${patientId}, ${kind}, ${documentId}, ${recipient})`;
    announce('document-emails', call.doctor, { patientId });
    logActivity(call, 'patients', 'sendDossierDocumentEmail', { patientId, kind, documentId });
  });
  if (kind === 'invoices') markInvoice(call, documentId, recipient);
}

/** The invoice's own date of mailing stays as it is. */
function markInvoice(call: Call, invoiceId: number, recipient: string): void {
  afterSending(() => {
    call.db.run`INSERT INTO invoice_emails (invoice_id, kind, request_key, recipient, status, sent_at)
      VALUES (${invoiceId}, 'invoice', ${randomUUID()}, ${recipient}, 'sent', datetime('now'))`;
    announce('invoices', call.doctor);
  });
}

/** The mail has left, so a failure to record it must not look like a failed send. */
function afterSending(record: () => void): void {
  try {
    record();
  } catch (error) {
    logFailure('record mark not written')(error as Error);
  }
}

export function markRecordDocumentsSent(call: Call, marks: RecordMark[], recipients: string): void {
  const addresses = splitAddresses(recipients);
  if (!addresses.length) fail('invalid');
  const own = marks.slice(0, 50).filter((mark) => findPatientDocument(call, mark));
  writeRecordMarks(call, own, addresses);
}
