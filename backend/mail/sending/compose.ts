/*
 * Turns a request from the mail window into an outgoing mail, which is then sent or stored as a
 * draft. Both ways build it with `composeOutgoingMail`, which checks the sizes and collects the
 * attachments; only sending demands valid recipients. `sendMailOnce` stands before the sending and
 * remembers recent sends in memory, so a restart forgets them. A replaced draft is removed last,
 * because its attachments may still be needed for the new mail.
 */
import { z } from 'zod';
import { isEmail } from '#shared/email.ts';
import { normalizeAddress, splitAddresses } from '#shared/mail/addresses.ts';
import { oneLine } from '#shared/mail/invoice-emails.ts';
import { type EmailAccount, type MessageRef, mailLimits, type SendResult } from '#shared/mail/mail.ts';
import { splitUpload } from '../../core/calls/bytes.ts';
import { listOf, record, shortText, whole } from '../../core/calls/fields.ts';
import { sha256Hex } from '../../core/data/sha256.ts';
import type { DoctorData } from '../../core/database.ts';
import type { Call } from '../../core/operation.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { canSend } from '../accounts/store.ts';
import { accountId, fromBase64, messageRef, recordMark, serverId } from '../fields.ts';
import { fail, logFailure } from '../mail-error.ts';
import { type MailFile, type OutgoingMail, recipientsOf } from '../mailboxes/mailbox.ts';
import { mailboxOf } from '../mailboxes/open-mailboxes.ts';
import { buildPatientDocumentFile } from '../patients/record-documents.ts';
import { classifyAttachment, cleanAttachmentName } from '../reading/attachments.ts';
import { readMailAttachment } from '../reading/messages.ts';
import { writeRecordMarks } from './record-marks.ts';

const addressText = z.string().max(20_000).default('');

export const sendRequest = {
  accountId,
  to: addressText,
  cc: addressText,
  bcc: addressText,
  subject: z.string().default(''),
  text: z.string().default(''),
  /** The message that is answered. */
  replyTo: messageRef.nullish(),
  /** The stored draft that this message replaces. */
  draft: messageRef.nullish(),
  /** Attachments of stored messages. */
  carried: listOf(record({ ref: messageRef, partId: serverId }), 100).default([]),
  /** Files of the computer: in Base64, or in the upload, with their sizes. */
  files: listOf(
    record({ name: shortText, data: z.string().optional(), size: whole.optional() }),
    100,
  ).default([]),
  recordDocuments: listOf(record(recordMark), 50).default([]),
};
type MailSendRequest = z.output<z.ZodObject<typeof sendRequest>>;

const REPEAT_MS = 600_000;
const MOST_REFERENCES = 20;
/**
 * Holds the promise and not its result, so a repeat that arrives during the first send waits for
 * that same send.
 */
const recentSends = new Map<string, { at: number; fingerprint: string; result: Promise<SendResult> }>();

/** A send that is repeated, because its answer was lost, gets the first one's result. */
export function sendMailOnce(call: Call, request: MailSendRequest, sendId = ''): Promise<SendResult> {
  // Without a usable ID a repeat can't be recognised, and each call sends.
  if (!/^[A-Za-z\d-]{8,64}$/.test(sendId)) return sendComposedMail(call, request);
  for (const [key, { at }] of recentSends) if (Date.now() - at > REPEAT_MS) recentSends.delete(key);
  const key = `${call.doctor} ${sendId}`;
  const content = JSON.stringify({ ...request, files: request.files.map(({ name, size }) => [name, size]) });
  const fingerprint = sha256Hex(content);
  const known = recentSends.get(key);
  // The same ID with a different fingerprint is a new message: it is sent and takes over the
  // entry.
  if (known?.fingerprint === fingerprint) return known.result;
  const result = sendComposedMail(call, request);
  recentSends.set(key, { at: Date.now(), fingerprint, result });
  // A failed send is forgotten, so that trying again really sends. The comparison spares an entry
  // that a later request has since put under the same key. The caller still gets the rejection
  // from `result`.
  result.catch(() => recentSends.get(key)?.result === result && recentSends.delete(key));
  return result;
}

async function sendComposedMail(call: Call, request: MailSendRequest): Promise<SendResult> {
  const { mailbox, account } = await mailboxOf(call, request.accountId);
  if (!canSend(account)) fail('no_smtp');
  const mail = await composeOutgoingMail(call, account, request);
  const recipients = recipientsOf(mail);
  if (!recipients.length) fail('invalid');
  // One invalid address stops the mail before anything is sent. Drafts skip this check, since an
  // address may still be half typed.
  for (const address of recipients) if (!isEmail(address)) fail('rejected', address);
  const result = await mailbox.send(mail);

  const rejected = result.rejected.map(normalizeAddress);
  const accepted = recipients.filter((address) => !rejected.includes(normalizeAddress(address)));
  // Runs after the send and gets only the accepted addresses, so no document is marked as sent to
  // someone whom the server refused.
  writeRecordMarks(call, request.recordDocuments, accepted);
  // The mail has already gone out. If this failure were passed on, `sendMailOnce` would forget the
  // send, and a repeat would send it twice.
  if (request.draft) await discardDraft(call, request.draft).catch(logFailure('sent draft not removed'));
  return result;
}

