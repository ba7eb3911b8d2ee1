import type { Database } from '../database.ts';
import { inOrder, type Step, script } from './makers.ts';

export const steps1To45: Record<number, Step> = {
  2: inOrder(
    script(`
      ALTER TABLE invoices ADD COLUMN bank_account_id INTEGER;
      ALTER TABLE doctors ADD COLUMN bank_accounts TEXT;
      ALTER TABLE patients ADD COLUMN maiden_name TEXT;
      UPDATE doctors SET bank_accounts =
        '[{"id":1,"is_cns":1},{"id":2},{"id":3},{"id":101},{"id":102},{"id":103},{"id":104},{"id":105}]';
      UPDATE invoices SET bank_account_id = 1 WHERE is_pid = 1;
    `),
  ),
  3: indexMatricules,
};

/** Two cards may share a matricule in an old database: then it goes on without the index. */
function indexMatricules(db: Database): void {
  const shared = db.all<{ matricule: number; count: number }>`
    SELECT matricule, count(*) AS count FROM patients GROUP BY matricule HAVING count(*) > 1`;
  for (const { matricule, count } of shared) console.log(`Matricule: ${matricule}, Count: ${count}`);
  if (shared.length === 0) db.script('CREATE UNIQUE INDEX index_matricule ON patients (matricule)');
}
