/*
 * Declares the calls by which a doctor's conversations with patients are listed, read, written to
 * and managed. Each call names the right it needs and the shape of its input, and its run hands
 * the work to the modules for the inbox, sending and sync, or asks the online service itself. An
 * edit, a deletion or a change of a conversation goes to the service first and is then stored here
 * and announced, so that a refusal leaves the stored state as it was. A text to send goes the
 * other way: it is stored before it is posted, and a failed post is announced too.
 */
import { z } from 'zod';
import type { ChatConversation, ChatMessage } from '#shared/chat/chat.ts';
import { fullName } from '#shared/documents/people.ts';
import { asObject } from '#shared/json.ts';
import { count, flag, rowId, shortText, text } from '../core/calls/fields.ts';
import { type DoctorData, type Sql, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { sendBackendRequest } from '../online/online.ts';
import { prepareSearch, searchPatientCards } from '../patients/patients.ts';
import { hasUsers } from '../users/users.ts';
import { messagesWhere } from './cache.ts';
import { refreshPage } from './conversation.ts';
import { accountOfCard, cardOfAccount, countUnread, listConversations, readConversations } from './inbox.ts';
import {
  changed,
  clientMsgId,
  conversation,
  lang,
  message,
  needs,
  remote,
  senderRole,
  writtenAfter,
} from './inputs.ts';
import { refusalsWith } from './refusals.ts';
import { deleteMessage, editMessage, forgetUnsent, listUnsent, react, sendMessage } from './sending.ts';
import { isChatSetUp, syncChat, syncProgress, syncSoon } from './sync.ts';

/** Of a conversation's messages, only so many are read anew; the sync has brought the earlier ones. */
const MOST_READ = 200;
const eitherId = 'Invalid patient or message ID';
/**
 * Replaces the two separate texts of refusals.ts for the calls that take both ids, so a wrong
 * messageId and a wrong backendPatientId are answered alike.
 */
const ofMessage = refusalsWith({ backendPatientId: eitherId, messageId: eitherId });

/** Changes the stored conversation as the online service has, so that the list needn't wait for the next sync. */
function changeConversation(here: DoctorData, account: number, change: Sql): void {
  // A conversation that isn't stored yet matches no row: nothing is inserted, and the change is
  // announced all the same.
  here.db.run`UPDATE chat_conversations SET ${change} WHERE backend_patient_id = ${account}`;
  changed(here, account);
}

/**
 * The calls made through here set a mark or a flag rather than add something, so the same request
 * sent twice ends in the same state. That is what allows 'repeat'.
 */
const conversationCall = (here: DoctorData, account: number, action: string, json: object) =>
  sendBackendRequest(here, {
    path: `/calendar/chat/conversations/${account}/${action}`,
    json,
    timeoutMs: 15_000,
    ifLost: 'repeat',
  });

export interface Inbox {
  isSetUp: boolean;
  conversations: ChatConversation[];
  /** Of the conversations that aren't muted. */
  unreadTotalUnmuted: number;
  /** While the first sync runs, how many messages it has read. */
  progress: number | null;
}

/**
 * Where an entry spreads `remote`, a key written after it wins: `refusals: ofMessage` replaces the
 * shared refusals, while the right and the time allowed stay.
 */
export const chatOperations = {
  'get-chat-inbox': operation('GET chat/conversations', {
    needs,
    reads: ['chat', 'patients'],
    input: { limit: count(1_000_000, 1_000_000) },
    // The unread total is counted apart from the list, so a small limit shortens the conversations
    // but doesn't lower the total.
    run: ({ limit }, call): Inbox => ({
      isSetUp: isChatSetUp(call),
      conversations: listConversations(call, limit),
      unreadTotalUnmuted: countUnread(call),
      progress: syncProgress(call.doctor),
    }),
  }),
  /** For other programs: a page of the service's own list. */
  'list-chat-conversations': operation('GET chat/inbox', {
    ...remote,
    input: { limit: count(50), offset: count(0, 1_000_000) },
    run: ({ limit, offset }, call) => readConversations(call, limit, offset),
  }),
  'has-chat': operation('GET chat/availability', {
    needs,
    reads: ['chat', 'settings'],
    run: (_, call) => isChatSetUp(call),
  }),
  'count-chat-unread': operation('GET chat/unread', {
    needs,
    reads: 'chat',
    run: (_, call) => countUnread(call),
  }),
  /** Until the practice has users, nobody may open the chat. But somebody must learn that patients write. */
  'is-chat-unattended': operation('GET chat/unattended', {
    needs: 'user',
    reads: ['chat', 'users'],
    // As soon as there is one user the answer is false, and the unread messages aren't counted.
    run: (_, call) => !hasUsers(call.db) && countUnread(call) > 0,
  }),
  /** Asked when a chat page opens, since the live events may be down. */
  'sync-chat': operation('POST chat/sync', {
    needs,
    seconds: 120,
    run: async (_, call) => {
      // refuse throws, so no sync is begun for a doctor whose chat isn't set up.
      if (!isChatSetUp(call)) refuse('chat_not_set_up');
      return { success: true, newMessages: await syncChat(call) };
    },
  }),
  /** The account of a card, for a conversation that nobody has begun. */
  'get-chat-account': operation('GET chat/account/:patientId', {
    needs,
    reads: 'patients',
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => accountOfCard(db, patientId),
  }),
  /** Cards with the account to write to, or null for who doesn't use the app. */
  'find-chat-patients': operation('GET chat/patients', {
    needs,
    reads: 'patients',
    input: { q: shortText },
    run: async ({ q }, call) => {
      // The search below answers without a promise, so whatever it needs has to be ready before it
      // is called.
      await prepareSearch(call.db);
      return searchPatientCards(call.db, q, 10).map((card) => ({
        id: card.id,
        name: fullName(card),
        birthDate: card.birth_date,
        account: accountOfCard(call.db, card.id),
      }));
    },
  }),
  'get-chat-messages': operation('GET chat/conversations/:backendPatientId/messages', {
    ...remote,
    // Not 'patients': each saved card would ask the service again.
    reads: 'chat',
    input: { ...conversation, before_id: rowId.optional(), limit: count(50, 100_000) },
    run: async ({ backendPatientId, before_id: before, limit }, call): Promise<MessagePage> => {
      // The limit for the service is capped, the one for the stored messages below isn't: with
      // limit 1000, 200 messages are read anew and up to 1000 are returned.
      const page = { before, limit: Math.min(limit, MOST_READ) };
      // Has to come before the query, which sees just what is stored. A false result doesn't end
      // the call: the stored messages are returned, marked as offline.
      const isOffline = !(await refreshPage(call, backendPatientId, page));
      // Sorted from the newest down, so that LIMIT cuts off the oldest, and then reversed for
      // display. With the ids 1 to 5, before_id 5 and limit 2, the query finds 4 and 3, and the
      // page is 3, 4. Without before_id the largest safe integer stands in, so that the comparison
      // excludes no message.
      const messages = messagesWhere(
        call.db,
        sql`m.backend_patient_id = ${backendPatientId} AND m.backend_message_id < ${before ?? Number.MAX_SAFE_INTEGER}
          ORDER BY m.backend_message_id DESC LIMIT ${limit}`,
      ).reverse();
      // Unsent texts go with the newest page. A page of earlier messages has none, or they would
      // turn up again with each step back.
      return {
        success: true,
        messages,
        unsent: before ? [] : listUnsent(call, backendPatientId),
        isOffline,
      };
    },
  }),
  'get-chat-card': operation('GET chat/conversations/:backendPatientId/card', {
    needs,
    reads: ['chat', 'patients'],
    input: conversation,
    run: ({ backendPatientId }, call) => cardOfAccount(call, backendPatientId),
  }),
  'send-chat-message': operation('POST chat/conversations/:backendPatientId/messages', {
    ...remote,
    input: {
      ...conversation,
      body: text(),
      sender_role: senderRole,
      reply_to: z
        .object({ id: rowId, excerpt: shortText.catch('') })
        .nullish()
        .catch(null),
      lang,
      client_msg_id: clientMsgId,
      after: writtenAfter,
    },
    run: async (
      { backendPatientId: account, body, lang, reply_to, sender_role, client_msg_id, after },
      call,
    ) => {
      // Announced after a failure as well, since the text is by then kept in chat_sends and has to
      // appear as unsent. An empty or overlong body is refused before sendMessage returns a
      // promise, so nothing is stored and nothing announced. A null `after` marks a first try; a
      // number, even 0, marks a further one, which looks for the earlier message before it posts.
      const sent = await sendMessage(call, {
        ...{ account, body, lang, senderRole: sender_role, clientMsgId: client_msg_id },
        replyTo: reply_to ?? null,
        userId: call.user?.userId ?? null,
        after: after ?? null,
      }).finally(() => changed(call, account));
      // Reached after a successful send, and not awaited, so the sender doesn't wait for the sync.
      syncSoon(call); // The live events may be down.
      return { success: true, message: sent };
    },
  }),
  'forget-chat-message': operation('DELETE chat/unsent/:clientMsgId', {
    needs,
    input: { clientMsgId: shortText },
    // Drops the stored attempt and asks nothing of the service, so a text that did arrive stays in
    // the conversation. The announcement names no patient, because the call knows just the id of
    // the attempt.
    run: ({ clientMsgId }, call) => {
      forgetUnsent(call, clientMsgId);
      announce('chat', call.doctor);
    },
  }),
  'edit-chat-message': operation('PUT chat/conversations/:backendPatientId/messages/:messageId', {
    ...remote,
    refusals: ofMessage,
    input: {
      ...message,
      body: text(),
      sender_role: senderRole,
      sender_role_override: senderRole.nullish(),
      lang,
    },
    // sender_role is the last resort here. editMessage takes the override first, then the stored
    // role, then the one the service lists. If a secretary corrects a doctor's stored message
    // without an override, it remains the doctor's.
    run: async ({ backendPatientId: account, messageId, body, lang, ...roles }, call) => {
      const newRole = roles.sender_role_override ?? null;
      await editMessage(call, { account, messageId, body, lang, newRole, senderRole: roles.sender_role });
      changed(call, account);
      return { success: true };
    },
  }),
  'delete-chat-message': operation('DELETE chat/conversations/:backendPatientId/messages/:messageId', {
    ...remote,
    refusals: ofMessage,
    input: message,
    run: async ({ backendPatientId, messageId }, call) => {
      await deleteMessage(call, backendPatientId, messageId);
      changed(call, backendPatientId);
      return { success: true };
    },
  }),
  'set-chat-reaction': operation('PUT chat/conversations/:backendPatientId/messages/:messageId/reaction', {
    ...remote,
    refusals: ofMessage,
    input: { ...message, emoji: shortText.nullable(), sender_role: senderRole },
    // Unlike in an edit, the given role is used as it is: it goes to the service and into the
    // stored reaction.
    run: async ({ backendPatientId: account, messageId, emoji, sender_role: senderRole }, call) => {
      await react(call, { account, messageId, emoji, senderRole });
      changed(call, account);
      return { success: true };
    },
  }),
  'mark-chat-read': operation('POST chat/conversations/:backendPatientId/read', {
    ...remote,
    input: { ...conversation, last_read_message_id: rowId },
    run: async ({ backendPatientId: account, last_read_message_id }, call) => {
      await conversationCall(call, account, 'read', { last_read_message_id });
      // What came after it is still unread.
      const isAll = sql`coalesce(last_message_id, 0) <= ${last_read_message_id}`;
      // With 120 as the last message, reading up to 120 sets the count to 0. Reading up to 118
      // moves the mark but leaves the count as it was, since how many came later isn't known here.
      changeConversation(
        call,
        account,
        sql`doctor_unread_count = iif(${isAll}, 0, doctor_unread_count),
          doctor_last_read_message_id = ${last_read_message_id}`,
      );
      return { success: true };
    },
  }),
  /** The patient's last message needs no answer. */
  'dismiss-chat': operation('POST chat/conversations/:backendPatientId/dismiss', {
    ...remote,
    input: { ...conversation, last_message_id: rowId },
    run: async ({ backendPatientId: account, last_message_id }, call) => {
      await conversationCall(call, account, 'dismiss', { last_message_id });
      // Keeps the id of the message instead of a flag, so that a later message isn't covered by
      // the dismissal. The unread count is left alone.
      changeConversation(call, account, sql`doctor_dismissed_message_id = ${last_message_id}`);
      return { success: true };
    },
  }),
  'mute-chat': operation('POST chat/conversations/:backendPatientId/mute', {
    ...remote,
    input: { ...conversation, muted: flag },
    run: async ({ backendPatientId: account, muted: asked }, call) => {
      const answer = asObject(await conversationCall(call, account, 'mute', { muted: asked }));
      // What the service answers goes before what was asked: an answer of false wins over a
      // request for true. The request counts when the field is missing or null.
      const muted = Boolean(answer.doctor_muted ?? asked);
      changeConversation(call, account, sql`doctor_muted = ${muted}`);
      return { success: true, muted };
    },
  }),
  'block-chat-patient': operation('POST chat/conversations/:backendPatientId/block', {
    ...remote,
    input: { ...conversation, blocked: flag },
    run: async ({ backendPatientId: account, blocked: asked }, call) => {
      // Blocking concerns the patient and not just the conversation, so it has a path of its own
      // and doesn't go through conversationCall.
      const answer = asObject(
        await sendBackendRequest(call, {
          path: `/calendar/doctor-patients/${account}/block`,
          json: { blocked: asked },
          ifLost: 'repeat',
        }),
      );
      const blocked = Boolean(answer.blocked ?? asked);
      changeConversation(call, account, sql`blocked = ${blocked}`);
      return { success: true, blocked };
    },
  }),
  'get-blocked-chat-patients': operation('GET chat/blocked-patients', {
    ...remote,
    reads: 'chat',
    run: async (_, call) => {
      const answer = await sendBackendRequest(call, {
        path: '/calendar/blocked-patients',
        timeoutMs: 15_000,
      });
      // An empty answer becomes an empty list. One row whose patient_id can't be read as a number
      // fails the whole call, while the names and dates may be missing.
      return { success: true, patients: z.array(blockedPatient).parse(answer ?? []) };
    },
  }),
  'get-chat-availability': operation('GET chat/settings', {
    ...remote,
    reads: 'chat',
    run: async (_, call) => {
      const answer = asObject(await sendBackendRequest(call, { path: '/calendar/chat/settings' }));
      // A missing field counts as not available, whereas the call that sets it falls back on the
      // value asked for.
      return { success: true, doctorChatAvailable: Boolean(answer.doctor_chat_available) };
    },
  }),
  'set-chat-availability': operation('PUT chat/settings', {
    ...remote,
    input: { doctor_chat_available: flag },
    run: async (json, call) => {
      const answer = asObject(
        await sendBackendRequest(call, {
          method: 'PUT',
          path: '/calendar/chat/settings',
          json,
          ifLost: 'repeat',
        }),
      );
      announce('chat', call.doctor);
      const doctorChatAvailable = Boolean(answer.doctor_chat_available ?? json.doctor_chat_available);
      return { success: true, doctorChatAvailable };
    },
  }),
};

export interface MessagePage {
  success: true;
  /** The oldest first. */
  messages: ChatMessage[];
  unsent: ReturnType<typeof listUnsent>;
  /** The service doesn't answer: these are the messages that were read before. */
  isOffline: boolean;
}

/**
 * Declared below its use, which works because it is first needed when a call runs, after the
 * module has loaded. Fields not named here are dropped from the answer.
 */
const blockedPatient = z.object({
  patient_id: z.coerce.number(),
  last_name: z.string().nullish(),
  maiden_name: z.string().nullish(),
  first_name: z.string().nullish(),
  birth_date: z.string().nullish(),
  blocked_at: z.string().nullish(),
});
