import { type Database, sql } from '../../core/database.ts';

/**
 * Gives invoices that name no CNS statement the one in whose period they lie. Earlier versions only had the periods: an
 * unpaid invoice that came into one after the statement was made was never claimed, and stays free.
 */
export function claimByPeriod(db: Database, invoiceIds?: readonly number[]): void {
  db.run`
    UPDATE invoices AS item SET cns_releve_id = (
      SELECT id FROM cns_releves AS releve
      WHERE item.created_at > from_at AND item.created_at <= to_at
        AND item.other_payer_id IN (SELECT value FROM json_each(iif(json_valid(other_payer_ids), other_payer_ids, '[]')))
        AND (item.deleted_at IS NULL OR item.deleted_at > releve.created_at)
        AND (item.paid_by_cns_at IS NOT NULL OR NOT EXISTS (
          SELECT 1 FROM json_each(iif(json_valid(changes_history), changes_history, '[]')) AS change
          WHERE change.value ->> 'changed_at' > releve.created_at AND CASE change.value ->> 'field'
            WHEN 'created_at' THEN NOT (change.value ->> 'old_value' > from_at AND change.value ->> 'old_value' <= to_at)
            WHEN 'payer' THEN coalesce(change.value ->> 'old_value', '') NOT IN (
              SELECT lower(short_name) FROM other_payers
              WHERE id IN (SELECT value FROM json_each(releve.other_payer_ids)))
            END))
      ORDER BY releve.deleted_at IS NOT NULL, id LIMIT 1)
    WHERE other_payer_id IS NOT NULL AND is_pid = 0 AND fully_deleted_at IS NULL AND cns_releve_id IS NULL
      AND ${invoiceIds ? sql`id IN ${sql.list(invoiceIds)}` : sql`1`}`;
}
