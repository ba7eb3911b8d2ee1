import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { refuse, refuses } from '../../core/refusal.ts';

/*
 * An invoice names the CNS statement on which it was put (`cns_releve_id`). It leaves that one if it is deleted, paid
 * directly or handed to another payer, and is there again once that is undone. In these conditions, the invoice is the
 * row `item`, and the statement the row `releve`.
 */

/** The statement still claims the invoice that names it. */
export const isStillOn = sql`(item.is_pid = 0 AND item.deleted_at IS NULL AND item.fully_deleted_at IS NULL
  AND coalesce(item.other_payer_id, 0) IN (SELECT value FROM json_each(releve.other_payer_ids)))`;

/** The id of the statement that claims the invoice, or NULL. */
export const claimingStatement = sql`(SELECT releve.id FROM cns_releves AS releve
  WHERE releve.id = item.cns_releve_id AND releve.deleted_at IS NULL AND ${isStillOn})`;

/** Refuses another way to the CNS for what a statement claims: it would pay twice. */
export function refuseClaimed(db: Database, invoiceId: number): void {
  const statement = db.value<number | null>`
    SELECT ${claimingStatement} FROM invoices AS item WHERE id = ${invoiceId}`;
  if (statement) refuse('invoice_on_statement', { invoiceId, statement });
}

/**
 * The payers' invoices that no statement claims, among those that match. What the CNS paid by a statement stays with it,
 * even if that is deleted. Invoices that may just be reaching the CNS in another way are left out, and wait.
 */
export function findUnclaimed(db: Database, payerIds: readonly number[], which: Sql): number[] {
  const ids = db.all<{ id: number }>`
    SELECT id FROM invoices AS item
    WHERE other_payer_id IN ${sql.list(payerIds)} AND is_pid = 0 AND deleted_at IS NULL AND fully_deleted_at IS NULL
      AND (cns_releve_id IS NULL OR paid_by_cns_at IS NULL AND ${claimingStatement} IS NULL)
      AND ${which}`.map(({ id }) => id);
  const mayBeClaimed = (invoiceIds: number[]) =>
    !refuses(() => runHooks('invoices-changing', db, { invoiceIds }));
  return mayBeClaimed(ids) ? ids : ids.filter((id) => mayBeClaimed([id]));
}

/** Puts invoices on a statement, or takes them off with null. */
export function claim(db: Database, invoiceIds: readonly number[], releveId: number | null): void {
  db.run`UPDATE invoices SET cns_releve_id = ${releveId}, updated_at = datetime('now') WHERE id IN ${sql.list(invoiceIds)}`;
}
