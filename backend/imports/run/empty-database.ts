import { Database, sql } from '../../core/database.ts';
import { registerFunctions } from '../../db/database-file.ts';
import { openRun, type RunDetails } from './books.ts';

export interface EmptyingOrder {
  /** The database. */
  file: string;
  run: Parameters<typeof openRun>[1];
  details: RunDetails;
  keptPatients: readonly number[];
}

/**
 * Removes all patients but the given ones, and everybody's records, and notes the run that does it: all or nothing. The copy
 * is made while nobody else can write, so that it holds whatever is removed. No hook runs: nothing leaves the patients' apps,
 * and documents keep their bytes, which the copy names.
 */
export async function emptyDatabase(
  { file, run, details, keptPatients }: EmptyingOrder,
  { makeCopy }: { makeCopy(): Promise<string> },
): Promise<void> {
  const db = new Database(file);
  try {
    registerFunctions(db);
    db.script('PRAGMA synchronous = FULL; BEGIN IMMEDIATE');
    const copy = await makeCopy();
    removeContent(db, keptPatients);
    openRun(db, run, { ...details, copy });
    db.script('COMMIT');
  } finally {
    // Without the commit, this rolls everything back.
    db.close();
  }
}

/** The board's tasks stay, and so does what the practice itself keeps of its patients. */
const keptTables = new Set(['tasks', 'task_moved_exams', 'import_people', 'import_identities']);

/** Rows that hang on others without a patient of their own, each after those that hang on it. */
const parts = [
  'medication_details',
  'analyse_details',
  'chronic_treatment_lines',
  'chronic_treatment_list_history_lines',
  'chronic_treatment_list_history',
  'fixed_data_history',
  'invoice_emails',
  'invoice_sources',
  'cns_memo_lines',
  'notifications',
];

function removeContent(db: Database, keptPatients: readonly number[]): void {
  const kept = sql.list(keptPatients);
  const ofPatients = db.all<{ name: string }>`
    SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name = 'patient_id'`.map(({ name }) => name);
  for (const name of [...parts, ...ofPatients]) {
    if (keptTables.has(name)) continue;
    const links = linksOfPatients[name];
    db.run`DELETE FROM ${sql.named(name)} WHERE ${links ? sql`NOT (${links(kept)})` : sql`1`}`;
  }
  db.run`DELETE FROM deleted_patients`;
  db.run`DELETE FROM patients WHERE id NOT IN ${kept}`;
  db.run`UPDATE tasks SET patient_id = NULL WHERE patient_id NOT IN (SELECT id FROM patients)`;
  db.run`UPDATE tasks SET file_id = NULL WHERE file_id IS NOT NULL`;
  db.run`UPDATE bank_invoices SET invoice_id = NULL WHERE invoice_id IS NOT NULL`;
  // Earlier imports can no longer be undone, unless a copy of their own brings everything back.
  db.run`UPDATE import_runs SET has_journal = 0 WHERE details ->> 'copy' IS NULL`;
  db.run`DELETE FROM import_journal`;
  // They knew the rows that are gone.
  db.run`DELETE FROM import_references`;
  db.run`DELETE FROM import_identities`;
}

/** What only links cards stays between those that stay. */
const linksOfPatients: Record<string, (kept: ReturnType<typeof sql.list>) => ReturnType<typeof sql>> = {
  pinned_patients: (kept) => sql`patient_id IN ${kept}`,
  patient_payer_organizations: (kept) => sql`patient_id IN ${kept}`,
  patient_relations: (kept) =>
    sql`patient_id IN ${kept} AND (related_patient_id IS NULL OR related_patient_id IN ${kept})`,
};
