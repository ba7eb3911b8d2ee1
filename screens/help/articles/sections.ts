/*
 * Joins the article lists into the single ordered list that documents.ts searches and filters.
 */
import type { HelpSection } from '../model.ts';
import { billingSections } from './billing.ts';
import { patientsSections } from './patients.ts';
import { practiceSections } from './practice.ts';
import { programSections } from './program.ts';

/**
 * Section slugs must be unique across these lists, since `findHelpSection` returns the first
 * match; the order here is also the display order of `visibleHelpSections`.
 */
export const sections: readonly HelpSection[] = [
  ...patientsSections,
  ...practiceSections,
  ...billingSections,
  ...programSections,
];
