/*
 * Keeps a local copy of the chat: messages, broadcasts and how far the synchronisation has come.
 * Writing is built to lose nothing: a message that can't be opened doesn't replace a readable
 * copy, and a deleted broadcast doesn't get its text back. The text of a broadcast is stored once
 * and joined to its messages when reading. messageOf then turns a joined row into what screens
 * show and leaves out what is needed to open files.
 */
import type { ChatBroadcast, ChatFile, ChatMessage, ChatReaction, ChatRole } from '#shared/chat/chat.ts';
import { asArray, asObject, parseJson } from '#shared/json.ts';
import { type Database, type Sql, sql } from '../core/database.ts';

/** What finds and opens a stored file, beside its description. */
export interface ChatFileInfo extends ChatFile {
  storageFileId: string | null;
  keyWrappedForDoctor: string | null;
  patientStorageHash: string | null;
}

/** A message as it is stored. What is undefined keeps its present value. */
export interface CachedMessage {
  backend_message_id: number;
  backend_conversation_id: number | null;
  backend_patient_id: number | null;
  sender_role: string | null;
  is_broadcast: boolean;
  /**
   * Links to chat_broadcasts_cache, where the shown text comes from if `is_broadcast` is set.
   */
  broadcast_id: number | null;
  reply_to_message_id: number | null;
  reply_excerpt: string | null;
  body: string | null;
  lang: string | null;
  /**
   * A ChatFileInfo as JSON, including what is needed to open the file.
   */
  file_json: string | null;
  edited_at: string | null;
  deleted_at: string | null;
  created_at: string | null;
  /**
   * For this and the next three fields null keeps the stored value too, as the update takes the
   * new one only if there is one.
   */
  media_group_id?: string | null;
  local_user_id?: number | null;
  client_msg_id?: string | null;
  reactions_json?: string | null;
  /** It couldn't be opened: what was readable before stays. */
  isUnreadable?: boolean;
}

/**
 * SQLite gives truth values back as 0 and 1, hence numbers here.
 */
export interface MessageRow extends Omit<CachedMessage, 'is_broadcast'> {
  is_broadcast: number;
  is_unreadable: number;
}

export const messageRow = (db: Database, id: number): MessageRow | undefined =>
  db.get<MessageRow>`SELECT * FROM chat_messages_cache WHERE backend_message_id = ${id}`;

/**
 * Inserts a message or updates the one with the same id, so the same message may arrive
 * repeatedly.
 */
export function cacheMessage(db: Database, message: CachedMessage): void {
  const { isUnreadable = false, ...fresh } = message;
  // A readable message simply replaces the stored one; only an unreadable one needs a look at what
  // is there.
  const before = isUnreadable ? messageRow(db, message.backend_message_id) : undefined;
  // Perhaps the last readable copy. Its own time of editing stays with it.
  const kept = before?.body || before?.file_json ? before : undefined;
  // Only the content and its time of editing come from the old row. The rest, such as a deletion,
  // is taken from the new message even if its text couldn't be opened.
  const row = kept
    ? {
        ...fresh,
        ...{ body: kept.body, lang: kept.lang, file_json: kept.file_json, edited_at: kept.edited_at },
        reply_excerpt: kept.reply_excerpt,
      }
    : fresh;
  // Marks a row whose content is missing or outdated. Kept text edited at 09:00 is outdated once
  // the unreadable message says 10:00. With the same time, or none, the kept text is still the
  // current one and the mark stays off. The times are compared as text and so need one common
  // format.
  const isStale = isUnreadable && (!kept || (fresh.edited_at ?? '') > (kept.edited_at ?? ''));
  db.run`
    INSERT INTO chat_messages_cache (backend_message_id, backend_conversation_id, backend_patient_id, sender_role,
      is_broadcast, broadcast_id, reply_to_message_id, reply_excerpt, media_group_id, local_user_id, client_msg_id,
      reactions_json, body, lang, file_json, edited_at, deleted_at, created_at, is_unreadable)
    VALUES (${row.backend_message_id}, ${row.backend_conversation_id}, ${row.backend_patient_id}, ${row.sender_role},
      ${row.is_broadcast}, ${row.broadcast_id}, ${row.reply_to_message_id}, ${row.reply_excerpt},
      ${row.media_group_id ?? null}, ${row.local_user_id ?? null}, ${row.client_msg_id ?? null},
      ${row.reactions_json ?? null}, ${row.body}, ${row.lang}, ${row.file_json}, ${row.edited_at}, ${row.deleted_at}, ${row.created_at}, ${isStale})
    ON CONFLICT (backend_message_id) DO UPDATE SET
      backend_conversation_id = excluded.backend_conversation_id, backend_patient_id = excluded.backend_patient_id,
      sender_role = excluded.sender_role, is_broadcast = excluded.is_broadcast, broadcast_id = excluded.broadcast_id,
      reply_to_message_id = excluded.reply_to_message_id, reply_excerpt = excluded.reply_excerpt,
      media_group_id = coalesce(excluded.media_group_id, media_group_id),
      local_user_id = coalesce(excluded.local_user_id, local_user_id),
      client_msg_id = coalesce(excluded.client_msg_id, client_msg_id),
      reactions_json = coalesce(excluded.reactions_json, reactions_json),
      body = excluded.body, lang = excluded.lang, file_json = excluded.file_json, edited_at = excluded.edited_at,
      deleted_at = excluded.deleted_at, created_at = excluded.created_at, is_unreadable = excluded.is_unreadable`;
}

