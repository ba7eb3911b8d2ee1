/*
 * Shapes of the stored text, medication and analysis templates and of the categories that group
 * them.
 */
import type { MedicationLine } from './prescription.ts';

/** A kind's index is the `template_type_id` of its categories. */
export const templateKinds = ['text', 'medicaments', 'analyses'] as const;
/**
 * Derived from the array, so a new kind belongs at its end: inserted earlier, it would shift the
 * ids, where "text" is 0 and "analyses" 2.
 */
export type TemplateKind = (typeof templateKinds)[number];

export interface TextTemplate {
  id: number;
  name: string;
  text: string | null;
  template_category_id: number | null;
  without_checkboxes: number;
}

/**
 * One line of a medication list, which also carries the name and category of that list.
 */
export interface MedicationsTemplateRow extends MedicationLine {
  medication_list_name: string;
  medication_template_category_id: number | null;
}

export interface AnalysesTemplateRow {
  analyse_details_id: number;
  analyse_list_id: number;
  analyse_list_name: string;
  analyse_template_category_id: number | null;
  code_id: number;
  code: string | null;
  label: string | null;
  desc: string;
}

export interface TemplateCategory {
  id: number;
  template_type_id: number | null;
  name: string | null;
  icon: string | null;
  color: string | null;
}
