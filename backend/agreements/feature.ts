/*
 * Registers the agreements operations, demo step and change channel with the core, and adds their
 * event and refusal names to the core's types by declaration merging.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { seedDemo } from './demo.ts';
import { agreementOperations } from './operations.ts';

export const agreements = defineFeature({
  operations: agreementOperations,
  changes: ['agreements'],
  demo: { step: 'agreements', weight: 1, seed: seedDemo },
  extensions: [...leaveOut('practice', 'dpa', 'user_agreement', 'user_agreement_audit_log')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A document was signed or postponed. */
    agreements: undefined;
  }
}

/**
 * The accept routes in operations.ts map each of these codes except 'DPA proof unavailable' to an
 * HTTP answer.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    agreements:
      | 'Acceptance evidence is invalid'
      | 'Archiving refused'
      | 'Current pending agreement not found'
      | 'DPA proof unavailable'
      | 'Invalid server receipt'
      | 'Signing service unreachable';
  }
}
