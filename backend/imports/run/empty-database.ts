import { type Database, sql } from '../../core/database.ts';
import { runHooks } from '../../core/hooks.ts';

const PIECE = 1000;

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

/**
 * Removes all patients but the given ones, and everybody's records. It refuses what deleting a single invoice refuses, such as
 * an open payment at the CNS, and runs no other hook: nothing leaves the patients' apps. Documents keep their bytes, which
 * the checked copy names. Earlier imports can no longer be undone. Cut off, it can be repeated.
 */
export function* emptyDatabase(
  db: Database,
  runId: number,
  keptPatients: readonly number[],
): Generator<undefined, void> {
  for (let last = 0; ; ) {
    const ids = db.all<{ id: number }>`SELECT id FROM invoices WHERE id > ${last} ORDER BY id LIMIT ${PIECE}`;
    if (!ids.length) break;
    last = ids.at(-1)!.id;
    runHooks('invoices-changing', db, { invoiceIds: ids.map(({ id }) => id) });
    yield;
  }
  const ofPatients = db.all<{ name: string }>`
    SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name = 'patient_id'`;
  const kept = sql.list(keptPatients);
  for (const { name } of [...parts.map((name) => ({ name })), ...ofPatients]) {
    if (keptTables.has(name)) continue;
    const links = linksOfPatients[name];
    yield* deleteRows(db, name, links ? sql`NOT (${links(kept)})` : sql`1`);
  }
  yield* deleteRows(db, 'deleted_patients', sql`1`);
  yield* deleteRows(db, 'patients', sql`id NOT IN ${kept}`);
  db.run`UPDATE tasks SET patient_id = NULL WHERE patient_id NOT IN (SELECT id FROM patients)`;
  db.run`UPDATE tasks SET file_id = NULL WHERE file_id IS NOT NULL`;
  db.run`UPDATE bank_invoices SET invoice_id = NULL WHERE invoice_id IS NOT NULL`;
  db.run`UPDATE import_runs SET has_journal = 0 WHERE id <> ${runId}`;
  yield* deleteRows(db, 'import_journal', sql`1`);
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

function* deleteRows(db: Database, table: string, where: ReturnType<typeof sql>): Generator<undefined, void> {
  const name = sql.named(table);
  while (
    db.run`DELETE FROM ${name} WHERE rowid IN (SELECT rowid FROM ${name} WHERE ${where} LIMIT ${PIECE})`
      .changes
  )
    yield;
}
