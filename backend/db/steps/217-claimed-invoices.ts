import { claimByPeriod } from './claims-by-period.ts';
import { addColumns, inOrder, script } from './makers.ts';

/**
 * Each invoice names the CNS statement that claims it. A statement notes when its period was corrected, and the earliest
 * start that it has had, if that isn't the present one.
 */
export const step = inOrder(
  addColumns('invoices', { cns_releve_id: 'INTEGER' }),
  addColumns('cns_releves', { updated_at: 'DATETIME', first_from_at: 'DATETIME' }),
  script('CREATE INDEX idx_invoices_cns_releve ON invoices (cns_releve_id) WHERE cns_releve_id IS NOT NULL'),
  (db) => claimByPeriod(db),
);