/** The new draft is stored before the old one is removed, so that a failure never loses both. */
export async function saveDraft(data: Call, request: MailSendRequest): Promise<MessageRef | null> {
  const { mailbox, account } = await mailboxOf(data, request.accountId);
  const ref = await mailbox.saveDraft(await composeOutgoingMail(data, account, request));
  if (request.draft) await discardDraft(data, request.draft).catch(logFailure('replaced draft not removed'));
  return ref;
}

export async function discardDraft(data: DoctorData, ref: MessageRef): Promise<void> {
  const { mailbox } = await mailboxOf(data, ref.accountId);
  // A reference to any other message is refused, so discarding can't remove received mail.
  if (!(await mailbox.read(ref)).envelope.draft) fail('invalid');
  await mailbox.remove(ref.folder, [ref.id]);
}

export const doctorSenderName = ({ db }: DoctorData): string => getDoctorRow(db)?.title_name_surname ?? '';

async function composeOutgoingMail(
  data: Call,
  account: EmailAccount,
  request: MailSendRequest,
): Promise<OutgoingMail> {
  const [to = [], cc = [], bcc = []] = [request.to, request.cc, request.bcc].map(splitAddresses);
  if (to.length + cc.length + bcc.length > mailLimits.recipients) fail('too_large');
  if (request.text.length > mailLimits.text) fail('too_large');
  // Only a missing `display_name` is replaced; an empty one stays empty. A practice's account
  // doesn't fall back to the doctor's name.
  const name = account.display_name ?? (account.is_practice ? '' : doctorSenderName(data));
  return {
    from: { name, address: account.email },
    to,
    cc,
    bcc,
    subject: oneLine(request.subject.slice(0, 4 * mailLimits.subject)).slice(0, mailLimits.subject),
    text: request.text.replace(/\r\n?/g, '\n'),
    attachments: await collectSendAttachments(data, request),
    // Without them the answer still arrives, only outside its thread.
    ...(await replyThreadHeaders(data, request).catch(() => ({}))),
  };
}

/** One attachment that can't be had fails the whole mail. */
async function collectSendAttachments(data: Call, request: MailSendRequest): Promise<MailFile[]> {
  const files: MailFile[] = [];
  let size = 0;
  // The limit applies to the sum of carried, uploaded and record files, and is checked before a
  // file is added.
  const add = ({ filename, contentType, content }: MailFile) => {
    size += content.length;
    if (size > mailLimits.attachments) fail('too_large');
    files.push({ filename, contentType, content });
  };
  // A file with a size lies in the upload, one without it carries Base64. The upload is cut in the
  // order of the request, and `shift` below relies on the same order. A size of 0 still counts as
  // uploaded.
  const sizes = request.files.flatMap((file) => file.size ?? []);
  const uploaded = sizes.length ? await splitUpload(data.upload, sizes) : [];
  for (const { ref, partId } of request.carried) add(await carriedFile(data, request, ref, partId));
  for (const file of request.files) {
    const filename = cleanAttachmentName(file.name);
    const content =
      (file.size === undefined ? fromBase64(file.data ?? '') : uploaded.shift()) ?? fail('invalid', filename);
    // The type comes from the name and the content, as the request states none.
    add({ filename, content, contentType: classifyAttachment(filename, content).mime });
  }
  for (const mark of request.recordDocuments) add(await buildPatientDocumentFile(data, mark));
  return files;
}

/** What the user attached himself stays with his draft, even if it would be blocked in a received message. */
async function carriedFile(data: DoctorData, { draft }: MailSendRequest, ref: MessageRef, partId: string) {
  const { mailbox } = await mailboxOf(data, ref.accountId);
  // The draft flag is read from the mailbox, so naming a received message as the draft doesn't get
  // its attachment past `readMailAttachment`.
  const isOwn =
    draft?.id === ref.id && draft.folder === ref.folder && (await mailbox.read(ref)).envelope.draft;
  return isOwn ? mailbox.attachment(ref, partId) : readMailAttachment(data, ref, partId);
}

async function replyThreadHeaders(data: DoctorData, { replyTo, draft }: MailSendRequest) {
  const ref = replyTo ?? draft;
  if (!ref) return {};
  const { messageId, inReplyTo, references } = await (await mailboxOf(data, ref.accountId)).mailbox.read(ref);
  // A draft that is written further keeps the thread it was stored with; its own ID is not added,
  // as it is not the message being answered.
  if (!replyTo) return inReplyTo ? { inReplyTo, references } : {};
  // The newest references are kept: 25 earlier ones and the answered message make 26, of which the
  // first six are dropped.
  return messageId
    ? { inReplyTo: messageId, references: [...references, messageId].slice(-MOST_REFERENCES) }
    : {};
}
