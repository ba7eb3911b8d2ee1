/** Who writes. From the page of the whole practice everything goes out as the secretary. */
export const practiceRoles = ['doctor', 'secretary'] as const;
export type PracticeRole = (typeof practiceRoles)[number];
export type ChatRole = PracticeRole | 'patient' | 'assistant';

/** The longest text that the online service takes for all patients at once. */
export const LONGEST_BROADCAST = 2000;
export const LONGEST_EXCERPT = 120;
export const MAX_CHAT_FILE_BYTES = 50 * 1024 * 1024;
/** The person has one reaction on a message; all secretaries share theirs. */
export const chatReactions = ['👍', '❤️', '🙏', '😊', '✅', '❓'] as const;

export interface ChatFile {
  name: string;
  size: number;
  /** Without the dot. */
  extension: string | null;
  mime: string | null;
}

export interface ChatMessage {
  id: number;
  /** The patient's id at the online service: he has one conversation with each doctor. */
  backendPatientId: number;
  senderRole: ChatRole | null;
  /** Null for a file without a caption, and for a deleted message. */
  body: string | null;
  isBroadcast: boolean;
  broadcastId: number | null;
  replyTo: { id: number; excerpt: string | null } | null;
  reactions: { reactor: ChatRole; emoji: string }[];
  /** Files that were sent together. */
  mediaGroupId: string | null;
  file: ChatFile | null;
  createdAt: string;
  editedAt: string | null;
  deletedAt: string | null;
  /** "message": it can't be opened. "correction": it shows the text from before an edit that can't be opened. */
  unreadable: 'message' | 'correction' | null;
  /** The practice's user who sent it from here. */
  userName: string | null;
}

/** A conversation as the inbox lists it. */
export interface ChatConversation {
  backendPatientId: number;
  /** The live card that is linked to the patient's account, if there is one. */
  patient: { id: number; name: string; birthDate: string | null } | null;
  /** The name at the online service, for a patient without a card here. */
  accountName: string | null;
  lastMessage: ChatMessage | null;
  lastMessageAt: string | null;
  unread: number;
  isMuted: boolean;
  isBlocked: boolean;
  /** The patient wrote last, and nobody marked that as needing no answer. */
  awaitsReply: boolean;
}

export interface ChatBroadcast {
  id: number;
  senderRole: PracticeRole;
  content: string;
  totalRecipients: number | null;
  createdAt: string;
  editedAt: string | null;
}
