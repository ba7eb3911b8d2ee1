import { z } from 'zod';
import {
  type ChatMessage,
  LONGEST_CHAT_MESSAGE,
  LONGEST_EXCERPT,
  type PracticeRole,
  type UnsentChatMessage,
} from '#shared/chat/chat.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { FollowUp } from '../core/calls/if-lost.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { sendBackendRequest } from '../online/online.ts';
import {
  type ChatFileInfo,
  cacheMessage,
  changeBody,
  markDeleted,
  messageRow,
  messageSentAs,
  messagesWhere,
  messageWithId,
  setReaction,
} from './cache.ts';
import { conversationPath, readPage } from './conversation.ts';
import { cipher, doctorKeys, statusOf, withPatientKey } from './keys.ts';
import type { ChatPayload } from './payload.ts';

export interface NewMessage {
  account: number;
  clientMsgId: string;
  body: string;
  senderRole: PracticeRole;
  lang: string;
  replyTo: { id: number; excerpt: string } | null;
  userId: number | null;
  after: number | null;
}

/** A patient's texts leave one at a time, so that none overtakes another one. Each file has a turn of its own. */
const sending = new SerialQueue();
/** What other windows needn't offer to send again. */
const underway = new Set<string>();

/**
 * Sends a text. It stays stored until the service is known to have it, and a second try first looks whether the
 * first one arrived.
 */
export function sendMessage(here: DoctorData, message: NewMessage): Promise<ChatMessage> {
  const { account, clientMsgId, senderRole, lang, userId } = message;
  const body = message.body.trim();
  if (!body) refuse('chat_empty');
  if (body.length > LONGEST_CHAT_MESSAGE) refuse('chat_too_long', { most: LONGEST_CHAT_MESSAGE });
  const replyTo = message.replyTo && {
    ...message.replyTo,
    excerpt: message.replyTo.excerpt.slice(0, LONGEST_EXCERPT),
  };
  return sendOnce(here, message, { body, senderRole, replyTo }, async (ifLost) => {
    const payload: ChatPayload = {
      v: 1,
      type: 'text',
      body,
      lang,
      sender: { role: senderRole },
      ...(replyTo && { reply_to: replyTo }),
      client_msg_id: clientMsgId,
      sent_at: new Date().toISOString(),
    };
    const text = JSON.stringify(payload);
    const sealed = await cipher.seal(text, doctorKeys(here).publicKey);
    const answer = await withPatientKey(here, account, async ({ publicKey, version }) =>
      sendBackendRequest(here, {
        path: conversationPath(account),
        json: {
          content_for_patient: await cipher.seal(text, publicKey),
          content_for_doctor: sealed,
          sender_role: senderRole,
          patient_key_version: version,
          ...(replyTo && { reply_to_message_id: replyTo.id }),
          client_msg_id: clientMsgId,
        },
        ifLost,
      }),
    );
    return cacheSent(here, answer, { account, senderRole, lang, body, userId, clientMsgId, replyTo });
  });
}

/** What a send needs to be shown, and tried again, after a restart. */
type Kept = Omit<UnsentChatMessage, 'clientMsgId' | 'writtenAt'>;

interface Attempt {
  account: number;
  clientMsgId: string;
  /** For a further try: the newest message that its writer knew. If the practice has written since, it is refused. */
  after: number | null;
  /** Files that were sent together don't overtake each other. */
  mediaGroupId?: string | null;
}

const NEWEST = 200;

