import { defineFeature } from '../core/feature.ts';
import { referenceOperations } from './operations.ts';

export const reference = defineFeature({
  operations: referenceOperations,
  changes: ['reference', 'drugs'],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A reference list was loaded. */
    reference: undefined;
    /** A typed name has joined a doctor's drug search list. */
    drugs: undefined;
  }
}
