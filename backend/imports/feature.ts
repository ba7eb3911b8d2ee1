import { defineFeature } from '../core/feature.ts';

export const imports = defineFeature({});
