/*
 * Keeps the sender and texts for invoice mails, tells which invoices can be mailed, and mails one
 * invoice at a time. A send renders or takes the PDF, checks the invoice again, stores a queued
 * row, hands over the mail and then settles that row. The row and the eligibility check work
 * together: as long as a row is queued, the check can hold back another mail of the same kind. A
 * set in memory also stops two sends of one invoice from overlapping within this process.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import {
  emailTemplateKinds,
  emailTextProblem,
  type InvoiceEmailKind,
  type InvoiceEmailResult,
  invoiceEmailKinds,
} from '#shared/mail/invoice-emails.ts';
import { invoiceChanges, printedInvoice } from '../../billing/billing.ts';
import { flag, listOf, record, rowId, shortText } from '../../core/calls/fields.ts';
import { announce } from '../../core/events.ts';
import { type Call, operation } from '../../core/operation.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { writeSetting } from '../../db/settings.ts';
import { canSend, requireAccount } from '../accounts/store.ts';
import { accountId } from '../fields.ts';
import { failedWith, failureText, logFailure } from '../mail-error.ts';
import { pdfFile } from '../patients/record-documents.ts';
import { invoiceEmailEligibility } from './eligibility.ts';
import {
  attachmentOf,
  getInvoiceEmailSettings,
  openSender,
  SETTINGS_KEY,
  senderOf,
  suppliedPdf,
} from './patient-mail.ts';

const texts = { subject: z.string(), body: z.string() };
const invoiceEmail = record({
  invoiceId: rowId,
  kind: z.enum(invoiceEmailKinds),
  recipient: shortText,
  ...texts,
  attachment: suppliedPdf,
});
type InvoiceEmail = z.output<typeof invoiceEmail>;
type Outcome = Pick<InvoiceEmailResult, 'outcome' | 'reason'>;

/** The invoices that are being sent, by doctor and id. */
const inFlight = new Set<string>();

export const invoiceEmailOperations = {
  'get-invoice-email-settings': operation('GET invoice-email-settings', {
    needs: 'user',
    reads: ['settings', 'mail-accounts'],
    run: (_, call) => getInvoiceEmailSettings(call),
  }),
  'set-invoice-email-settings': operation('PUT invoice-email-settings', {
    needs: 'settings.access',
    input: {
      senderAccountId: accountId.nullable(),
      templates: z.record(z.enum(emailTemplateKinds), z.object(texts)),
    },
    stored: (_, call) => getInvoiceEmailSettings(call),
    run(settings, call) {
      // Null is allowed and means that no mailbox is chosen, so there is no account to check.
      if (settings.senderAccountId !== null) requireAccount(call, settings.senderAccountId);
      // The settings are written only after all templates have passed, so one bad text leaves the
      // stored settings as they were. The refusal names the kind of the template at fault.
      for (const [kind, template] of Object.entries(settings.templates)) {
        const problem = emailTextProblem(template);
        if (problem) refuse(problem, { kind });
      }
      writeSetting(call.db, call.doctor, SETTINGS_KEY, JSON.stringify(settings));
      return getInvoiceEmailSettings(call);
    },
  }),

  /** Without ids, it only tells the sender. */
  'prepare-invoice-emails': operation('POST invoice-emails/prepare', {
    needs: 'user',
    input: { ids: listOf(rowId, 1000) },
    run({ ids }, call) {
      const sender = senderOf(call);
      return {
        items: ids.map((id) => invoiceEmailEligibility(call.db, id)),
        sender: sender ? { email: sender.email, smtpMissing: !canSend(sender) } : null,
      };
    },
  }),
  /** A refusal means that the mailbox can't send at all, and that nothing has left. */
  'send-invoice-email': operation('POST invoice-emails/send', {
    needs: 'user',
    seconds: 130,
    once: true,
    largeInput: true,
    input: { email: invoiceEmail, markAsSent: flag.default(false) },
    run: ({ email, markAsSent }, call) =>
      call.onceOutside(async (): Promise<InvoiceEmailResult> => {
        const { invoiceId, kind } = email;
        const key = `${call.doctor} ${invoiceId}`;
        // There is no await between this test and the `add` below, so two calls can't both get
        // past it. The second one is answered at once and stores nothing.
        if (inFlight.has(key)) return { invoiceId, kind, outcome: 'rejected', reason: 'sending' };
        inFlight.add(key);
        try {
          return { invoiceId, kind, ...(await sendInvoiceEmail(call, email, markAsSent)) };
        } finally {
          // The key must also go when the send throws, or this invoice would be answered with
          // "sending" until the process restarts.
          inFlight.delete(key);
        }
      }),
  }),
};