/** The text, its translation and the file go; the row says that there was a message. */
export function markDeleted(db: Database, id: number, deletedAt: string): void {
  // The mark for unreadable goes too: with the content gone there is nothing left to open.
  db.run`UPDATE chat_messages_cache SET deleted_at = ${deletedAt}, body = NULL, body_translated = NULL,
    translated_lang = NULL, file_json = NULL, is_unreadable = 0 WHERE backend_message_id = ${id}`;
}

/**
 * The translation belonged to the former text and is dropped with it. The new text is known, so
 * the row is readable again. Without `role` the stored sender stays.
 */
export function changeBody(db: Database, id: number, body: string, editedAt: string, role?: string): void {
  db.run`UPDATE chat_messages_cache SET body = ${body}, edited_at = ${editedAt},
    sender_role = coalesce(${role ?? null}, sender_role), body_translated = NULL, translated_lang = NULL,
    is_unreadable = 0 WHERE backend_message_id = ${id}`;
}

/**
 * One reaction for each reactor: a new emoji replaces the former one and moves to the end, and
 * null takes it back. An id that isn't cached is ignored.
 */
export function setReaction(db: Database, id: number, reactor: string, emoji: string | null): void {
  const row = messageRow(db, id);
  if (!row) return;
  const others = readReactions(row.reactions_json).filter((each) => each.reactor !== reactor);
  const reactions = emoji ? [...others, { reactor, emoji }] : others;
  db.run`UPDATE chat_messages_cache SET reactions_json = ${JSON.stringify(reactions)} WHERE backend_message_id = ${id}`;
}

/**
 * Takes the stored JSON as well as a list already parsed. Entries without a textual reactor and
 * emoji are dropped one by one, so the others survive.
 */
export function readReactions(value: unknown): ChatReaction[] {
  const list = typeof value === 'string' ? parseJson(value) : value;
  return asArray(list)
    .map(asObject)
    .flatMap(({ reactor, emoji }) =>
      typeof reactor === 'string' && typeof emoji === 'string' ? { reactor, emoji } : [],
    );
}

/**
 * Null means "not known" here and keeps what is stored, so a partial description can be cached
 * without erasing the text or the number of recipients.
 */
export function cacheBroadcast(
  db: Database,
  broadcast: Omit<ChatBroadcast, 'content'> & { content: string | null },
): void {
  const { id, senderRole, content, totalRecipients, createdAt, editedAt, deletedAt } = broadcast;
  // A deletion is final: once either side has a `deleted_at`, the content becomes null, even if a
  // later copy arrives without the deletion but with the text. In the update, bare column names
  // mean the row as it was before.
  db.run`
    INSERT INTO chat_broadcasts_cache (broadcast_id, sender_role, content, total_recipients, created_at, edited_at, deleted_at)
    VALUES (${id}, ${senderRole}, ${deletedAt ? null : content}, ${totalRecipients}, ${createdAt}, ${editedAt}, ${deletedAt})
    ON CONFLICT (broadcast_id) DO UPDATE SET
      sender_role = coalesce(excluded.sender_role, sender_role),
      total_recipients = coalesce(excluded.total_recipients, total_recipients),
      created_at = coalesce(excluded.created_at, created_at), edited_at = coalesce(excluded.edited_at, edited_at),
      deleted_at = coalesce(excluded.deleted_at, deleted_at),
      content = iif(coalesce(excluded.deleted_at, deleted_at) IS NOT NULL, NULL, coalesce(excluded.content, content))`;
}

/**
 * A found row gives 1 and no row gives undefined. A broadcast whose content is null therefore
 * still counts as present.
 */
export const hasBroadcast = (db: Database, id: number): boolean =>
  db.value`SELECT 1 FROM chat_broadcasts_cache WHERE broadcast_id = ${id}` !== undefined;

export function markBroadcastDeleted(db: Database, id: number, deletedAt: string): void {
  db.run`UPDATE chat_broadcasts_cache SET content = NULL, deleted_at = ${deletedAt} WHERE broadcast_id = ${id}`;
  // The single messages of the broadcast are marked as well, so they count as deleted even when
  // read without the join.
  db.run`UPDATE chat_messages_cache SET deleted_at = ${deletedAt} WHERE broadcast_id = ${id}`;
}

