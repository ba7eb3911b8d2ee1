import { defineFeature } from '../core/feature.ts';

export const exchange = defineFeature({});