/** Runs a post to a conversation, unless its id arrived with an earlier try. */
export const sendOnce = (
  here: DoctorData,
  { account, clientMsgId, after, mediaGroupId = null }: Attempt,
  kept: Kept,
  post: (ifLost: FollowUp) => Promise<ChatMessage>,
): Promise<ChatMessage> =>
  sending.run(`${here.doctor} ${kept.body ? account : clientMsgId}`, async () => {
    const { db } = here;
    const known = () => messageSentAs(db, account, clientMsgId);
    const earlier = db.value<string>`SELECT content FROM chat_sends WHERE client_msg_id = ${clientMsgId}`;
    const isRepeated = earlier !== undefined || after !== null;
    const writtenAfter = isRepeated
      ? Math.max(after ?? 0, (parseJson(earlier) as Kept | undefined)?.after ?? 0)
      : newestId(db, account);
    const content = JSON.stringify({ ...kept, after: writtenAfter });
    db.run`INSERT INTO chat_sends (client_msg_id, backend_patient_id, content, tried_at)
      VALUES (${clientMsgId}, ${account}, ${content}, ${new Date().toISOString()})
      ON CONFLICT (client_msg_id) DO UPDATE SET content = excluded.content`;
    underway.add(clientMsgId);
    try {
      // Its answer may have been lost. The id is in the sealed text, and the doctor's copy can be opened.
      if (isRepeated && !known()) await readPage(here, account, { limit: NEWEST });
      if (after !== null && !known()) refuseIfOvertaken(db, account, writtenAfter, mediaGroupId);
      const sent = known() ?? (await post(new FollowUp()));
      // It hasn't overtaken what was written after it. But what came before it may have, so that is still asked about.
      db.run`UPDATE chat_sends SET content = json_set(content, '$.after', ${sent.id})
        WHERE backend_patient_id = ${account} AND coalesce(json_extract(content, '$.after'), 0) >= ${writtenAfter}
          AND tried_at > (SELECT tried_at FROM chat_sends WHERE client_msg_id = ${clientMsgId})`;
      forgetUnsent(here, clientMsgId);
      return sent;
    } finally {
      underway.delete(clientMsgId);
    }
  });

const newestId = (db: Database, account: number): number =>
  db.value<number | null>`SELECT max(backend_message_id) FROM chat_messages_cache
    WHERE backend_patient_id = ${account}` ?? 0;

/** A text that arrives after its own correction would be taken for the last word. */
function refuseIfOvertaken(db: Database, account: number, after: number, mediaGroupId: string | null): void {
  const [since] = messagesWhere(
    db,
    sql`m.backend_patient_id = ${account} AND m.backend_message_id > ${after} AND m.sender_role <> 'patient'
      AND m.deleted_at IS NULL AND (${mediaGroupId} IS NULL OR m.media_group_id IS NOT ${mediaGroupId}) ORDER BY m.backend_message_id DESC LIMIT 1`,
  );
  if (since)
    refuse('chat_overtaken', {
      text: (since.body ?? since.file?.name ?? '').slice(0, LONGEST_EXCERPT),
      after: since.id,
    });
}

export function listUnsent(here: DoctorData, account: number): UnsentChatMessage[] {
  const rows = here.db.all<{ clientMsgId: string; content: string; writtenAt: string }>`
    SELECT client_msg_id AS clientMsgId, content, tried_at AS writtenAt FROM chat_sends
    WHERE backend_patient_id = ${account} AND NOT EXISTS
      (SELECT 1 FROM chat_messages_cache m WHERE m.client_msg_id = chat_sends.client_msg_id)
    ORDER BY tried_at`;
  return rows.flatMap(({ content, ...row }) => {
    const kept = parseJson(content) as Kept | undefined;
    // A file is chosen again; its caption alone would say nothing.
    return kept?.body && !underway.has(row.clientMsgId) ? { ...row, ...kept } : [];
  });
}

export function forgetUnsent({ db }: DoctorData, clientMsgId: string): void {
  db.run`DELETE FROM chat_sends WHERE client_msg_id = ${clientMsgId}`;
}

const sentAnswer = z.object({
  id: z.coerce.number(),
  conversation_id: z.coerce.number().nullish().catch(null),
  created_at: z.string().nullish().catch(null),
});

interface Sent {
  account: number;
  senderRole: PracticeRole;
  lang: string;
  body: string | null;
  userId: number | null;
  clientMsgId: string;
  replyTo?: { id: number; excerpt: string } | null;
  mediaGroupId?: string | null;
  file?: ChatFileInfo;
}

