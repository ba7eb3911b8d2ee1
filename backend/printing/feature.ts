import { defineFeature } from '../core/feature.ts';
import { printingOperations } from './operations.ts';
import { servePdf } from './pdf.ts';

export const printing = defineFeature({
  operations: printingOperations,
  start: servePdf,
});

declare module '../core/refusal.ts' {
  interface Refusals {
    printing: 'print_refused';
  }
}
