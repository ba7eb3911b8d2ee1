/*
 * Registers the dictation operations and dictation's share in the demo practice, which stores the
 * keys and counts with weight 1 in the creation's progress.
 */
import { defineFeature } from '../core/feature.ts';
import { seedDemo } from './demo.ts';
import { dictationOperations } from './operations.ts';

export const dictation = defineFeature({
  operations: dictationOperations,
  demo: { step: 'dictation', weight: 1, seed: seedDemo },
});

declare module '../core/refusal.ts' {
  interface Refusals {
    dictation:
      | 'ai_failed'
      | 'ai_no_key'
      | 'fill_stopped'
      | 'speech_key_refused'
      | 'speech_offline'
      | 'speech_refused';
  }
}
