import { defineFeature } from '../shell/feature.ts';
import { refusals } from './refusals.ts';

export const imports = defineFeature({ refusals });
