import { defineFeature } from '../core/feature.ts';
import { startPublishedIndexes, takeOverPublishedIndexes } from './codes/cns-indexes.ts';
import { seedDemo } from './demo/demo.ts';
import { billingOperations } from './operations.ts';

export const billing = defineFeature({
  operations: billingOperations,
  jobs: [{ name: 'cns-indexes', when: '0 6,12 * * *', run: takeOverPublishedIndexes }],
  demo: { step: 'invoices', weight: 9, seed: seedDemo },
  start: startPublishedIndexes,
  changes: ['invoices', 'codes', 'payers'],
});

declare module '../core/events.ts' {
  interface Changes {
    invoices: undefined;
    /** Acts and their prices: own codes, templates, indexes, the official list. */
    codes: undefined;
    /** Other payers, payer organisations and payment methods. */
    payers: undefined;
  }
}
