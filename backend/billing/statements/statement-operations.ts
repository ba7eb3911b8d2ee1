import { type CnsStatementLine, statementPayerKinds } from '#shared/billing/cns-statements.ts';
import { localDay, parseMoment, utcMoment } from '#shared/dates.ts';
import { logActivity } from '../../core/activity-log.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { flag, moment, oneOf, rowId } from '../../core/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { nextNumber } from '../../db/numbers.ts';
import { cnsBankAccountIdOf } from '../payers/bank-accounts.ts';

/** A statement starts where the last one ended, so its first moment still belongs to that one. */
const isInPeriod = (from: Sql, to: Sql) => sql`item.is_pid = 0 AND item.deleted_at IS NULL
  AND item.fully_deleted_at IS NULL AND item.created_at > ${from} AND item.created_at <= ${to}`;

/** The invoice got its payer, or its day in the period, after the statement was made: the printed one lacks it. */
const joinedLater = sql`EXISTS (
  SELECT 1 FROM json_each(iif(json_valid(item.changes_history), item.changes_history, '[]')) AS change
  WHERE change.value ->> 'changed_at' > releve.created_at AND CASE change.value ->> 'field'
    WHEN 'created_at' THEN NOT (change.value ->> 'old_value' > from_at AND change.value ->> 'old_value' <= to_at)
    WHEN 'payer' THEN coalesce(change.value ->> 'old_value', '') NOT IN (
      SELECT lower(short_name) FROM other_payers WHERE id IN (SELECT value FROM json_each(releve.other_payer_ids)))
    END)`;

/** Statements list the classic invoices of the CNS's own payers, period by period. */
export const statementOperations = {
  'get-releve-invoices': operation('GET invoices/cns', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: { invoiceId: rowId.optional() },
    run: ({ invoiceId }, { db }) => db.all<CnsStatementLine>`
      WITH billed AS MATERIALIZED (
        SELECT id, other_payer_id, patient_id, created_at, is_pid, deleted_at, fully_deleted_at, total_amount,
          custom_invoice_number, paid_by_cns_at, payment_method, changes_history
        FROM invoices WHERE other_payer_id IN (SELECT value FROM cns_releves, json_each(other_payer_ids))
          AND ${invoiceId ? sql`id = ${invoiceId}` : sql`1`})
      SELECT releve.id AS cns_invoice_id, releve.type AS cns_other_payer_type, from_at AS cns_invoice_from_at,
        to_at AS cns_invoice_to_at, covered.value AS cns_other_payer_id, payer.short_name AS cns_short_name,
        item.id AS invoice_id, custom_invoice_number AS invoice_custom_number,
        paid_by_cns_at AS invoice_paid_by_cns_at, total_amount AS invoice_total_amount,
        payment_method AS invoice_payment_method, ${joinedLater} AS invoice_joined_later, matricule AS patient_matricule, patients.name AS patient_name,
        maiden_name AS patient_maiden_name, surname AS patient_surname
      FROM cns_releves AS releve JOIN json_each(releve.other_payer_ids) AS covered
      LEFT JOIN billed AS item ON item.other_payer_id = covered.value AND ${isInPeriod(sql`from_at`, sql`to_at`)}
      LEFT JOIN other_payers AS payer ON payer.id = item.other_payer_id
      LEFT JOIN patients ON patients.id = item.patient_id
      WHERE releve.deleted_at IS NULL AND ${invoiceId ? sql`item.id IS NOT NULL` : sql`1`} ORDER BY releve.id, item.id`,
  }),
  /** Closes the period since the last statement. If it holds no invoice, the message is its start. */
  'add-cns-releves': operation('POST invoices/cns/:kind', {
    needs: 'user',
    once: true,
    input: { kind: oneOf('tp', 'tp_ad') },
    run: ({ kind }, call) => call.once(() => addStatement(call, kind)),
  }),
  'change-releve-dates': operation('PUT invoices/cns/:id/change-dates', {
    needs: 'user',
    input: { id: rowId, from_at: moment, to_at: moment },
    run: ({ id, from_at, to_at }, call) => {
      const before = statementOf(call.db, id) ?? refuse('statement_not_found');
      const at = (moment: string, time: string) =>
        utcMoment(new Date(`${localDay(parseMoment(moment)!)}T${time}`));
      const [newFromAt, newToAt] = [at(from_at, '00:00:00'), at(to_at, '23:59:59')];
      if (newToAt < newFromAt) refuse('period_invalid');
      const { changes } = call.db.run`
        UPDATE cns_releves SET from_at = ${newFromAt}, to_at = ${newToAt} WHERE id = ${id}`;
      changed(call, 'updateCNSRelevesDates', {
        ...{ releveId: id, previousFromAt: before.from_at, previousToAt: before.to_at },
        ...{ newFromAt, newToAt, rowsAffected: changes },
      });
      return { message: 'ok' };
    },
  }),
  'bulk-change-invoices-paid-by-cns-at': operation('PUT invoices/cns/bulk/:cns_invoice_id', {
    needs: 'user',
    input: { cns_invoice_id: rowId, time: moment, redate: flag.default(false) },
    run: ({ cns_invoice_id, time, redate }, call) => payStatement(call, cns_invoice_id, time, redate),
  }),
  'bulk-mark-invoices-as-paid-by-cns': operation('PUT invoices/cns/bulk-mark-paid/:cns_invoice_id', {
    needs: 'user',
    input: { cns_invoice_id: rowId },
    run: ({ cns_invoice_id }, call) => payStatement(call, cns_invoice_id, utcMoment()),
  }),
  'delete-cns-invoice': operation('DELETE invoices/cns/:id', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => {
      const { changes } = call.db.run`
        UPDATE cns_releves SET deleted_at = datetime('now') WHERE id = ${id} AND deleted_at IS NULL`;
      changed(call, 'deleteCnsStatement', { releveId: id, rowsAffected: changes });
      return { changes };
    },
  }),
};

