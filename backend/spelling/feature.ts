/*
 * Joins the operations for spelling settings and for checking words into one feature.
 */
import { defineFeature } from '../core/feature.ts';
import { checkingOperations } from './checking.ts';
import { settingsOperations } from './settings.ts';

export const spelling = defineFeature({
  operations: { ...settingsOperations, ...checkingOperations },
});
