import type { Extension } from '#shared/extension-point.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';

/** A copy in the patient's app is this practice's own, and so is a list of medicines: a line travels with its text. */
export const exchangedPrescriptions: Extension[] = [
  exchangeTables.add({
    table: 'texts',
    category: 'prescriptions',
    jsonRefFields: [{ column: 'meta', key: 'attached_to_medication_id', table: 'medications_list' }],
    skipColumns: ['uploaded_at', 'backend_prescription_id'],
    localTimes: ['created_at'],
  }),
  exchangeTables.add({
    table: 'medications_list',
    category: 'prescriptions',
    jsonRefFields: [{ column: 'meta', key: 'attached_text_id', table: 'texts' }],
    skipColumns: ['uploaded_at', 'backend_prescription_id'],
    localTimes: ['created_at'],
  }),
  exchangeTables.add({
    table: 'medication_details',
    category: 'prescriptions',
    refs: { medication_list_id: 'medications_list' },
    ownedBy: 'medication_list_id',
  }),
  exchangeTables.add({
    table: 'settings_interface_template_categories',
    category: 'settings',
    naturalKey: ['template_type_id', 'name'],
  }),
  ...['texts_templates', 'medications_list_templates', 'analyses_list_templates'].map((table) =>
    exchangeTables.add({
      table,
      category: 'settings',
      refs: { template_category_id: 'settings_interface_template_categories' },
    }),
  ),
  exchangeTables.add({
    table: 'medication_details_templates',
    category: 'settings',
    refs: { medication_list_template_id: 'medications_list_templates' },
    ownedBy: 'medication_list_template_id',
  }),
  exchangeTables.add({
    table: 'analyse_details_templates',
    category: 'settings',
    refs: { analyse_list_template_id: 'analyses_list_templates', cns_code_id: 'cns_codes_official' },
    ownedBy: 'analyse_list_template_id',
  }),
  ...leaveOut(
    'apart',
    'medications',
    'medication_instructions',
    'medication_instructions_text',
    'medications_extra_registry',
  ),
];