/** A message with what stands with its broadcast: the text, and whether it was corrected or taken back since. */
export interface ShownRow extends MessageRow {
  /**
   * These three are null for ordinary messages, and for a broadcast that isn't in the cache.
   */
  broadcast_content: string | null;
  broadcast_edited_at: string | null;
  broadcast_deleted_at: string | null;
}
/**
 * Belongs with joinBroadcast: the aliases `m` and `b` have to be the ones that the query uses.
 */
export const shownColumns = sql`m.*, b.content AS broadcast_content, b.edited_at AS broadcast_edited_at,
  b.deleted_at AS broadcast_deleted_at`;
/**
 * A LEFT JOIN, or messages without a broadcast would vanish from the result.
 */
export const joinBroadcast = sql`LEFT JOIN chat_broadcasts_cache b ON b.broadcast_id = m.broadcast_id`;

/** The stored messages of a condition, as screens see them. */
export const messagesWhere = (db: Database, condition: Sql): ChatMessage[] =>
  db.all<ShownRow>`SELECT ${shownColumns} FROM chat_messages_cache m ${joinBroadcast} WHERE ${condition}`.map(
    messageOf,
  );

export const messageWithId = (db: Database, id: number): ChatMessage | undefined =>
  messagesWhere(db, sql`m.backend_message_id = ${id}`)[0];

/** The practice's message that was sent with this id, even if it was corrected or deleted since. */
export const messageSentAs = (db: Database, account: number, clientMsgId: string): ChatMessage | undefined =>
  messagesWhere(
    db,
    sql`m.client_msg_id = ${clientMsgId} AND m.backend_patient_id = ${account} AND m.sender_role <> 'patient'`,
  )[0];

/**
 * Expects a row read with shownColumns, because a broadcast takes its text, and possibly its times
 * of editing and deletion, from the joined columns.
 */
export function messageOf(row: ShownRow): ChatMessage {
  const isBroadcast = row.is_broadcast === 1;
  const info = parseJson(row.file_json) as ChatFileInfo | null | undefined;
  // Copies four fields by name, so the storage id, the wrapped key and the storage hash don't
  // reach the screens.
  const file = info && { name: info.name, size: info.size, extension: info.extension, mime: info.mime };
  // A correction of the broadcast thus shows in all its messages at once, without rewriting their
  // rows.
  const body = isBroadcast ? row.broadcast_content : row.body;
  // The message's own deletion goes before that of its broadcast; either one hides the text.
  const deletedAt = row.deleted_at ?? row.broadcast_deleted_at;
  // Decides how an unreadable row is shown: with an older text or a file it is `isOutdated`, with
  // neither it is `decryptFailed`. An empty text counts as content, since only null means that
  // there is none.
  const hasContent = body !== null || Boolean(file);
  return {
    id: row.backend_message_id,
    conversationId: row.backend_conversation_id,
    senderRole: row.sender_role as ChatRole | null,
    body: deletedAt ? null : body,
    lang: row.lang,
    isBroadcast,
    broadcastId: row.broadcast_id,
    replyToMessageId: row.reply_to_message_id,
    replyToExcerpt: row.reply_excerpt,
    reactions: readReactions(row.reactions_json),
    mediaGroupId: row.media_group_id ?? null,
    clientMsgId: row.client_msg_id ?? null,
    file: file ?? null,
    editedAt: row.edited_at ?? row.broadcast_edited_at,
    deletedAt,
    createdAt: row.created_at,
    ...(row.is_unreadable === 1 && (hasContent ? { isOutdated: true } : { decryptFailed: true })),
  };
}

type Cursor = 'last-message' | 'updates-at' | 'updates-id' | 'last-reaction' | 'broadcasts-at';

/**
 * Null both for a cursor never written and for one stored as null.
 */
export const readCursor = (db: Database, key: Cursor): string | null =>
  db.value<string | null>`SELECT value FROM chat_sync_state WHERE key = ${key}` ?? null;
/**
 * What is missing, not a number or negative becomes 0: "42" gives 42, while "abc" and "-5" give 0.
 */
export const readNumberCursor = (db: Database, key: Cursor): number =>
  Math.max(0, Number(readCursor(db, key)) || 0);
/**
 * Stores numbers as text, which readNumberCursor turns back. The new value replaces the old one
 * even if it is lower, so the caller has to see to it that a cursor doesn't move back.
 */
export function writeCursor(db: Database, key: Cursor, value: string | number): void {
  db.run`INSERT OR REPLACE INTO chat_sync_state (key, value) VALUES (${key}, ${String(value)})`;
}
