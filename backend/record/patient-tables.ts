import { recordKinds, unlistedRecordKinds } from '#shared/records/kinds.ts';
import { sql } from '../core/database.ts';
import type { PatientTable } from '../patients/patients.ts';

/** What the medical record stores about a patient. */
export const recordTables: PatientTable[] = [
  { table: 'consultation_data', category: 'consultations' },
  { table: 'fixed_data', category: 'fixedData' },
  { table: 'chronic_treatment_lists', category: 'chronicTreatmentLists' },
  { table: 'auto_savings', category: 'autoSavings' },
  { table: 'patient_memos', category: 'memos', title: 'Mémo' },
  { table: 'files', category: 'files', where: sql`parent_id IS NULL` },
  { table: 'texts', category: 'prescriptions' },
  ...Object.values(recordKinds)
    .filter(({ table }) => table !== 'texts')
    .map(({ table, title }) => ({ table, title, category: 'documents' as const })),
  { table: unlistedRecordKinds.pai.table, category: 'documents', title: 'Projet d’accueil individualisé' },
  { table: unlistedRecordKinds.perio.table, category: 'documents', title: 'Charting parodontal' },
];
