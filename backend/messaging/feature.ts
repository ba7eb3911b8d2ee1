/*
 * Bundles the operations, the change kind 'messaging' and the start and stop of the unread
 * counters into one feature, and extends two shared interfaces so that the compiler knows that
 * kind and these refusal codes.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { messagingOperations } from './operations.ts';
import { followUnread } from './unread.ts';

export const messaging = defineFeature({
  operations: messagingOperations,
  changes: ['messaging'],
  ...followUnread(),
  extensions: [...leaveOut('traffic', 'messaging_letters')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** The number of unread messages. */
    messaging: undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    messaging:
      | 'messaging_language_invalid'
      | 'messaging_no_anonymous_session'
      | 'messaging_signed_out'
      | 'messaging_token_missing';
  }
}
