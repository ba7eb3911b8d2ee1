import { type Database, type Sql, sql } from '../../core/database.ts';
import { type RefusalCode, refuse } from '../../core/refusal.ts';

/** Appends one change to `changes_history`. */
export function withHistory(field: string, before: Sql, after: Sql): Sql {
  return sql`changes_history = json_insert(iif(json_valid(changes_history), changes_history, '[]'), '$[#]',
    json_object('field', ${field}, 'old_value', ${before}, 'new_value', ${after}, 'changed_at', datetime('now')))`;
}

/** For each refusal code, the condition on the invoice's row under which it applies. */
export type Refusals = Readonly<Partial<Record<RefusalCode, Sql>>>;

/** Refuses an invoice that isn't there or was deleted, or that one of the conditions holds for. */
export function refuseInvoice(db: Database, id: number, refusals: Refusals): void {
  const cases = Object.entries(refusals).map(([code, condition]) => sql`WHEN ${condition} THEN ${code}`);
  const invoice = db.get<{ refusal: RefusalCode | null }>`
    SELECT CASE ${sql.join(cases, ' ')} END AS refusal FROM invoices
    WHERE id = ${id} AND deleted_at IS NULL AND fully_deleted_at IS NULL`;
  if (!invoice) refuse('invoice_not_found', { invoiceId: id });
  if (invoice.refusal) refuse(invoice.refusal, { invoiceId: id });
}
