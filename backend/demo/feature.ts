/*
 * Registers the demo's operations with the application and names the removal of due demo doctors
 * as its prepare step.
 */
import { defineFeature } from '../core/feature.ts';
import { removeDueDemoDoctors } from './demo.ts';
import { demoOperations } from './operations.ts';

export const demo = defineFeature({
  operations: demoOperations,
  prepare: removeDueDemoDoctors,
});

declare module '../core/refusal.ts' {
  interface Refusals {
    demo: 'not_a_new_installation';
  }
}
