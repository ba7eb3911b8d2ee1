import { defineFeature } from '../core/feature.ts';
import { printingOperations } from './operations.ts';

export const printing = defineFeature({
  operations: printingOperations,
});

declare module '../core/refusal.ts' {
  interface Refusals {
    printing: 'print_refused';
  }
}
