/*
 * Reads, counts, moves and deletes messages through the mailbox that mailboxOf gives for an
 * account. Reading a message lists its attachments judged by name alone; their bytes are fetched
 * and judged one at a time, on request. Moving and deleting share one loop that groups the
 * messages by account and folder, and both look up the target folder in each mailbox. Unread
 * counts are kept in the state of the open mailbox.
 */
import {
  type FolderRole,
  folderRoles,
  type MessageDetail,
  type MessageRef,
  type UnreadCount,
} from '#shared/mail/mail.ts';
import type { DoctorData } from '../../core/database.ts';
import { fail, failedWith } from '../mail-error.ts';
import type { Mailbox } from '../mailboxes/mailbox.ts';
import { mailboxOf } from '../mailboxes/open-mailboxes.ts';
import { attachmentName, classifyAttachment, judgeName } from './attachments.ts';
import { renderMessageContent } from './display.ts';

export async function readMailMessage(
  data: DoctorData,
  ref: MessageRef,
  markSeen: boolean,
): Promise<MessageDetail> {
  const { mailbox, account } = await mailboxOf(data, ref.accountId);
  const message = await mailbox.read(ref, { withText: true, markSeen });
  const { envelope, bcc, replyTo } = message;
  // The segments are rendered while the module for sender checks loads, so neither waits for the
  // other.
  const [content, { isSenderVerified }] = await Promise.all([
    renderMessageContent(message.segments),
    import('./sender-trust.ts'),
  ]);
  const from = envelope.from?.address ?? '';
  // The account's own copies never passed a receiving server. Anybody can forge its address in the inbox.
  const isOwnCopy = async () =>
    from.toLowerCase() === account.email.toLowerCase() &&
    (await mailbox.folders()).some(({ id, role }) => id === ref.folder && isOwnFolder(role));
  // The folders are asked for only if isSenderVerified says no and the sender has the account's
  // own address.
  return {
    ...envelope,
    ...content,
    bcc,
    replyTo,
    attachments: message.attachments.map(({ partId, size, ...attachment }) => {
      const name = attachmentName(attachment);
      return { partId, name, size, ...judgeName(name) };
    }),
    senderVerified: isSenderVerified(account, from, message.authResults) || (await isOwnCopy()),
    senderChecked: message.authResults.length > 0,
  };
}

/** The bytes of a blocked attachment never leave this function. */
export async function readMailAttachment(data: DoctorData, ref: MessageRef, partId: string) {
  const file = await (await mailboxOf(data, ref.accountId)).mailbox.attachment(ref, partId);
  const filename = attachmentName({ name: file.filename, contentType: file.contentType });
  // The content is judged under the name that attachmentName gives, which may have gained an
  // extension from the media type. A file that was listed as 'save' by its name can therefore
  // still be refused here.
  const verdict = classifyAttachment(filename, file.content);
  return verdict.kind === 'blocked' ? fail('blocked', filename) : { ...file, filename, verdict };
}

/** A change notice ends it sooner. */
const UNREAD_CACHE_MS = 60_000;

/** A mailbox that fails counts nothing, so that the others still show. */
export async function unreadOf(data: DoctorData, accountId: number): Promise<UnreadCount> {
  const { mailbox, state, account } = await mailboxOf(data, accountId);
  const entry = { accountId, email: account.email, isPractice: Boolean(account.is_practice) };
  if (state.broken) return { ...entry, unread: 0, broken: true };
  // The promise is kept, not the number, so calls that come while the mailbox is still counting
  // share one request. The minute runs from the start of that request.
  if (!state.unread || Date.now() - state.unread.at > UNREAD_CACHE_MS)
    state.unread = { at: Date.now(), count: mailbox.unread() };
  try {
    return { ...entry, unread: await state.unread.count, broken: false };
  } catch (error) {
    // A rejected promise left here would give every call the same failure until the minute is
    // over. Without it, the next call asks again.
    state.unread = null;
    return { ...entry, unread: 0, broken: failedWith(error, 'mailbox', 'reauthorize') };
  }
}

/** Acts on the messages of one folder after the other. A failure leaves the earlier folders changed. */
export async function forEachFolder(
  data: DoctorData,
  refs: MessageRef[],
  act: (mailbox: Mailbox, folder: string, ids: string[]) => Promise<void>,
): Promise<void> {
  const keyOf = ({ accountId, folder }: MessageRef) => `${accountId} ${folder}`;
  // The map keeps one ref for each account and folder, in order of first appearance. Two messages
  // in folder A and one in folder B give two calls of act, the first with two ids.
  for (const [key, { accountId, folder }] of new Map(refs.map((ref) => [keyOf(ref), ref]))) {
    const ids = refs.filter((ref) => keyOf(ref) === key).map(({ id }) => id);
    await act((await mailboxOf(data, accountId)).mailbox, folder, ids);
  }
}

const isOwnFolder = (role?: string | null) => role === 'drafts' || role === 'sent';

export async function moveMailMessages(
  data: DoctorData,
  refs: MessageRef[],
  { toRole, toFolder }: { toRole?: string | null; toFolder?: string | null },
): Promise<void> {
  const isOneAccount = refs.every(({ accountId }) => accountId === refs[0]!.accountId);
  const role = folderRoles.find((each) => each === toRole && !isOwnFolder(each));
  // A folder id belongs to one account, so toFolder needs all messages from the same one. A role
  // can be found in each account. If both are given, toFolder wins, and role is used only where
  // this line has made sure of it.
  if (toFolder ? !isOneAccount : !role) fail('invalid');
  await forEachFolder(data, refs, async (mailbox, folder, ids) => {
    const target = toFolder ? await givenFolder(mailbox, toFolder) : await folderFor(mailbox, role!);
    // Messages that are already in the target folder stay untouched.
    if (target !== folder) await mailbox.move(folder, ids, target);
  });
}

async function givenFolder(mailbox: Mailbox, wanted: string): Promise<string> {
  const found = (await mailbox.folders()).find(({ id }) => id === wanted) ?? fail('not_found');
  // Drafts and sent mail are refused as a target here too, as they are for toRole.
  return isOwnFolder(found.role) ? fail('invalid') : found.id;
}

/** A mailbox gets its archive and its trash when they are first needed. */
const folderFor = async (mailbox: Mailbox, wanted: FolderRole): Promise<string> =>
  (await mailbox.folders()).find(({ role }) => role === wanted)?.id ?? mailbox.createFolder(wanted);

/** Only what is in the trash is deleted for good. */
export const deleteMailMessages = (data: DoctorData, refs: MessageRef[]): Promise<void> =>
  forEachFolder(data, refs, async (mailbox, folder, ids) => {
    // Looked up for each group, because messages from several accounts go to the trash of their
    // own mailbox.
    const trash = await folderFor(mailbox, 'trash');
    await (folder === trash ? mailbox.remove(folder, ids) : mailbox.move(folder, ids, trash));
  });
