/*
 * Joins the chat's parts into one feature for the core to use. Four groups of operations are
 * spread into a single table, the reader of live chat events is registered, and the chat's table
 * names are given to leaveOut under 'copies' and 'traffic'. The two module declarations merge the
 * chat's change payload and refusal codes into the core's interfaces.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { liveEventReaders } from '../online/online.ts';
import { broadcastOperations } from './broadcast-operations.ts';
import { chatFileOperations } from './file-operations.ts';
import { chatOperations } from './operations.ts';
import { practiceChatOperations } from './practice-operations.ts';
import { liveChat } from './sync.ts';

/**
 * Operation names must be unique across the four groups, since a later spread silently replaces an
 * equal name from an earlier one.
 */
export const chat = defineFeature({
  operations: {
    ...chatOperations,
    ...broadcastOperations,
    ...chatFileOperations,
    ...practiceChatOperations,
  },
  changes: ['chat'],
  extensions: [
    liveEventReaders.add(liveChat),
    ...leaveOut(
      'copies',
      'chat_broadcasts_cache',
      'chat_conversations',
      'chat_messages_cache',
      'chat_sync_state',
    ),
    ...leaveOut('traffic', 'chat_sends'),
  ],
});

declare module '../core/events.ts' {
  interface Changes {
    /** The conversation of one patient's account, or with null only the list of conversations. */
    chat: { backendPatientId: number | null };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    chat:
      | 'chat_album_too_large'
      | 'chat_broadcast_refused'
      | 'chat_empty'
      | 'chat_file_incomplete'
      | 'chat_file_not_there_yet'
      | 'chat_file_too_large'
      | 'chat_file_unreadable'
      | 'chat_no_patient_key'
      | 'chat_not_set_up'
      | 'chat_other_patient'
      | 'chat_overtaken'
      | 'chat_storage_unavailable'
      | 'chat_too_long'
      | 'chat_too_many_broadcasts';
  }
}
