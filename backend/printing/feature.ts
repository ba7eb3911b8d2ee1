/*
 * Joins the printing and signature operations into one feature, and declares the codes with which
 * printing can refuse.
 */
import { defineFeature } from '../core/feature.ts';
import { printingOperations } from './operations.ts';
import { signatureOperations } from './signature.ts';

export const printing = defineFeature({
  operations: { ...printingOperations, ...signatureOperations },
});

declare module '../core/refusal.ts' {
  interface Refusals {
    printing: 'print_refused' | 'printer_missing' | 'printer_silent' | 'printing_not_running';
  }
}
