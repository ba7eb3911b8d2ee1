/*
 * Declares the calls by which a practice lists, sends, corrects and deletes broadcasts to its
 * patients and counts the recipients. The work lies in the broadcast functions; what is added here
 * is the form of the answers and the announcement of a changed chat. The announcement follows the
 * awaited work, so a failed call announces nothing.
 */
import { z } from 'zod';
import { count, rowId, text } from '../core/calls/fields.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import {
  countRecipients,
  deleteBroadcast,
  editBroadcast,
  listBroadcasts,
  sendBroadcast,
} from './broadcasts.ts';
import { remote, senderRole } from './inputs.ts';
import { refusalsWith } from './refusals.ts';

/**
 * Gives 'chat_empty' a wording for broadcasts. Sending and editing share it because both check
 * their text the same way.
 */
const ofBroadcast = refusalsWith({ chat_empty: 'Empty broadcast content' });
const broadcast = { broadcastId: rowId };
export const broadcastOperations = {
  'get-chat-broadcasts': operation('GET chat/broadcasts', {
    ...remote,
    reads: 'chat',
    input: { limit: count(100) },
    run: async ({ limit }, call) => ({ success: true, broadcasts: await listBroadcasts(call, limit) }),
  }),
  'send-chat-broadcast': operation('POST chat/broadcasts', {
    ...remote,
    refusals: ofBroadcast,
    input: {
      content: text(),
      sender_role: senderRole,
      /** The highest id from before the first try. */ after: rowId.or(z.literal(0)).nullish(),
    },
    run: async ({ content, sender_role: senderRole, after }, call) => {
      // `after` of 0 and none at all differ: 0 means that there was no broadcast before the first
      // try, so any with this text and role is that try. Null skips the search and sends at once.
      const sent = await sendBroadcast(call, { content, senderRole }, after ?? null);
      announce('chat', call.doctor);
      return { success: true, broadcast: sent };
    },
  }),
  'edit-chat-broadcast': operation('PUT chat/broadcasts/:broadcastId', {
    ...remote,
    refusals: ofBroadcast,
    input: { ...broadcast, content: text() },
    run: async ({ broadcastId, content }, call) => {
      await editBroadcast(call, broadcastId, content);
      announce('chat', call.doctor);
      return { success: true };
    },
  }),
  'delete-chat-broadcast': operation('DELETE chat/broadcasts/:broadcastId', {
    ...remote,
    input: broadcast,
    run: async ({ broadcastId }, call) => {
      // Waits for the service and the cache before announcing, so whoever reads again on the
      // announcement finds the broadcast deleted.
      await deleteBroadcast(call, broadcastId);
      announce('chat', call.doctor);
      return { success: true };
    },
  }),
  'count-chat-recipients': operation('GET chat/broadcast-recipients-count', {
    ...remote,
    reads: 'chat',
    // A failed count is passed on as an error instead of being answered with a number.
    run: async (_, call) => ({ success: true, count: await countRecipients(call) }),
  }),
};
