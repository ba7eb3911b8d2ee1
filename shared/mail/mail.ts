/** The roles of folders, in the order in which they are listed. */
export const folderRoles = ['inbox', 'drafts', 'sent', 'archive', 'junk', 'trash'] as const;
export type FolderRole = (typeof folderRoles)[number];

export const gmailCategories = ['primary', 'social', 'promotions', 'updates', 'forums'] as const;
export type GmailCategory = (typeof gmailCategories)[number];

/** In place of a folder: a search through the whole mailbox. */
export const ALL_FOLDERS = '*';

export const mailLimits = {
  pageSize: 50,
  recipients: 100,
  subject: 300,
  text: 200_000,
  /** Bytes of one received attachment, and of all attachments of an outgoing message. */
  attachment: 50 * 1024 * 1024,
  attachments: 20 * 1024 * 1024,
};

export type OAuthProvider = 'gmail' | 'outlook';
export type MailProvider = 'imap' | OAuthProvider;

/** A row of `email_accounts` without its secrets. */
export interface EmailAccount {
  id: number;
  email: string;
  provider: MailProvider | 'demo';
  display_name: string | null;
  imap_host: string | null;
  imap_port: number | null;
  imap_secure: number | null;
  imap_username: string | null;
  smtp_host: string | null;
  smtp_port: number | null;
  last_status: 'ok' | 'error' | null;
  last_status_message: string | null;
  last_checked_at: string | null;
  is_for_esante: number;
  is_practice: number;
  signature: string | null;
  /** The demo's accounts have neither. */
  created_at?: string;
  updated_at?: string | null;
}

/** An account as the mailbox page lists it. */
export interface MailAccount {
  id: number;
  email: string;
  provider: EmailAccount['provider'];
  displayName: string | null;
  signature: string | null;
  isPractice: boolean;
  canSend: boolean;
}

export interface UnreadCount {
  accountId: number;
  email: string;
  isPractice: boolean;
  unread: number;
  broken: boolean;
}

export interface MailFolder {
  id: string;
  role: FolderRole | null;
  /** Set on the tabs of a Gmail inbox, which all have the inbox's id. */
  gmailCategory?: GmailCategory;
  name: string;
  depth: number;
  unread: number;
}

export interface MailAddress {
  name: string;
  address: string;
}

export interface MessageRef {
  accountId: number;
  folder: string;
  id: string;
}

export interface MessageSummary {
  ref: MessageRef;
  /** In ISO form. */
  date: string | null;
  subject: string;
  from: MailAddress | null;
  to: MailAddress[];
  cc: MailAddress[];
  seen: boolean;
  flagged: boolean;
  draft: boolean;
  hasAttachments: boolean;
  preview: string;
}

export interface MessagePage {
  /** The last messages of a page may come again on the next: merge by `ref`. */
  items: MessageSummary[];
  cursor: string | null;
  previewsPending?: boolean;
}

export interface MessageFlags {
  seen: boolean;
  flagged: boolean;
  deleted: boolean;
}

export interface AttachmentVerdict {
  kind: 'blocked' | 'preview' | 'save';
  previewType: 'pdf' | 'image' | 'docx' | 'text' | null;
  mime: string;
}

/** Judged by its name. Its content is checked when it is fetched. */
export interface MailAttachment extends Omit<AttachmentVerdict, 'mime'> {
  partId: string;
  name: string;
  size: number;
}

export interface RenderedContent {
  /** Sanitised HTML. A link has href="zuvmail-link:N", where N is its index in `links`. */
  body: string;
  css: string;
  links: string[];
  /** Pictures are never shown, only their descriptions. */
  hasPictures: boolean;
  text: string;
}

export interface MessageDetail extends MessageSummary, RenderedContent {
  bcc: MailAddress[];
  replyTo: MailAddress[];
  attachments: MailAttachment[];
  senderVerified: boolean;
  /** False if the receiving server checks no senders at all. */
  senderChecked: boolean;
}

/** One document of a patient's record. Its kind is "files", "invoices", "devis" or a kind of record document. */
export interface RecordMark {
  patientId: number;
  kind: string;
  documentId: number;
  addressee?: number;
}

export interface SendResult {
  /** The recipients that the server refused. The others got the message. */
  rejected: string[];
  rejectedReason: string | null;
}

export interface MailPatient {
  id: number;
  name: string;
  birthDate: string | null;
}

/** Somebody whom a search found, with the names by which the nearest comes first. */
export interface MailPatientHit extends MailPatient {
  surname: string | null;
  firstName: string | null;
}

export interface AddressHit extends Omit<MailPatient, 'id'> {
  patientId: number;
  via: 'patient' | 'family';
}

export interface RecipientSuggestion {
  email: string;
  name: string;
  /** The patients whose family contact this is. */
  of: string[];
  kind: 'patient' | 'family';
  /** Whose address it is, or his family contact's. */
  patients: Pick<MailPatient, 'name' | 'birthDate'>[];
}
