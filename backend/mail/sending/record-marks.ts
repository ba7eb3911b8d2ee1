import { randomUUID } from 'node:crypto';
import { splitAddresses } from '#shared/mail/addresses.ts';
import type { RecordMark } from '#shared/mail/mail.ts';
import { logActivity } from '../../core/activity-log.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { fail, logFailure } from '../mail-error.ts';
import { isPatientDocument } from '../patients/record-documents.ts';

/** Notes to whom these documents were sent. The mail has left, so a failure here must not look like a failed send. */
export function writeRecordMarks(call: Call, marks: RecordMark[], recipients: string[]): void {
  const recipient = recipients.join(', ').slice(0, 1000);
  for (const mark of marks) {
    try {
      writeMark(call, mark, recipient);
    } catch (error) {
      logFailure('record mark not written')(error as Error);
    }
  }
}

function writeMark(call: Call, { patientId, kind, documentId }: RecordMark, recipient: string): void {
  const { db, doctor } = call;
  if (kind === 'invoices') {
    db.run`INSERT INTO invoice_emails (invoice_id, kind, request_key, recipient, status, sent_at)
      VALUES (${documentId}, 'invoice', ${randomUUID()}, ${recipient}, 'sent', datetime('now'))`;
    announce('invoices', doctor);
  } else {
    db.run`INSERT INTO dossier_document_emails (patient_id, kind, document_id, recipient)
      VALUES (${patientId}, ${kind}, ${documentId}, ${recipient})`;
    announce('document-emails', doctor, { patientId });
    logActivity(call, 'patients', 'sendDossierDocumentEmail', { patientId, kind, documentId });
  }
}

export function markRecordDocumentsSent(call: Call, marks: RecordMark[], recipients: string): void {
  const addresses = splitAddresses(recipients);
  if (!addresses.length) fail('invalid');
  const own = marks.slice(0, 50).filter((mark) => isPatientDocument(call.db, mark));
  writeRecordMarks(call, own, addresses);
}
