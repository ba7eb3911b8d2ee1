import { defineFeature } from '../core/feature.ts';
import { recordSettingsOperations } from './settings-operations.ts';

export const record = defineFeature({
  operations: { ...recordSettingsOperations },
});