export function cacheSent(here: DoctorData, answer: unknown, sent: Sent): ChatMessage {
  const given = asObject(answer);
  const { success, data } = sentAnswer.safeParse(given.message ?? given);
  if (!success) return refuse('service_outcome_unknown', { service: 'onlineBackend' });
  cacheMessage(here.db, {
    backend_message_id: data.id,
    backend_conversation_id: data.conversation_id ?? null,
    backend_patient_id: sent.account,
    sender_role: sent.senderRole,
    is_broadcast: false,
    broadcast_id: null,
    reply_to_message_id: sent.replyTo?.id ?? null,
    reply_excerpt: sent.replyTo?.excerpt ?? null,
    body: sent.body,
    lang: sent.lang,
    file_json: sent.file ? JSON.stringify(sent.file) : null,
    edited_at: null,
    deleted_at: null,
    created_at: data.created_at ?? new Date().toISOString().replace('T', ' ').slice(0, 19),
    media_group_id: sent.mediaGroupId ?? null,
    local_user_id: sent.userId,
    client_msg_id: sent.clientMsgId,
  });
  return messageWithId(here.db, data.id)!;
}

interface Edit {
  account: number;
  messageId: number;
  body: string;
  senderRole: PracticeRole;
  /** Makes it another role's message. */
  newRole: PracticeRole | null;
  lang: string;
}

export async function editMessage(here: DoctorData, edit: Edit): Promise<void> {
  const { account, messageId, newRole, lang } = edit;
  const body = edit.body.trim();
  if (!body) refuse('chat_empty');
  const row = messageRow(here.db, messageId);
  const replied = row?.reply_to_message_id ? messageRow(here.db, row.reply_to_message_id)?.body : null;
  const role =
    newRole ??
    practiceRoleOf(row?.sender_role) ??
    (await listedRole(here, account, messageId)) ??
    edit.senderRole;
  const editedAt = new Date().toISOString();
  const payload: ChatPayload = {
    v: 1,
    type: 'text',
    body,
    lang,
    sender: { role },
    ...(row?.reply_to_message_id && {
      reply_to: {
        id: row.reply_to_message_id,
        ...(replied && { excerpt: replied.slice(0, LONGEST_EXCERPT) }),
      },
    }),
    ...(row?.created_at && { sent_at: row.created_at }),
    edited_at: editedAt,
  };
  const text = JSON.stringify(payload);
  await withPatientKey(here, account, async ({ publicKey, version }) =>
    sendBackendRequest(here, {
      method: 'PUT',
      path: `${conversationPath(account)}/${messageId}`,
      json: {
        content_for_patient: await cipher.seal(text, publicKey),
        content_for_doctor: await cipher.seal(text, doctorKeys(here).publicKey),
        patient_key_version: version,
        ...(newRole && { sender_role: newRole }),
      },
      ifLost: 'repeat',
    }),
  ).catch((error) => (statusOf(error) === 413 ? refuse('chat_too_long') : Promise.reject(error)));
  changeBody(here.db, messageId, body, editedAt, newRole ?? undefined);
}

const practiceRoleOf = (role: unknown): PracticeRole | undefined =>
  role === 'doctor' || role === 'secretary' ? role : undefined;

/** For a message that was never read here. */
async function listedRole(
  here: DoctorData,
  account: number,
  messageId: number,
): Promise<PracticeRole | undefined> {
  const query = { before_id: String(messageId + 1), limit: '1' };
  const answer = await sendBackendRequest(here, { path: conversationPath(account), query }).catch((error) => {
    if (error instanceof Refusal) return null;
    throw error;
  });
  const [message] = (asObject(answer).messages as unknown[] | undefined) ?? [];
  const { id, sender_role: role } = asObject(message);
  return Number(id) === messageId ? practiceRoleOf(role) : undefined;
}

export async function deleteMessage(here: DoctorData, account: number, messageId: number): Promise<void> {
  await sendBackendRequest(here, {
    method: 'DELETE',
    path: `${conversationPath(account)}/${messageId}`,
    ifLost: 'repeat',
  });
  markDeleted(here.db, messageId, new Date().toISOString());
}

export async function react(
  here: DoctorData,
  {
    account,
    messageId,
    emoji,
    senderRole,
  }: { account: number; messageId: number; emoji: string | null; senderRole: PracticeRole },
): Promise<void> {
  const json = { emoji, sender_role: senderRole };
  await sendBackendRequest(here, {
    method: 'PUT',
    path: `${conversationPath(account)}/${messageId}/reaction`,
    json,
    ifLost: 'repeat',
  });
  setReaction(here.db, messageId, senderRole, emoji);
}
