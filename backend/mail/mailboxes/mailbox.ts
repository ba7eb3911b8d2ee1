import type {
  FolderRole,
  GmailCategory,
  MailAddress,
  MailFolder,
  MessageFlags,
  MessagePage,
  MessageRef,
  MessageSummary,
  SendResult,
} from '#shared/mail/mail.ts';

/** The messages of one account, wherever they are kept. Every failure is a `MailError`. */
export interface Mailbox {
  /** Signs in afresh, and returns a line about the inbox. */
  check(): Promise<string>;
  /** Counts the unread messages of the inbox, and announces its changes from then on. */
  unread(): Promise<number>;
  folders(): Promise<MailFolder[]>;
  /** Makes the folder that a mailbox lacks for a role, and returns its id. */
  createFolder(role: FolderRole): Promise<string>;
  page(request: PageRequest): Promise<MessagePage>;
  previews(folder: string, ids: string[]): Promise<Record<string, string>>;
  flags(folder: string, ids: string[]): Promise<Record<string, MessageFlags>>;
  read(ref: MessageRef, options?: ReadOptions): Promise<StoredMessage>;
  attachment(ref: MessageRef, partId: string): Promise<MailFile>;
  source(ref: MessageRef, limit: number): Promise<{ bytes: Buffer; truncated: boolean }>;
  setFlags(folder: string, ids: string[], flags: FlagChange): Promise<void>;
  move(folder: string, ids: string[], target: string): Promise<void>;
  /** Deletes for good. */
  remove(folder: string, ids: string[]): Promise<void>;
  /** Also files the sent copy. */
  send(mail: OutgoingMail): Promise<SendResult>;
  saveDraft(mail: OutgoingMail): Promise<MessageRef | null>;
  close(): void;
}

export interface PageRequest {
  folder: string;
  gmailCategory?: GmailCategory | null;
  cursor?: string | null;
  query?: string;
  /** The addresses of the patients whom the query names. */
  contacts?: string[];
  unread?: boolean;
  flagged?: boolean;
  previews?: boolean;
}

export interface ReadOptions {
  withText?: boolean;
  markSeen?: boolean;
}

export interface FlagChange {
  seen?: boolean;
  flagged?: boolean;
}

/** How much of a text is fetched. Some programs put the pictures into it. */
export const TEXT_BYTES = 10 * 1024 * 1024;

/** A text of a message as it was transferred. The display process decodes it. */
export interface TextPart {
  bytes: Uint8Array;
  html: boolean;
  encoding?: string;
  charset?: string;
  flowed?: boolean;
  delSp?: boolean;
}

/** One text, in one form or in both. A form has several parts if files stand between its lines. */
export interface Segment<Part = TextPart> {
  /** Some of these parts may be plain. */
  html?: Part[];
  text?: Part[];
}

export interface StoredAttachment {
  partId: string;
  name: string;
  size: number;
  contentType: string;
}

export interface StoredMessage {
  envelope: MessageSummary;
  bcc: MailAddress[];
  replyTo: MailAddress[];
  attachments: StoredAttachment[];
  segments: Segment[];
  messageId: string | null;
  inReplyTo: string | null;
  references: string[];
  /** The Authentication-Results headers that the receiving server added, topmost first. */
  authResults: string[];
}

export interface MailFile {
  filename: string;
  contentType: string;
  content: Buffer;
}

export interface OutgoingMail {
  from: MailAddress;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  text: string;
  attachments: MailFile[];
  inReplyTo?: string;
  references?: string[];
}

/** The names under which missing folders are made, which every mail program understands. */
export const folderNames: Record<FolderRole, string> = {
  inbox: 'INBOX',
  drafts: 'Drafts',
  sent: 'Sent',
  archive: 'Archive',
  junk: 'Junk',
  trash: 'Trash',
};

export const recipientsOf = ({ to, cc = [], bcc = [] }: OutgoingMail): string[] => [
  ...new Set([...to, ...cc, ...bcc]),
];

export const messageIdsIn = (header = ''): string[] => header.match(/<[^\s<>]+>/g) ?? [];

export function segmentOf(text: string, html: boolean): Segment {
  const part = { bytes: Buffer.from(text), html };
  return html ? { html: [part] } : { text: [part] };
}
