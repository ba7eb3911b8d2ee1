import { defineFeature } from '../shell/feature.ts';
import { refusals } from './refusals.ts';

export const executors = defineFeature({ refusals });
