/*
 * Registers the invitation operations as one feature with its change name, and extends two core
 * interfaces by declaration merging, so that `notificationSettings` and the refusal texts thrown
 * by these operations are known to the type checker.
 */
import { defineFeature } from '../core/feature.ts';
import { invitationOperations } from './operations.ts';

export const invitations = defineFeature({
  operations: invitationOperations,
  changes: ['notificationSettings'],
});

declare module '../core/events.ts' {
  interface Changes {
    notificationSettings: undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    invitations:
      | 'Email subject is required'
      | 'Message template is required'
      | 'No invites provided'
      | 'No patients with a practice doctor account'
      | 'Practice doctor unavailable'
      | 'Practice sender account unavailable'
      | 'SMS provider not configured'
      | 'Valid reply-to email is required'
      | 'agenda_not_online';
  }
}
