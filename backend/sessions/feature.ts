import { defineFeature } from '../core/feature.ts';
import { sessionOperations } from './operations.ts';
import { watchSessionUsers } from './session-users.ts';
import { forgetWindow } from './sessions.ts';

export const sessions = defineFeature({
  operations: sessionOperations,
  start: watchSessionUsers,
  windowClosed: forgetWindow,
  changes: ['session'],
});

declare module '../core/events.ts' {
  interface Changes {
    /** Whose account a window has open, or who signed in there. */
    session: undefined;
  }
}
