/*
 * Lists the mails by which a patient's documents were sent, gives a document's names before
 * sending, and sends one document by mail. Preparing and sending both check the right to the
 * record first. A send then runs through address, texts, mailbox, document and attachment in that
 * order, and the history that the list reads from is written only after the mail has left.
 */
import { z } from 'zod';
import { isEmail } from '#shared/email.ts';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import { type EmailTemplate, emailTextProblem } from '#shared/mail/invoice-emails.ts';
import type { RecordMark } from '#shared/mail/mail.ts';
import { rowId, shortText } from '../../core/calls/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { findPatientDocument } from '../../record/record.ts';
import { recordMark } from '../fields.ts';
import { failedWith, failureText } from '../mail-error.ts';
import { buildPatientDocumentFile, documentNames, requireRecordRight } from '../patients/record-documents.ts';
import { attachmentOf, openSender, suppliedPdf } from './patient-mail.ts';
import { recordDocumentEmail } from './record-marks.ts';

interface DocumentEmail {
  id: number;
  kind: string;
  documentId: number;
  recipient: string;
  sentAt: string;
}

interface DocumentEmailResult {
  outcome: 'sent' | 'failed' | 'unconfirmed';
  recipient: string;
  reason?: string;
}

export const documentEmailOperations = {
  'get-dossier-document-emails': operation('GET dossier-document-emails/patient/:patientId', {
    needs: 'patients.profile',
    reads: 'document-emails',
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => db.all<DocumentEmail>`
      SELECT id, kind, document_id AS documentId, recipient, sent_at AS sentAt FROM dossier_document_emails
      WHERE patient_id = ${patientId} ORDER BY sent_at DESC, id DESC`,
  }),

  'prepare-dossier-document-email': operation('POST dossier-document-emails/prepare', {
    needs: 'user',
    input: recordMark,
    run(mark, call) {
      requireRecordRight(call, [mark]);
      return { document: documentNames(call, mark) };
    },
  }),

  'send-dossier-document-email': operation('POST dossier-document-emails/send', {
    needs: 'user',
    seconds: 130,
    once: true,
    largeInput: true,
    input: {
      ...recordMark,
      recipient: shortText,
      subject: z.string(),
      body: z.string(),
      attachment: suppliedPdf,
    },
    run(request, call) {
      requireRecordRight(call, [request]);
      // The work runs through `onceOutside`, so a repeated call with the same key gets the first
      // answer instead of sending a second mail.
      return call.onceOutside(() => sendDocumentEmail(call, request));
    },
  }),
};

type DocumentEmailRequest = RecordMark &
  EmailTemplate & { recipient: string; attachment?: z.output<typeof suppliedPdf> };

/**
 * Problems found before the send are thrown as refusals. Once the mail is handed over, a rejection
 * or a missing confirmation comes back as an outcome, because the caller must tell these two
 * apart.
 */
async function sendDocumentEmail(
  call: Call,
  { subject, body, attachment, ...request }: DocumentEmailRequest,
): Promise<DocumentEmailResult> {
  const recipient = normalizeAddress(request.recipient);
  if (!isEmail(recipient)) refuse('recipient_invalid');
  const problem = emailTextProblem({ subject, body });
  if (problem) refuse(problem);
  const send = await openSender(call);
  // The document is looked up even when the caller supplies the PDF, because the history entry
  // names this document.
  if (!findPatientDocument(call, request)) refuse('document_not_found');
  // `request` still holds the patient, kind and document id after the destructuring. The file is
  // built from them only if no attachment was supplied.
  const file = await attachmentOf(attachment, () => buildPatientDocumentFile(call, request));
  try {
    await send(recipient, { subject, body }, file);
  } catch (error) {
    // Any other error goes on to the caller as a failure of the whole operation. Neither path
    // reaches the recording below.
    if (!failedWith(error, 'rejected', 'unconfirmed')) throw error;
    const outcome = error.reason === 'rejected' ? 'failed' : 'unconfirmed';
    return { outcome, recipient, reason: failureText(error) };
  }
  // This logs its own failures instead of throwing them, so a mail that has left is still answered
  // as sent.
  recordDocumentEmail(call, request, recipient);
  return { outcome: 'sent', recipient };
}
