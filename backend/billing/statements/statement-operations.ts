import { type CnsStatementLine, statementPayerKinds } from '#shared/billing/cns-statements.ts';
import { dayOfMoment, localDay, utcMoment } from '#shared/dates.ts';
import { parseJson } from '#shared/json.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { flag, moment, oneOf, rowId } from '../../core/calls/fields.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { nextNumber } from '../../db/numbers.ts';
import { ofPatient } from '../accounts/period.ts';
import { between } from '../history/history-filter.ts';
import { cnsBankAccountIdOf } from '../payers/bank-accounts.ts';
import { claim, claimingStatement, findUnclaimed, isStillOn } from './claims.ts';

/** The CNS has other acts on paper than the invoice now has. A corrected statement is printed anew. */
const isCorrected = sql`EXISTS (
  SELECT 1 FROM json_each(iif(json_valid(item.changes_history), item.changes_history, '[]')) AS change
  WHERE change.value ->> 'field' = 'codes'
    AND change.value ->> 'changed_at' > coalesce(releve.updated_at, releve.created_at))`;

/** Statements list the classic invoices of the CNS's own payers, period by period. */
export const statementOperations = {
  'get-releve-invoices': operation('GET invoices/cns', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    run: (_, { db }) => db.all<CnsStatementLine>`
      SELECT releve.id AS cns_invoice_id, releve.type AS cns_other_payer_type, from_at AS cns_invoice_from_at,
        to_at AS cns_invoice_to_at, covered.value AS cns_other_payer_id, payer.short_name AS cns_short_name,
        item.id AS invoice_id, custom_invoice_number AS invoice_custom_number,
        paid_by_cns_at AS invoice_paid_by_cns_at, total_amount AS invoice_total_amount,
        payment_method AS invoice_payment_method,
        CASE WHEN item.id IS NULL THEN NULL WHEN NOT ${isStillOn} THEN 'left' WHEN ${isCorrected} THEN 'corrected' END
          AS invoice_change,
        ${ofPatient('matricule')} AS patient_matricule, ${ofPatient('name')} AS patient_name,
        ${ofPatient('maiden_name')} AS patient_maiden_name, ${ofPatient('surname')} AS patient_surname
      FROM cns_releves AS releve JOIN json_each(releve.other_payer_ids) AS covered
      LEFT JOIN invoices AS item ON item.cns_releve_id = releve.id AND item.fully_deleted_at IS NULL
        AND covered.key = coalesce((
          SELECT key FROM json_each(releve.other_payer_ids) WHERE value = item.other_payer_id), 0)
      LEFT JOIN other_payers AS payer ON payer.id = item.other_payer_id
      LEFT JOIN patients ON patients.id = item.patient_id
      WHERE releve.deleted_at IS NULL ORDER BY releve.id, item.id`,
  }),
  /**
   * Claims what waits for the next statement. If nothing does, the message is the start of the period. Where only older
   * invoices wait, the first statement is made all the same: correcting its period is the way to them.
   */
  'add-cns-releves': operation('POST invoices/cns/:kind', {
    needs: 'user',
    once: true,
    input: { kind: oneOf('tp', 'tp_ad') },
    run: ({ kind }, call) => call.once(() => addStatement(call, kind)),
  }),
  /** How many invoices a corrected period would add to the statement and release from it. */
  'get-releve-dates-effect': operation('GET invoices/cns/:id/change-dates', {
    needs: 'user',
    reads: 'invoices',
    input: { id: rowId, from_at: moment, to_at: moment },
    run: ({ id, ...period }, { db }) => {
      const { added, released } = effectOf(db, statementOf(db, id) ?? refuse('statement_not_found'), period);
      return { added: added.length, released: released.filter(({ isOn }) => isOn).length };
    },
  }),
  'change-releve-dates': operation('PUT invoices/cns/:id/change-dates', {
    needs: 'user',
    input: { id: rowId, from_at: moment, to_at: moment },
    run: ({ id, ...period }, call) => call.db.transaction(() => correctPeriod(call, id, period)),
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
  const lastEnd = db.value<string>`
    SELECT to_at FROM cns_releves WHERE type = ${kind} AND deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
  const start = lastEnd ?? `${localDay().slice(0, 4)}-01-01`;
  const firstStart = db.value<string | null>`
    SELECT min(coalesce(first_from_at, from_at)) FROM cns_releves WHERE type = ${kind}`;
  const isUnpaidSince = (from: string) => sql`item.created_at >= ${from} AND item.paid_by_cns_at IS NULL`;
  const invoiceIds = findUnclaimed(
    db,
    payerIds,
    sql`item.created_at <= ${now} AND (item.created_at >= ${start} OR ${isUnpaidSince(firstStart ?? start)})`,
  );
  // Before the first statement, others may have claimed them: the doctor decides.
  const isOlder = sql`item.created_at < ${start} AND item.created_at < ${firstStart ?? start}`;
  const waiting = lastEnd ? 0 : findUnclaimed(db, payerIds, sql`${isOlder} AND ${isUnpaidSince('')}`).length;
  const { earlier, oldest } = db.get<{ earlier: number; oldest: string | null }>`
    SELECT count(*) FILTER (WHERE created_at < ${start}) AS earlier, min(created_at) AS oldest
    FROM invoices WHERE id IN ${sql.list(invoiceIds)}`!;
  const from = oldest && oldest < start ? oldest : start;
  const invoiceCount = invoiceIds.length;
  const logged = { otherPayerType: kind, fromAt: from, otherPayerIds: payerIds, invoiceCount };
  if (!invoiceCount && !waiting) {
    logActivity(call, 'invoices', 'addCNSReleves', { ...logged, skipped: true });
    return { message: { from }, earlier, waiting };
  }
  const id = nextNumber(db, 'cns statements', db.value`SELECT max(id) FROM cns_releves`);
  db.run`INSERT INTO cns_releves (id, other_payer_ids, type, created_at, from_at, to_at)
    VALUES (${id}, ${JSON.stringify(payerIds)}, ${kind}, ${now}, ${from}, ${now})`;
  claim(db, invoiceIds, id);
  changed(call, 'addCNSReleves', { ...logged, insertedId: id });
  return { message: 'ok' as const, earlier, waiting };
}

interface Period {
  from_at: string;
  to_at: string;
}

/** A corrected statement is printed anew, so it also drops the invoices that had left it. */
function correctPeriod(call: Call, releveId: number, period: Period) {
  const { db } = call;
  const before = statementOf(db, releveId) ?? refuse('statement_not_found');
  const [firstDay, lastDay] = daysOf(period);
  if (lastDay < firstDay) refuse('period_invalid');
  const message = { message: 'ok' as const };
  if (isSamePeriod(before, period)) return message;
  const { added, released } = effectOf(db, before, period);
  const at = (day: string, time: string) => utcMoment(new Date(`${day}T${time}`));
  const [newFromAt, newToAt] = [at(firstDay, '00:00:00'), at(lastDay, '23:59:59')];
  const { changes } = db.run`
    UPDATE cns_releves SET from_at = ${newFromAt}, to_at = ${newToAt}, updated_at = datetime('now'),
      first_from_at = min(coalesce(first_from_at, from_at), ${newFromAt})
    WHERE id = ${releveId}`;
  claim(db, added, releveId);
  claim(
    db,
    released.map(({ id }) => id),
    null,
  );
  changed(call, 'updateCNSRelevesDates', {
    ...{ releveId, previousFromAt: before.from_at, previousToAt: before.to_at },
    ...{ newFromAt, newToAt, added, released: released.map(({ id }) => id), rowsAffected: changes },
  });
  return message;
}

const daysOf = ({ from_at, to_at }: Period) => [dayOfMoment(from_at), dayOfMoment(to_at)] as const;

const isSamePeriod = (one: Period, other: Period) => String(daysOf(one)) === String(daysOf(other));

/** Only unpaid invoices move: the CNS has settled the others. */
function effectOf(db: Database, statement: Statement, period: Period) {
  if (isSamePeriod(statement, period)) return { added: [], released: [] };
  const isWithin = between(sql`item.created_at`, ...daysOf(period));
  const released = db.all<{ id: number; isOn: number }>`
    SELECT item.id, ${isStillOn} AS isOn FROM invoices AS item JOIN cns_releves AS releve ON releve.id = cns_releve_id
    WHERE releve.id = ${statement.id} AND paid_by_cns_at IS NULL AND NOT (${isWithin} AND ${isStillOn})`;
  const payerIds = parseJson(statement.other_payer_ids) as number[];
  const added = findUnclaimed(db, payerIds, sql`item.paid_by_cns_at IS NULL AND ${isWithin}`);
  return { added, released };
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
  const { from_at: fromAt, to_at: toAt } = statement;
  const invoiceIds = db.all<{ id: number }>`
    UPDATE invoices AS item SET paid_by_cns_at = ${appliedAt}, cns_bank_account_id = ${cnsBankAccountIdOf(db)},
      updated_at = datetime('now')
    WHERE cns_releve_id = ${releveId} AND ${claimingStatement} IS NOT NULL AND (paid_by_cns_at IS NULL OR ${redate})
    RETURNING id`.map(({ id }) => id);
  const updated = invoiceIds.length;
  const reason = updated ? undefined : 'no_invoices_in_range';
  changed(call, action, { releveId, fromAt, toAt, invoiceIds, appliedAt, rowsAffected: updated, reason });
  return updated
    ? { message: 'Success', updated }
    : { message: 'No related invoices found for the given date range' };
}

type Statement = Period & { id: number; other_payer_ids: string };

const statementOf = (db: Database, id: number) =>
  db.get<Statement>`
    SELECT id, from_at, to_at, other_payer_ids FROM cns_releves WHERE id = ${id} AND deleted_at IS NULL`;

function changed(call: Call, action: string, details: Record<string, unknown>): void {
  announce('invoices', call.doctor);
  logActivity(call, 'invoices', action, details);
}
