import { z } from 'zod';
import {
  defaultEmailTemplates,
  type EmailTemplate,
  emailLimits,
  type InvoiceEmailSettings,
  oneLine,
} from '#shared/mail/invoice-emails.ts';
import { record, shortText } from '../../core/calls/fields.ts';
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { readJsonSetting } from '../../db/settings.ts';
import { canSend, usableAccounts } from '../accounts/store.ts';
import { fromBase64 } from '../fields.ts';
import { fail } from '../mail-error.ts';
import type { MailFile } from '../mailboxes/mailbox.ts';
import { mailboxOf } from '../mailboxes/open-mailboxes.ts';
import { doctorSenderName } from './compose.ts';

/* What invoice mails and document mails share: their sender, their texts and their one attachment. */

export const SETTINGS_KEY = 'invoice-email-settings';

export function getInvoiceEmailSettings(data: DoctorData): InvoiceEmailSettings {
  const stored = readJsonSetting(data.db, SETTINGS_KEY) as Partial<InvoiceEmailSettings> | null | undefined;
  // Only the demo has a sender from the start: real patients get no mail from a mailbox that nobody chose.
  const accounts = usableAccounts(data);
  const sender =
    accounts.find(({ id }) => id === stored?.senderAccountId) ??
    accounts.find(({ provider }) => provider === 'demo');
  return {
    senderAccountId: sender?.id ?? null,
    templates: { ...defaultEmailTemplates, ...stored?.templates },
  };
}

export function senderOf(data: DoctorData) {
  const { senderAccountId } = getInvoiceEmailSettings(data);
  return usableAccounts(data).find(({ id }) => id === senderAccountId);
}

/** Returns the function that sends one file from the doctor's chosen mailbox. */
export async function openSender(data: DoctorData) {
  const account = senderOf(data) ?? refuse('no_mailbox');
  if (!canSend(account)) fail('no_smtp');
  const { mailbox } = await mailboxOf(data, account.id);
  return (recipient: string, { subject, body }: EmailTemplate, attachment: MailFile) =>
    mailbox.send({
      from: { name: doctorSenderName(data), address: account.email },
      to: [recipient],
      subject: oneLine(subject),
      text: body.replace(/\r\n?/g, '\n'),
      attachments: [attachment],
    });
}

export const suppliedPdf = record({ filename: shortText, contentBase64: z.string() }).nullish();

/** Returns the PDF that the caller supplied, or else the file that `build` makes. */
export async function attachmentOf(
  supplied: z.output<typeof suppliedPdf>,
  build: () => Promise<MailFile>,
): Promise<MailFile> {
  const file = supplied ? checkedPdf(supplied.filename, supplied.contentBase64) : await build();
  return file.content.length > emailLimits.attachment ? refuse('attachment_too_large') : file;
}

function checkedPdf(name: string, base64: string): MailFile {
  const content = fromBase64(base64);
  if (content?.toString('latin1', 0, 5) !== '%PDF-') refuse('attachment_invalid');
  const base = name
    .normalize()
    .trim()
    .replace(/\.pdf$/i, '')
    .replace(/[^\p{L}\d ._()-]+/gu, '_');
  const short = [...base].slice(0, 80).join('').trim();
  return { filename: `${short || 'Document'}.pdf`, contentType: 'application/pdf', content };
}
