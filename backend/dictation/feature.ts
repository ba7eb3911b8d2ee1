import { defineFeature } from '../core/feature.ts';

export const dictation = defineFeature({});
