/*
 * Serves one mail account over IMAP and sends its mail over SMTP. A public method picks a
 * connection channel, opens a folder there through `#in` or `#change`, and translates between the
 * ids that callers hold and the server's UIDs. Work under `#in` may run again after a lost
 * connection, so what must not happen twice goes through `#change`. Folder roles are looked up in
 * `#folders`, which `createFolder` empties so that the next lookup lists the folders again.
 * Changes are announced through `state.changed`, on which the screens ask again.
 */
import type { FetchQueryObject, ImapFlow, MessageStructureObject as Node } from 'imapflow';
import { splitAddresses } from '#shared/mail/addresses.ts';
import {
  ALL_FOLDERS,
  type FolderRole,
  gmailCategories,
  type MailAddress,
  type MailFolder,
  type MessageRef,
  mailLimits,
} from '#shared/mail/mail.ts';
import { canSend, isGmail } from '../../accounts/store.ts';
import { fail, failureText, logFailure } from '../../mail-error.ts';
import { decodeTransfer } from '../../reading/decode.ts';
import { resultsAboveReceipt } from '../../reading/sender-trust.ts';
import type { AccountState } from '../account-state.ts';
import {
  type FlagChange,
  folderNames,
  type Mailbox,
  messageIdsIn,
  type OutgoingMail,
  type PageRequest,
  type ReadOptions,
  recipientsOf,
  type Segment,
  TEXT_BYTES,
} from '../mailbox.ts';
import { buildRawMessage, newMessageId } from '../raw-message.ts';
import {
  BY_UID,
  type Channel,
  completed,
  ImapConnections,
  inFolder,
  type OpenFolder,
} from './connections.ts';
import { classifyFolders } from './folders.ts';
import {
  addressesOf,
  fetchByUid,
  fetchPreviews,
  listFolderPage,
  messageSummary,
  searchAllFolders,
  summaryFields,
} from './listing.ts';
import { attachmentOf, partIdOf, planMessageParts, textPartOf } from './parts.ts';
import { sendRawSmtp } from './smtp.ts';

/** A larger download gets a connection of its own. */
const SHARED_CONNECTION_BYTES = 2 * 1024 * 1024;
const RECONNECT_MS = 30_000;

/** A mailbox that is read over IMAP and sends over SMTP. Gmail is one too. */
export class ImapMailbox implements Mailbox {
  readonly #connections: ImapConnections;
  /**
   * Decides how messages are deleted, whether a sent copy is filed here, which folder a search of
   * everything uses, and which authentication results count.
   */
  readonly #isGmail: boolean;
  /** As last listed. */
  #folders: MailFolder[] | undefined;
  #reconnect: NodeJS.Timeout | undefined;

