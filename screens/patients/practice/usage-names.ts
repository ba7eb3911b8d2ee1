/*
 * Gives each category of patient usage its translation key and French label, for callers to
 * translate when they render.
 */
import type { InputOf } from '../../data/operations.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * Taken from the operation's input, so a category added there makes `usageNames` fail to compile
 * until it has a label.
 */
export type UsageCategory = InputOf<'get-patient-usage-details'>['category'];

/** The labels of the usage categories. */
export const usageNames: Record<UsageCategory, Text> = {
  invoices: text('practicePatients.usage.invoices', 'Factures'),
  prescriptions: text('practicePatients.usage.prescriptions', 'Ordonnances'),
  consultations: text('practicePatients.usage.consultations', 'Consultations'),
  files: text('practicePatients.usage.files', 'Documents'),
  fixedData: text('practicePatients.usage.fixedData', 'Données fixes'),
  chronicTreatmentLists: text('practicePatients.usage.chronicTreatmentLists', 'Traitements chroniques'),
  autoSavings: text('practicePatients.usage.autoSavings', 'Brouillons'),
  documents: text('practicePatients.usage.recordDocuments', 'Certificats et demandes'),
  memos: text('practicePatients.usage.memos', 'Mémos'),
  other: text('practicePatients.usage.other', 'Autres éléments'),
};
