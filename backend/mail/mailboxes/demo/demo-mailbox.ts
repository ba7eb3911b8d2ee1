/*
 * Implements the mailbox interface on a JSON file, so that the demo can list, read, search, flag,
 * move and send without a server. Reads load the whole file and filter it in memory; the first one
 * fills it with seed messages. Every change goes through one method that rewrites the file and
 * then tells the account's state, which announces it. A message is found by its folder and id
 * together, and summaries, previews and refs are derived from the stored message on each call.
 */
import { randomUUID } from 'node:crypto';
import {
  ALL_FOLDERS,
  type FolderRole,
  type MailAddress,
  type MessageRef,
  type MessageSummary,
  mailLimits,
} from '#shared/mail/mail.ts';
import { userDataFile } from '../../../core/data/installation.ts';
import { readJson, writeJson } from '../../../core/files/files.ts';
import { fail } from '../../mail-error.ts';
import type { AccountState } from '../account-state.ts';
import {
  type FlagChange,
  folderNames,
  type Mailbox,
  type MailFile,
  type OutgoingMail,
  type PageRequest,
  type ReadOptions,
  segmentOf,
} from '../mailbox.ts';
import { buildRawMessage } from '../raw-message.ts';
import { type DemoMessage, seedMessages } from './seed.ts';

/** A mailbox in a JSON file. What it sends only reaches its own sent folder. */
export class DemoMailbox implements Mailbox {
  readonly #file: string;

  constructor(private readonly state: AccountState) {
    // One doctor can hold both accounts, so the practice's messages need a file of their own
    // beside the doctor's.
    const name = state.account.is_practice ? 'demo-mail-practice.json' : 'demo-mail.json';
    this.#file = userDataFile('doctors', state.doctor, name);
  }

  async check() {
    return `INBOX: ${(await this.#all()).filter(({ folder }) => folder === 'INBOX').length} messages`;
  }

  async unread() {
    // Takes the first entry of `folderNames`, so the order of that object decides which folder is
    // counted.
    return (await this.folders())[0]!.unread;
  }