  constructor(private readonly state: AccountState) {
    this.#isGmail = isGmail(state.account);
    // Notices may be missed without the connection. The announcement makes the screens ask again, which reconnects.
    this.#connections = new ImapConnections(state, () => {
      // At most one announcement is pending: a further call within the thirty seconds starts the
      // wait again. `unref` keeps the timer from holding the process open.
      clearTimeout(this.#reconnect);
      this.#reconnect = setTimeout(() => state.changed('content'), RECONNECT_MS).unref();
    });
  }

  /**
   * INBOX has to open first. If only SMTP fails, the error still carries the INBOX line, so the
   * user sees which half of the settings works.
   */
  async check() {
    const count = await this.#in('main', 'INBOX', async ({ client }) => completed(client.mailbox).exists);
    const line = `INBOX: ${count} messages`;
    if (canSend(this.state.account))
      await sendRawSmtp(this.state).catch((error) =>
        fail('mailbox', `SMTP: ${failureText(error)} · ${line}`),
      );
    return line;
  }

  unread() {
    return this.#in('watch', 'INBOX', async ({ client }) => {
      // Lets the server report what has changed since the last command, so that the search counts
      // new mail too.
      await client.noop();
      return completed(await client.search({ seen: false, deleted: false }, BY_UID)).length;
    });
  }

  folders() {
    return this.#connections.use('main', async (client) => {
      this.#folders = classifyFolders(await client.list({ statusQuery: { unseen: true } }), this.#isGmail);
      const [inbox, ...others] = this.#folders;
      if (inbox?.role !== 'inbox' || !this.#isGmail || !client.capabilities.has('X-GM-EXT-1'))
        return this.#folders;
      // A tab is a copy of the inbox entry with the same id, so only `gmailCategory` narrows its
      // page. Its role is null, or a lookup of the inbox by role could end at a tab. `#folders`
      // keeps the list without tabs.
      const tabs = gmailCategories.map((tab) => ({
        ...inbox,
        role: null,
        gmailCategory: tab,
        depth: 1,
        unread: 0,
      }));
      return [inbox, ...tabs, ...others];
    });
  }

  async createFolder(role: FolderRole) {
    this.#folders = undefined;
    return (await this.#connections.use('main', (client) => client.mailboxCreate(folderNames[role]))).path;
  }

  async page(request: PageRequest) {
    const listing = await this.#listing();
    if (request.folder !== ALL_FOLDERS)
      return this.#in('main', request.folder, (folder) => listFolderPage(listing, folder, request));
    // Not the folder with the archive's role: that may be a label which the user has named so.
    const listed = this.#isGmail ? await this.#connections.use('main', (client) => client.list()) : [];
    const allMail = listed.find(({ specialUse }) => specialUse === '\\All')?.path;
    // Gmail shows a message with several labels in several folders, so the one folder that holds
    // them all gives each message once. Without it, every folder but trash and junk is searched.
    // The tabs repeat the inbox's id there, which is why the paths go through a `Set` below.
    const paths = allMail
      ? [allMail]
      : (await this.folders()).filter(({ role }) => role !== 'trash' && role !== 'junk').map(({ id }) => id);
    return this.#connections.use('main', (client) =>
      searchAllFolders(listing, client, [...new Set(paths)], request),
    );
  }

  previews(path: string, ids: string[]) {
    return this.#in('main', path, async (folder) =>
      fetchPreviews(folder, await fetchByUid(folder.client, ids.map(folder.uidOf), { bodyStructure: true })),
    );
  }

  /**
   * A message that is gone from the server has no entry in the result, rather than one with every
   * flag off.
   */
  flags(path: string, ids: string[]) {
    return this.#in('main', path, async ({ client, uidOf, idOf }) => {
      await client.noop();
      const messages = await fetchByUid(client, ids.map(uidOf), { flags: true });
      return Object.fromEntries(
        messages.map(({ uid, flags = new Set() }) => [
          idOf(uid),
          { seen: flags.has('\\Seen'), flagged: flags.has('\\Flagged'), deleted: flags.has('\\Deleted') },
        ]),
      );
    });
  }

  /**
   * Fetches headers and structure first and the texts only on request, since the structure tells
   * which parts are text. Without `withText` the segments come back empty. A message marked as
   * deleted counts as not found, in line with the lists, which leave it out.
   */
  async read(ref: MessageRef, { withText, markSeen }: ReadOptions = {}) {
    const listing = await this.#listing();
    const stored = await this.#in('reader', ref.folder, async (folder) => {
      // `received` is not handed on. `resultsAboveReceipt` needs it, in its place among the other
      // headers, to judge where an `Authentication-Results` line stands.
      const wanted = ['references', 'authentication-results', 'received', 'to', 'cc', 'bcc'];
      const message = await fetchOne(folder, ref.id, { ...summaryFields, headers: wanted });
      if (!message.envelope || message.flags?.has('\\Deleted')) fail('not_found');
      const plan = planMessageParts(message.bodyStructure);
      const headers = parseHeaders(message.headers);
      const named = (name: string) => headers.flatMap(([one, value]) => (one === name ? value : []));
      const envelope = messageSummary(listing, folder, message);
      // For a draft the raw header decides, so that a half-typed recipient is not lost when the
      // draft is opened again. An entry that equals a known address takes over its name; others
      // get an empty one.
      const recipients = (field: 'to' | 'cc' | 'bcc') => {
        const known = addressesOf(message.envelope?.[field]);
        return envelope.draft ? typedRecipients(named(field).join(', '), known) : known;
      };
      return {
        envelope: { ...envelope, to: recipients('to'), cc: recipients('cc') },
        bcc: recipients('bcc'),
        replyTo: addressesOf(message.envelope.replyTo),
        attachments: plan.attachments.map(attachmentOf),
        segments: plan.segments,
        messageId: message.envelope.messageId ?? null,
        inReplyTo: message.envelope.inReplyTo ?? null,
        references: messageIdsIn(named('references')[0]),
        authResults: this.#isGmail ? named('authentication-results') : resultsAboveReceipt(headers),
      };
    });
    const segments = withText ? await this.#texts(ref, stored.segments) : [];
    if (markSeen && !stored.envelope.seen) {
      // Not awaited. A later change of the flag queues behind it on the same connection.
      this.setFlags(ref.folder, [ref.id], { seen: true }).catch(logFailure('not marked as read'));
      // The envelope was built from the flags as they were before, so it is brought into line by
      // hand.
      stored.envelope.seen = true;
    }
    return { ...stored, segments };
  }

  /**
   * Fetches the texts of all segments with one command and puts each back in its place by part id.
   * A part is cut at `TEXT_BYTES`.
   */
  async #texts(ref: MessageRef, segments: Segment<Node>[]): Promise<Segment[]> {
    const nodes = segments.flatMap(({ html = [], text = [] }) => [...html, ...text]);
    if (!nodes.length) return [];
    const bodyParts = nodes.map((node) => ({ key: partIdOf(node), start: 0, maxLength: TEXT_BYTES }));
    // Only chooses the connection. A part counts with no more than will be fetched, and one
    // without a known size as 0.
    const size = nodes.reduce((sum, node) => sum + Math.min(node.size ?? 0, TEXT_BYTES), 0);
    const texts = (await this.#fetch(ref, { bodyParts }, size)).bodyParts;
    const withBytes = (node: Node) => textPartOf(node, texts?.get(partIdOf(node)));
    return segments.map(({ html, text }) => ({ html: html?.map(withBytes), text: text?.map(withBytes) }));
  }

  /**
   * The part id is looked up among the planned attachments, so the number of a text part is not
   * found. The size limit is checked before any content is fetched.
   */
  async attachment(ref: MessageRef, partId: string) {
    const { bodyStructure } = await this.#fetch(ref, { bodyStructure: true });
    const node = planMessageParts(bodyStructure).attachments.find((one) => partIdOf(one) === partId);
    const { name, size, contentType } = attachmentOf(node ?? fail('not_found'));
    if (size > mailLimits.attachment) fail('too_large');
    const { bodyParts } = await this.#fetch(ref, { bodyParts: [partId] }, size);
    const content = decodeTransfer(bodyParts?.get(partId) ?? fail('not_found'), node?.encoding);
    return { filename: name, contentType, content };
  }

  /**
   * Asks for the size first, which chooses the connection and tells whether the limit cuts. With a
   * limit of 1000, a message of 1500 bytes gives 1000 bytes and `truncated`; one of exactly 1000
   * is whole.
   */
  async source(ref: MessageRef, limit: number) {
    const { size = 0 } = await this.#fetch(ref, { size: true });
    const { source } = await this.#fetch(
      ref,
      { source: { start: 0, maxLength: limit } },
      Math.min(size, limit),
    );
    return { bytes: source ?? fail('not_found'), truncated: size > limit };
  }

  /**
   * Setting a flag twice leaves the same state, so this may be repeated and goes through `#in`.
   * `undefined` leaves a flag alone, while `false` takes it off.
   */
  async setFlags(path: string, ids: string[], { seen, flagged }: FlagChange) {
    await this.#in('main', path, async ({ client, uidOf }) => {
      for (const [flag, isSet] of Object.entries({ '\\Seen': seen, '\\Flagged': flagged })) {
        if (isSet === undefined) continue;
        completed(
          await client[isSet ? 'messageFlagsAdd' : 'messageFlagsRemove'](ids.map(uidOf), [flag], BY_UID),
        );
      }
    });
    this.state.changed('flags');
  }

  async move(path: string, ids: string[], target: string) {
    await this.#change(path, ({ client, uidOf }) => moveImapMessages(client, ids.map(uidOf), target));
  }

  async remove(path: string, ids: string[]) {
    const trash = this.#isGmail ? await this.#pathOf('trash') : undefined;
    if (!trash || trash === path)
      return this.#change(path, ({ client, uidOf }) => expunge(client, ids.map(uidOf)));
    // Anywhere else, Gmail would only take the folder's label off.
    const { uidMap } = await this.#change(path, ({ client, uidOf }) =>
      moveImapMessages(client, ids.map(uidOf), trash),
    );
    // The values of `uidMap` are the UIDs in the trash; those of the old folder mean nothing
    // there. Without a map the messages stay in the trash, since nothing tells which they are.
    if (uidMap?.size) await this.#change(trash, ({ client }) => expunge(client, [...uidMap.values()]));
  }

  /**
   * The mail goes out without its Bcc header, while `recipientsOf` still names the envelope's
   * recipients. The same Message-ID goes into the filed copy, which can be found by it.
   */
  async send(mail: OutgoingMail) {
    if (this.state.broken) throw this.state.broken;
    const messageId = newMessageId(mail);
    const raw = await buildRawMessage(mail, { keepBcc: false, messageId });
    const result = await sendRawSmtp(this.state, { to: recipientsOf(mail), raw });
    // Gmail files its own copy.
    if (this.#isGmail) this.state.changed('content');
    else this.#fileSentCopy(mail, messageId).catch(logFailure('sent copy not stored'));
    // Does not wait for the filed copy: a failure there must not make a mail that went out look
    // unsent.
    return result;
  }

  async saveDraft(mail: OutgoingMail) {
    const messageId = newMessageId(mail);
    const raw = await buildRawMessage(mail, { keepBcc: true, messageId });
    return this.#change(await this.#ownFolder('drafts'), async ({ client, path, idOf }) => {
      const appended = completed(await client.append(path, raw, ['\\Draft', '\\Seen']));
      // A server without UIDPLUS does not tell the new UID, so the draft is looked up by its
      // Message-ID. If that finds nothing either, the result is null although the draft is stored.
      const uid = appended.uid ?? (await findByMessageId(client, messageId));
      return uid ? { accountId: this.state.account.id, folder: path, id: idOf(uid) } : null;
    });
  }

  close() {
    // A pending timer would otherwise announce a change for a mailbox that is closed.
    clearTimeout(this.#reconnect);
    this.#connections.close();
  }

  async #fileSentCopy(mail: OutgoingMail, messageId: string) {
    const raw = await buildRawMessage(mail, { keepBcc: true, messageId });
    // Safe to repeat after a lost connection, since it looks first.
    await this.#in('main', await this.#ownFolder('sent'), async ({ client, path }) => {
      if (!(await findByMessageId(client, messageId))) completed(await client.append(path, raw, ['\\Seen']));
    }).finally(() => this.state.changed('content'));
  }

  async #pathOf(role: FolderRole): Promise<string | undefined> {
    return (this.#folders ?? (await this.folders())).find((folder) => folder.role === role)?.id;
  }

  /**
   * Creates a missing folder on first need, so drafts and sent mail also have a place on a server
   * that offers only an inbox.
   */
  #ownFolder = async (role: FolderRole) => (await this.#pathOf(role)) ?? this.createFolder(role);

  async #listing() {
    return { accountId: this.state.account.id, draftsFolder: await this.#pathOf('drafts') };
  }

  #in<Result>(channel: Channel, path: string, work: (folder: OpenFolder) => Promise<Result>) {
    return this.#connections.use(channel, (client) => inFolder(client, path, work));
  }

  /** Not repeated after a lost connection: the server may have done it. */
  #change<Result>(path: string, work: (folder: OpenFolder) => Promise<Result>) {
    // Announced after a failure too, because the server may have carried out part of the work.
    return this.#connections
      .use('main', (client) => inFolder(client, path, work), { isRepeatable: false })
      .finally(() => this.state.changed('content'));
  }

  #fetch({ folder, id }: MessageRef, fields: FetchQueryObject, bytes = 0) {
    // A fresh `Symbol` equals no other channel, so a download above 2 MiB does not hold up the
    // shared reader connection. At exactly 2 MiB it still uses that one.
    const channel = bytes > SHARED_CONNECTION_BYTES ? Symbol('download') : 'reader';
    return this.#in(channel, folder, (opened) => fetchOne(opened, id, fields));
  }
}

