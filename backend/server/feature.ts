import { defineFeature } from '../core/feature.ts';
import { serverOperations } from './operations.ts';

export const server = defineFeature({
  operations: serverOperations,
  changes: ['server'],
});

declare module '../core/events.ts' {
  interface Changes {
    /** Which doctors are served to the other workstations, and why some aren't. */
    server: undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    server: 'not_my_address';
  }
}
