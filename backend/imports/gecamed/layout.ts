/*
 * How Gecamed names its tables and columns. No real dump or export was at hand: every name here is a plain guess, except
 * "incident_entry_types" and "additional_act_info". Correct them here; readers, checks and test exports follow.
 *
 * The XML export, one file a patient, is read into the same tables: each element is a row of the table of its name, its
 * simple children are the columns, and the element around it is what the row belongs to.
 */

import type { TableLayout } from '../table-layout.ts';

const layout = {
  physician: { keys: 'id', columns: 'name first_name ucm_code speciality obsolete' },
  patient: {
    keys: 'id physician_id',
    columns: `social_security_number title first_name maiden_name sur_name gender birth_date insurance email
      deleted phone mobile street_name street_number zip locality country`,
  },
  patient_memo: { keys: 'id patient_id', columns: 'physician_id created note' },
  // Problems, treatments, allergies and antecedents.
  permanent_data: { keys: 'patient_id', columns: 'id type text' },
  incident: {
    keys: 'id patient_id',
    columns: 'physician_id incident_date is_accident accident_number accident_date',
  },
  incident_entry_types: { keys: 'id', columns: 'name' },
  incident_entry: {
    keys: 'id incident_id',
    columns: 'entry_type_id type created content file_name original_name',
  },
  measurement: { keys: 'incident_id', columns: 'name value' },
  prescription: {
    keys: 'id incident_id',
    columns: 'physician_id prescription_date expiry_date content deleted accident_number accident_date',
  },
  invoice: {
    keys: 'id patient_id',
    columns: `physician_id incident_id number created state deleted printed first_reminder second_reminder third_party
      accident_number accident_date total paid_on payment_method cns_amount`,
  },
  act: {
    keys: 'id invoice_id',
    columns: 'code label quantity amount performed suffixes additional_act_info',
  },
  laboratory_result: {
    keys: 'id patient_id',
    columns: `physician_id downloaded examination_date specimen_date prescription_date reference status laboratory
      laboratory_code social_security_number file_name xml`,
  },
  // The values of a result that has neither XML nor file.
  laboratory_analysis: {
    keys: 'laboratory_result_id',
    columns: `id position title name value unit reference_value previous_value previous_date alarm comment`,
  },
  laboratory_antibiogram: { keys: 'id laboratory_result_id', columns: 'position title comment' },
  laboratory_culture: {
    keys: 'laboratory_antibiogram_id',
    columns: 'id sequence_number name concentration unit',
  },
  // What was tested on the culture of the same number.
  laboratory_antibiotic: {
    keys: 'laboratory_antibiogram_id',
    columns: 'id sequence_number name interpretation mic mic_unit',
  },
  prescription_type: { keys: 'id', columns: 'name' },
  prescription_template: { keys: 'id', columns: 'physician_id prescription_type_id name text' },
  billing_template: { keys: 'id', columns: 'physician_id name' },
  billing_template_rate: { keys: 'billing_template_id', columns: 'position code quantity suffixes' },
} as const satisfies Record<string, TableLayout>;

export type GecamedTable = keyof typeof layout;
export const gecamedLayout: Readonly<Record<GecamedTable, TableLayout>> = layout;
export const gecamedTables = Object.keys(layout) as GecamedTable[];

/** Without these, there is nothing to import. */
export const requiredTables: readonly GecamedTable[] = ['patient', 'physician', 'incident', 'incident_entry'];

/** If their keys have other names, only these values stay behind. */
export const labValueTables: readonly GecamedTable[] = [
  'laboratory_analysis',
  'laboratory_antibiogram',
  'laboratory_culture',
  'laboratory_antibiotic',
];

/** The blocks of a visit that an entry type stands for; any other type is a text of its own. */
export const visitTypes: Readonly<Record<string, 'reason' | 'examination' | 'diagnosis' | 'treatment'>> = {
  motif: 'reason',
  examen: 'examination',
  diagnostic: 'diagnosis',
  traitement: 'treatment',
};

/** `permanent_data.type`, by its number or its name. */
export const permanentTypes: Readonly<
  Record<string, 'problems' | 'treatments' | 'allergies' | 'antecedents'>
> = {
  1: 'problems',
  2: 'treatments',
  3: 'allergies',
  4: 'antecedents',
};
