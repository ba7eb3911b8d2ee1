import { defineFeature } from '../shell/feature.ts';
import { refusals } from './refusals.ts';
import { recordSettingsPages } from './settings/pages.ts';

export const record = defineFeature({ pages: recordSettingsPages, refusals });