async function fetchOne({ client, uidOf }: OpenFolder, id: string, fields: FetchQueryObject) {
  const fetch = async () => (await fetchByUid(client, [uidOf(id)], fields))[0];
  // This connection may not have heard of a new message yet.
  return (await fetch()) ?? (await client.noop().then(fetch)) ?? fail('not_found');
}

async function findByMessageId(client: ImapFlow, messageId: string) {
  await client.noop();
  return completed(await client.search({ header: { 'message-id': messageId } }, BY_UID)).at(-1);
}

/**
 * Without MOVE the messages are copied first and taken away only once the copy has succeeded, so a
 * failed copy loses nothing. Without UIDPLUS they are merely marked as deleted in the old folder.
 */
async function moveImapMessages(client: ImapFlow, uids: number[], target: string) {
  if (client.capabilities.has('MOVE')) return completed(await client.messageMove(uids, target, BY_UID));
  const copied = completed(await client.messageCopy(uids, target, BY_UID));
  await (client.capabilities.has('UIDPLUS') ? expunge(client, uids) : hide(client, uids));
  return copied;
}

/** Without UIDPLUS an expunge takes every message that is marked as deleted, also those of another program. */
async function expunge(client: ImapFlow, uids: number[]): Promise<void> {
  const marked = client.capabilities.has('UIDPLUS')
    ? []
    : completed(await client.search({ deleted: true }, BY_UID));
  // For the UIDs 7 and 8, a marked message 3 belongs to someone else, so 7 and 8 are only marked
  // as well. If nothing or only 7 is marked, the expunge can go ahead.
  if (marked.some((uid) => !uids.includes(uid))) await hide(client, uids);
  else completed(await client.messageDelete(uids, BY_UID));
}

const hide = async (client: ImapFlow, uids: number[]) =>
  completed(await client.messageFlagsAdd(uids, ['\\Deleted', '\\Seen'], BY_UID));

/** The recipients of a draft, of which the server's envelope has only those that are complete. */
const typedRecipients = (header: string, known: readonly MailAddress[]): MailAddress[] =>
  splitAddresses(Buffer.from(header, 'latin1').toString())
    .filter((typed) => !typed.endsWith(':'))
    .map((typed) => known.find(({ address }) => address === typed) ?? { name: '', address: typed });

/**
 * Returns pairs rather than a map, since a header may occur several times and the order counts.
 * Latin-1 keeps each byte as one character, so `typedRecipients` can still decode the bytes as
 * UTF-8.
 */
function parseHeaders(block?: Buffer): [name: string, value: string][] {
  // Joins folded lines before splitting: `Received: from a`, followed by an indented `by b`,
  // becomes one line. Only the first 256 KiB are read.
  const lines = (block?.toString('latin1', 0, 256 * 1024) ?? '').replace(/\r?\n[ \t]/g, ' ').split(/\r?\n/);
  return lines.map((line) => {
    const colon = line.indexOf(':');
    return [line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim()];
  });
}
