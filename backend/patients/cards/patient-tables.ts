import { extensionPoint } from '#shared/extension-point.ts';
import type { Database, Sql } from '../../core/database.ts';

/** Every table with a `patient_id`, as its owner declares it. A test fails for one that is missing. */
export const patientTables = extensionPoint<PatientTable>();

export const usageCategories = [
  'invoices',
  'prescriptions',
  'consultations',
  'files',
  'fixedData',
  'autoSavings',
  'chronicTreatmentLists',
  'documents',
  'memos',
  'other',
] as const;
export type UsageCategory = (typeof usageCategories)[number];

export interface PatientTable {
  table: string;
  /** Where its rows count among what a deleted card takes along. Null for links that are no loss, such as a pin. */
  category: UsageCategory | null;
  /** The French name of a row, for a category that spans several tables. */
  title?: string;
  /** The rows that count. By default, those that aren't soft-deleted. */
  where?: Sql;
  /** Lists the rows with their texts, for a table that is a category of its own. */
  list?(db: Database, patientId: number): UsageItem[];
}

export interface UsageItem {
  id: number;
  date: string | null;
  title: string | null;
  text: string | null;
}
