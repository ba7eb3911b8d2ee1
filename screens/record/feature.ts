import { defineFeature } from '../shell/feature.ts';

export const record = defineFeature({});