  async folders() {
    const unseen = (await this.#all()).filter(({ seen }) => !seen);
    return Object.entries(folderNames).map(([role, id]) => ({
      id,
      role: role as FolderRole,
      name: id,
      depth: 0,
      unread: unseen.filter(({ folder }) => folder === id).length,
    }));
  }

  async createFolder(role: FolderRole) {
    // The folders are fixed names and exist without being stored, so there is nothing to write.
    return folderNames[role];
  }

  async page({ folder, cursor, query = '', unread, flagged }: PageRequest) {
    // A message must pass every filter that is set. The search ignores case and looks for the
    // query as one piece in subject, text and sender; an empty query matches everything. The dates
    // are ISO texts in UTC, so comparing them as text puts the newest first.
    const found = (await this.#all())
      .filter((message) => (folder === ALL_FOLDERS ? message.folder !== 'Trash' : message.folder === folder))
      .filter((message) => !(unread && message.seen) && !(flagged && !message.flagged))
      .filter(({ subject, text, from }) =>
        [subject, text, from.name, from.address].join(' ').toLowerCase().includes(query.toLowerCase()),
      )
      .sort((one, other) => other.date.localeCompare(one.date));
    // The cursor is an offset written as text. If the page size were 50 and 120 messages were
    // found, the cursors would be "50", "100" and then null. A missing or non-numeric one starts
    // at 0.
    const start = Number(cursor) || 0;
    const end = start + mailLimits.pageSize;
    return {
      items: found.slice(start, end).map((message) => this.#summary(message)),
      cursor: end < found.length ? String(end) : null,
    };
  }

  async previews(folder: string, ids: string[]) {
    const found = (await this.#all()).filter(isAmong(folder, ids));
    return Object.fromEntries(found.map((message) => [message.id, this.#summary(message).preview]));
  }

  async flags(folder: string, ids: string[]) {
    const found = (await this.#all()).filter(isAmong(folder, ids));
    return Object.fromEntries(found.map(({ id, seen, flagged }) => [id, { seen, flagged, deleted: false }]));
  }

  async read(ref: MessageRef, { markSeen }: ReadOptions = {}) {
    // A message already seen is left alone, because setting a flag rewrites the file and announces
    // a change. It is then loaded again below, so that the envelope shows the new flag.
    if (markSeen && !(await this.#find(ref)).seen) await this.setFlags(ref.folder, [ref.id], { seen: true });
    const message = await this.#find(ref);
    const domain = message.from.address.split('@').at(-1);
    return {
      envelope: this.#summary(message),
      bcc: message.bcc ?? [],
      replyTo: [],
      attachments: filesOf(message).map(({ filename, contentType, content }, index) => ({
        partId: String(index + 1),
        name: filename,
        size: content.length,
        contentType,
      })),
      segments: [segmentOf(message.html ?? message.text, Boolean(message.html))],
      messageId: null,
      inReplyTo: null,
      references: [],
      authResults: [`example.org; dmarc=${message.isForged ? 'fail' : 'pass'} header.from=${domain}`],
    };
  }

  async attachment(ref: MessageRef, partId: string) {
    // Part ids count from 1, as `read` hands them out: "2" takes index 1. An id out of range or
    // not a number finds nothing and ends in "not_found".
    return filesOf(await this.#find(ref))[Number(partId) - 1] ?? fail('not_found');
  }

  async source(ref: MessageRef, limit: number) {
    const message = await this.#find(ref);
    const { from, to, cc, subject, text } = message;
    // The source is built anew from the plain text; neither the HTML nor the hidden recipients are
    // passed on.
    const mail = { from, to: bare(to), cc: bare(cc), subject, text, attachments: filesOf(message) };
    const raw = await buildRawMessage(mail, { keepBcc: false });
    // A message of exactly `limit` bytes is whole, and one byte more counts as truncated.
    return { bytes: raw.subarray(0, limit), truncated: raw.length > limit };
  }

  setFlags(folder: string, ids: string[], { seen, flagged }: FlagChange) {
    return this.#change('flags', (messages) => {
      for (const message of messages.filter(isAmong(folder, ids))) {
        // A flag left undefined keeps its value, while false clears it.
        message.seen = seen ?? message.seen;
        message.flagged = flagged ?? message.flagged;
      }
      return messages;
    });
  }

  move(folder: string, ids: string[], target: string) {
    // The id stays the same but the folder in the ref doesn't, so a ref from before the move no
    // longer finds the message.
    return this.#change('content', (messages) =>
      messages.map((message) => (isAmong(folder, ids)(message) ? { ...message, folder: target } : message)),
    );
  }

  remove(folder: string, ids: string[]) {
    // The messages leave the file for good and don't pass through the trash.
    return this.#change('content', (messages) => messages.filter((one) => !isAmong(folder, ids)(one)));
  }

  async send(mail: OutgoingMail) {
    await this.#add(folderNames.sent, mail);
    return { rejected: [], rejectedReason: null };
  }

  saveDraft(mail: OutgoingMail) {
    return this.#add(folderNames.drafts, mail);
  }

  close() {}

  async #add(folder: string, mail: OutgoingMail): Promise<MessageRef> {
    const named = (addresses: string[] = []) => addresses.map((address) => ({ name: '', address }));
    // Stored as seen, so that one's own sent mail and drafts don't count as unread.
    const message: DemoMessage = {
      id: randomUUID(),
      folder,
      seen: true,
      flagged: false,
      date: new Date().toISOString(),
      subject: mail.subject,
      text: mail.text,
      from: mail.from,
      to: named(mail.to),
      cc: named(mail.cc),
      bcc: named(mail.bcc),
      attachments: mail.attachments.map(({ filename, contentType, content }) => ({
        name: filename,
        contentType,
        content: content.toString('base64'),
      })),
    };
    await this.#change('content', (messages) => [...messages, message]);
    return this.#summary(message).ref;
  }

  #stored = () => readJson(this.#file) as DemoMessage[] | null | undefined;

  async #all(): Promise<DemoMessage[]> {
    const stored = this.#stored();
    if (stored) return stored;
    const seed = await seedMessages(this.state.db, this.state.account);
    // Seeding takes a while, and another call may have written the file meanwhile. The second look
    // keeps that version from being overwritten, and the line below returns whichever was stored.
    if (!this.#stored()) writeJson(this.#file, seed);
    return this.#stored()!;
  }

  async #find({ folder, id }: MessageRef): Promise<DemoMessage> {
    return (await this.#all()).find(isAmong(folder, [id])) ?? fail('not_found');
  }

  /** Reads and writes without a pause between, so that no other change is lost. */
  async #change(what: 'content' | 'flags', change: (messages: DemoMessage[]) => DemoMessage[]) {
    // Has the file seeded beforehand, since seeding must wait and the read and write below must
    // not.
    await this.#all();
    writeJson(this.#file, change(this.#stored()!));
    // Told only after the write, so that whoever reloads on the announcement finds the new state.
    this.state.changed(what);
  }

  /**
   * Hidden recipients stay out of the summary, and `read` returns them separately. Runs of white
   * space in the preview become one space before the cut at 200 characters.
   */
  #summary({ id, folder, text, attachments, ...message }: DemoMessage): MessageSummary {
    const { date, subject, from, to, cc, seen, flagged } = message;
    return {
      ref: { accountId: this.state.account.id, folder, id },
      ...{ date, subject, from, to, cc, seen, flagged },
      draft: folder === folderNames.drafts,
      hasAttachments: Boolean(attachments?.length),
      preview: text.replace(/\s+/g, ' ').slice(0, 200),
    };
  }
}

const isAmong = (folder: string, ids: string[]) => (message: DemoMessage) =>
  message.folder === folder && ids.includes(message.id);

const bare = (addresses: MailAddress[]) => addresses.map(({ address }) => address);

/**
 * Turns the stored Base64 back into bytes. A message without attachments gives an empty list.
 */
const filesOf = ({ attachments = [] }: DemoMessage): MailFile[] =>
  attachments.map(({ name, contentType, content }) => ({
    filename: name,
    contentType,
    content: Buffer.from(content, 'base64'),
  }));
