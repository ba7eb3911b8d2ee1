import { defineFeature } from '../shell/feature.ts';
import { fileRefusals } from './refusals.ts';

export const files = defineFeature({ refusals: fileRefusals });
