/** Who writes for the practice. From the page of the whole practice everything goes out as the secretary. */
export const practiceRoles = ['doctor', 'secretary'] as const;
export type PracticeRole = (typeof practiceRoles)[number];
export type ChatRole = PracticeRole | 'patient' | 'assistant';

export const LONGEST_CHAT_MESSAGE = 10_000;
/** For the text that goes to all patients at once. */
export const LONGEST_BROADCAST = 2000;
export const LONGEST_EXCERPT = 120;
export const MAX_CHAT_FILE_BYTES = 50 * 1024 * 1024;
export const MOST_ALBUM_FILES = 10;
/** Each role has one reaction on a message: all secretaries share theirs. */
export const chatReactions = ['👍', '❤️', '🙏', '😊', '✅', '❓'] as const;

export interface ChatFile {
  name: string;
  size: number;
  /** Without the dot. */
  extension: string | null;
  mime: string | null;
}

export interface ChatReaction {
  reactor: string;
  emoji: string;
}

export interface ChatMessage {
  id: number;
  conversationId: number | null;
  senderRole: ChatRole | null;
  /** Null for a file without a caption, a deleted message, and one that can't be opened. */
  body: string | null;
  lang: string | null;
  isBroadcast: boolean;
  broadcastId: number | null;
  replyToMessageId: number | null;
  replyToExcerpt: string | null;
  reactions: ChatReaction[];
  /** Files that were sent together. */
  mediaGroupId: string | null;
  /** The id with which it was sent. An attempt with the same id is this message. */
  clientMsgId: string | null;
  file: ChatFile | null;
  editedAt: string | null;
  deletedAt: string | null;
  createdAt: string | null;
  /** It can't be opened: the keys of its time are gone. */
  decryptFailed?: true;
  /** A later correction can't be opened, so this is the text from before. */
  isOutdated?: true;
}

/** One patient's conversation with the doctor. `patient_id` is his account in the patient app. */
export interface ChatConversation {
  patient_id: number;
  conversation_id: number;
  last_message_at: string | null;
  last_message_id: number | null;
  doctor_unread_count: number;
  doctor_last_read_message_id: number | null;
  doctor_muted: boolean;
  blocked: boolean;
  /** The live card that is linked to the account. */
  card: { id: number; name: string; surname: string | null; birthDate: string | null } | null;
  /** The patient's, while he awaits an answer: a text to all patients may have come after it. */
  lastMessage: ChatMessage | null;
  /** The patient wrote last, and nobody marked it as needing no answer. */
  awaitsReply: boolean;
}

export interface ChatBroadcast {
  id: number;
  senderRole: PracticeRole;
  content: string;
  totalRecipients: number | null;
  createdAt: string | null;
  editedAt: string | null;
  deletedAt: string | null;
}

/** A message that was written, but isn't known to have arrived. */
export interface UnsentChatMessage {
  clientMsgId: string;
  body: string;
  senderRole: PracticeRole;
  replyTo: { id: number; excerpt: string } | null;
  /** Further tries don't change it. */
  writtenAt: string;
  /** The newest message of the conversation when it was written. Missing in what was kept by earlier versions. */
  after?: number;
}