/**
 * A kind without an entry, such as "pid_patient_due", is mailed without marking the invoice.
 */
const marks: Partial<Record<InvoiceEmailKind, (typeof invoiceChanges)['mark-invoices-as-rappel1-sent']>> = {
  invoice: invoiceChanges['mark-invoices-as-mail-sent'],
  rappel1: invoiceChanges['mark-invoices-as-rappel1-sent'],
  rappel2: invoiceChanges['mark-invoices-as-rappel2-sent'],
};

/**
 * Throws if the mailbox can't be used or the mail didn't leave for a reason that isn't about this
 * mail. All other results come back as an outcome, so a caller with several invoices can go on to
 * the next one.
 */
async function sendInvoiceEmail(call: Call, email: InvoiceEmail, markAsSent: boolean): Promise<Outcome> {
  const { db, doctor } = call;
  const { invoiceId, kind } = email;
  const recipient = normalizeAddress(email.recipient);
  const send = await openSender(call);
  const problem = emailTextProblem(email);
  if (problem) return { outcome: 'failed', reason: problem };

  // Only the two reminders have a paper of their own. For the other kinds this is undefined.
  const paper = kind === 'rappel1' || kind === 'rappel2' ? kind : undefined;
  // A refusal is kept as a value instead of being thrown, because the check below may have a
  // better answer. If the invoice was paid in the meantime, the caller hears "paid" and not that
  // the document failed. Other errors still throw.
  const file = await attachmentOf(email.attachment, () =>
    pdfFile(() => printedInvoice(db, invoiceId, { isSigned: true, paper })),
  ).catch((error) => (error instanceof Refusal ? error : Promise.reject(error)));
  // After the rendering, which takes a moment in which somebody may record a payment.
  const now = invoiceEmailEligibility(db, invoiceId);
  if (now.skipReason) return { outcome: 'rejected', reason: now.skipReason };
  // The user confirmed a certain kind and address. If the invoice has moved from "rappel1" to
  // "rappel2", or the patient's address is now another one, nothing is sent and the user has to
  // look again.
  if (now.kind !== kind || now.recipient !== recipient) return { outcome: 'rejected', reason: 'changed' };
  if (file instanceof Refusal) return { outcome: 'failed', reason: file.code };

  // Stored first. If the answer is lost or this process ends, the row stays "queued" and holds back a second mail.
  const { id } = db.run`INSERT INTO invoice_emails (invoice_id, kind, request_key, recipient)
    VALUES (${invoiceId}, ${kind}, ${randomUUID()}, ${recipient})`;
  try {
    await send(recipient, email, file);
  } catch (error) {
    const reason = failureText(error);
    // Here the mail didn't leave, so the row is removed. Left queued, it would block the next try
    // for a day.
    if (!failedWith(error, 'rejected', 'unconfirmed')) {
      db.run`DELETE FROM invoice_emails WHERE id = ${id}`;
      throw error;
    }
    const isRejected = error.reason === 'rejected';
    // An unconfirmed mail may have arrived, so its row stays queued and the eligibility check
    // answers "unconfirmed" for a day. A rejected one becomes "failed", which blocks nothing.
    if (isRejected) db.run`UPDATE invoice_emails SET status = 'failed', error = ${reason} WHERE id = ${id}`;
    announce('invoices', doctor);
    return { outcome: isRejected ? 'failed' : 'unconfirmed', reason };
  }

  // The mail has left by now, so an error in here is only logged and the answer stays "sent". If
  // marking the invoice throws, the update is skipped and the row stays queued, which still holds
  // back a second mail.
  try {
    const mark = markAsSent && marks[kind];
    if (mark) await call.ask(mark, { ids: [invoiceId] });
    db.run`UPDATE invoice_emails SET status = 'sent', sent_at = datetime('now') WHERE id = ${id}`;
    announce('invoices', doctor);
  } catch (error) {
    logFailure('invoice mail not recorded')(error as Error);
  }
  return { outcome: 'sent' };
}