function addStatement(call: Call, kind: keyof typeof statementPayerKinds) {
  const { db } = call;
  const { payerIds } = statementPayerKinds[kind];
  const now = utcMoment();
  const from =
    db.value<string>`
      SELECT to_at FROM cns_releves WHERE type = ${kind} AND deleted_at IS NULL ORDER BY id DESC LIMIT 1` ??
    `${localDay().slice(0, 4)}-01-01`;
  const invoiceCount = db.value<number>`
    SELECT count(*) FROM invoices AS item
    WHERE other_payer_id IN ${sql.list(payerIds)} AND ${isInPeriod(sql`${from}`, sql`${now}`)}`;
  const logged = { otherPayerType: kind, fromAt: from, otherPayerIds: payerIds, invoiceCount };
  if (!invoiceCount) {
    logActivity(call, 'invoices', 'addCNSReleves', { ...logged, skipped: true });
    return { message: { from } };
  }
  const id = nextNumber(db, 'cns statements', db.value`SELECT max(id) FROM cns_releves`);
  db.run`INSERT INTO cns_releves (id, other_payer_ids, type, created_at, from_at, to_at)
    VALUES (${id}, ${JSON.stringify(payerIds)}, ${kind}, ${now}, ${from}, ${now})`;
  changed(call, 'addCNSReleves', { ...logged, insertedId: id });
  return { message: 'ok' as const };
}

/** An invoice that was paid on its own keeps its date, unless the whole statement is dated anew. */
function payStatement(
  call: Call,
  releveId: number,
  appliedAt: string,
  redate = false,
): { message: string; updated?: number } {
  const { db } = call;
  const action = 'bulkChangeInvoicesPaidByCNS';
  const statement = statementOf(db, releveId);
  if (!statement) {
    logActivity(call, 'invoices', action, { releveId, appliedAt, reason: 'releve_not_found' });
    return { message: 'No releve found for the given CNS releve ID' };
  }
  const { from_at: fromAt, to_at: toAt, other_payer_ids } = statement;
  const invoiceIds = db.all<{ id: number }>`
    UPDATE invoices AS item SET paid_by_cns_at = ${appliedAt}, cns_bank_account_id = ${cnsBankAccountIdOf(db)},
      updated_at = datetime('now')
    WHERE other_payer_id IN (SELECT value FROM json_each(${other_payer_ids})) AND (paid_by_cns_at IS NULL OR ${redate})
      AND ${isInPeriod(sql`${fromAt}`, sql`${toAt}`)}
    RETURNING id`.map(({ id }) => id);
  const updated = invoiceIds.length;
  const reason = updated ? undefined : 'no_invoices_in_range';
  changed(call, action, { releveId, fromAt, toAt, invoiceIds, appliedAt, rowsAffected: updated, reason });
  return updated
    ? { message: 'Success', updated }
    : { message: 'No related invoices found for the given date range' };
}

const statementOf = (db: Database, id: number) =>
  db.get<{ from_at: string; to_at: string; other_payer_ids: string }>`
    SELECT from_at, to_at, other_payer_ids FROM cns_releves WHERE id = ${id} AND deleted_at IS NULL`;

function changed(call: Call, action: string, details: Record<string, unknown>): void {
  announce('invoices', call.doctor);
  logActivity(call, 'invoices', action, details);
}
