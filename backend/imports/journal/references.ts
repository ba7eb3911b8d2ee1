import { type Database, type Sql, sql } from '../../core/database.ts';

/** A column that names a row of another table. Most are no foreign keys. */
interface Reference {
  from: string;
  column: string;
  to: string;
  /** The row belongs to the one that it names, and goes or stays with it. */
  isPart?: true;
  where?: Sql;
}

const part = (from: string, column: string, to: string): Reference => ({ from, column, to, isPart: true });
const use = (from: string, column: string, to: string): Reference => ({ from, column, to });

const references: readonly Reference[] = [
  part('files', 'parent_id', 'files'),
  part('notifications', 'file_id', 'files'),
  part('regibox_receipts', 'root_id', 'files'),
  use('tasks', 'file_id', 'files'),
  use('task_attachments', 'file_id', 'files'),
  use('cns_ordonnances', 'scan_file_id', 'files'),
  use('imaging_keys', 'file_id', 'files'),
  use('tasks', 'consultation_id', 'consultation_data'),
  use('cns_sessions', 'consultation_data_id', 'consultation_data'),
  use('invoices', 'parent_id', 'invoices'),
  use('invoice_sources', 'invoice_id', 'invoices'),
  use('invoice_emails', 'invoice_id', 'invoices'),
  use('bank_invoices', 'invoice_id', 'invoices'),
  use('cns_sessions', 'private_invoice_id', 'invoices'),
  use('pid_history', 'invoice_id', 'invoices'),
  part('medication_details', 'medication_list_id', 'medications_list'),
  part('chronic_treatment_lines', 'list_id', 'chronic_treatment_lists'),
  part('chronic_treatment_list_history', 'list_id', 'chronic_treatment_lists'),
  part('chronic_treatment_list_history_lines', 'history_id', 'chronic_treatment_list_history'),
  part('fixed_data_history', 'fixed_data_id', 'fixed_data'),
  use('import_references', 'identity_id', 'import_identities'),
  use('calendar_temp_patients', 'external_patient_id', 'patients'),
  use('chat_conversations', 'external_patient_id', 'patients'),
  ...['files', 'texts', 'medications_list'].map((kind) => ({
    ...use('patient_app_copies', 'local_id', kind),
    where: sql`AND kind = ${kind}`,
  })),
];

/** Every feature's rows name their patient in a column of this name. */
const patientColumns = ['patient_id', 'related_patient_id'];

const known = new WeakMap<Database, readonly Reference[]>();

export function referencesOf(db: Database): readonly Reference[] {
  const all = known.get(db) ?? readReferences(db);
  known.set(db, all);
  return all;
}

function readReferences(db: Database): readonly Reference[] {
  const ofPatients = db.all<{ from: string; column: string }>`
    SELECT tables.name AS "from", columns.name AS "column"
    FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name IN ${sql.list(patientColumns)}
      AND tables.name NOT GLOB 'import_*'`;
  return [...references, ...ofPatients.map(({ from, column }) => use(from, column, 'patients'))];
}
