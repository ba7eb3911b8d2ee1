/*
 * Declares, table by table, how the record's data takes part in an exchange. Each entry gives a
 * table and its category, and adds links to other tables, natural keys or time columns where the
 * table has them. Tables that stay out are named too, through `leaveOut`. The entries form one
 * array of extensions, which the record feature spreads into its own.
 */
import type { Extension } from '#shared/extension-point.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';

/**
 * Lines and histories name the column that points at their parent, such as `list_id` or
 * `history_id`, so renaming one in the schema means changing it here too. `fixed_data` is matched
 * by patient and type together.
 */
export const exchangedRecord: Extension[] = [
  exchangeTables.add({
    table: 'consultation_data',
    category: 'consultations',
    jsonRefKeys: { column: 'data', table: 'consultation_data_types' },
    stampColumns: ['created_at', 'deleted_at'],
    localTimes: ['created_at'],
  }),
  exchangeTables.add({ table: 'consultation_data_types', category: 'settings', standardIds: 5 }),
  exchangeTables.add({
    table: 'consultation_data_templates',
    category: 'settings',
    naturalKey: ['consultation_data_type_id', 'name'],
  }),
  exchangeTables.add({
    table: 'fixed_data',
    category: 'fixedData',
    refs: { fixed_data_type_id: 'fixed_data_types' },
    naturalKey: ['patient_id', 'fixed_data_type_id'],
  }),
  exchangeTables.add({
    table: 'fixed_data_history',
    category: 'fixedData',
    followParent: 'fixed_data_id',
    stampColumns: ['changed_at'],
  }),
  exchangeTables.add({ table: 'fixed_data_types', category: 'settings', standardIds: 4 }),
  exchangeTables.add({ table: 'chronic_treatment_lists', category: 'chronicTreatmentLists' }),
  exchangeTables.add({
    table: 'chronic_treatment_lines',
    category: 'chronicTreatmentLists',
    ownedBy: 'list_id',
  }),
  exchangeTables.add({
    table: 'chronic_treatment_list_history',
    category: 'chronicTreatmentLists',
    followParent: 'list_id',
    stampColumns: ['changed_at'],
  }),
  exchangeTables.add({
    table: 'chronic_treatment_list_history_lines',
    category: 'chronicTreatmentLists',
    ownedBy: 'history_id',
  }),
  exchangeTables.add({ table: 'patient_memos', category: 'memos' }),
  ...leaveOut('practice', 'auto_savings', 'draft_marks', 'patient_layout_history'),
];
