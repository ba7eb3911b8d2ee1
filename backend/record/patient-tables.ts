import { recordKinds, unlistedRecordKinds } from '#shared/records/kinds.ts';
import { sql } from '../core/database.ts';
import type { PatientTable } from '../patients/patients.ts';
import { chronicListItems, consultationItems, draftItems, fixedDataItems } from './usage.ts';

/** What the medical record stores about a patient. */
export const recordTables: PatientTable[] = [
  { table: 'consultation_data', category: 'consultations', list: consultationItems },
  { table: 'fixed_data', category: 'fixedData', list: fixedDataItems },
  { table: 'chronic_treatment_lists', category: 'chronicTreatmentLists', list: chronicListItems },
  { table: 'auto_savings', category: 'autoSavings', list: draftItems },
  { table: 'patient_memos', category: 'memos', title: 'Mémo' },
  { table: 'files', category: 'files', where: sql`parent_id IS NULL` },
  { table: 'texts', category: 'prescriptions' },
  ...Object.values(recordKinds)
    .filter(({ table }) => table !== 'texts')
    .map(({ table, title }) => ({ table, title, category: 'documents' as const })),
  { table: unlistedRecordKinds.perio.table, category: 'documents', title: 'Charting parodontal' },
];
