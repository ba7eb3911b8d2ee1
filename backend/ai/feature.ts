import { defineFeature } from '../core/feature.ts';

export const ai = defineFeature({});
