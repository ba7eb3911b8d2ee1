import { defineFeature } from '../core/feature.ts';
import { seedDemo } from './demo.ts';

export const agenda = defineFeature({
  demo: { step: 'agenda', weight: 1, seed: seedDemo },
});
