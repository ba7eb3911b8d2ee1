/*
 * Computes three billing figures: the money received and billed on each day, the patients with a
 * history entry this year, and the unpaid invoices by status. getDashboard derives the starting
 * dates from the given day and runs one query for each figure. The queries share no state, so
 * their order is free.
 */
import { type DayFigures, unpaidStages } from '#shared/billing/accounts/dashboard.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { paymentColumns } from '#shared/billing/payments.ts';
import type { Cents } from '#shared/money.ts';
import { type Database, sql } from '../../core/database.ts';
import { between, historyFilter } from '../history/history-filter.ts';
import { historyKinds } from '../history/history-kinds.ts';
import { invoicesWithin } from './period.ts';

export interface Dashboard {
  /** The days with a payment or an invoice, from the same month a year ago on. */
  days: DayFigures[];
  patientsOfYear: number;
  unpaid: { status: InvoiceListStatus; count: number; amount: Cents }[];
}

export function getDashboard(db: Database, today: string): Dashboard {
  // For 2024-05-17 the days start at 2023-05-01, as slice(4, 8) keeps '-05-', and the patients at
  // 2024-01-01.
  const year = Number(today.slice(0, 4));
  return {
    days: figuresByDay(db, `${year - 1}${today.slice(4, 8)}01`),
    patientsOfYear: countPatients(db, `${year}-01-01`),
    unpaid: countUnpaid(db),
  };
}

/** Summed by the hour first: asking for a moment's local day takes longer than all the rest. */
function figuresByDay(db: Database, from: string): DayFigures[] {
  const payments = Object.values(paymentColumns);
  const columns = [
    'created_at',
    'total_amount',
    ...payments.flatMap(({ paidAt, amount }) => [paidAt, amount]),
  ];
  // Each date is tested again: a row is in `recent` as soon as one of its dates falls in the
  // range, and an older payment on it must not count.
  const received = payments.map(
    ({ paidAt, amount }) => sql`
      SELECT ${sql.named(paidAt)}, ${sql.named(amount)}, 0 FROM recent
      WHERE ${between(sql.named(paidAt), from, undefined)}`,
  );
  // A moment of 10 characters is already a day and stays as it is. A longer one is cut to its
  // hour, 2024-05-17 22:41:09 to 22:00, and read as UTC: two hours ahead, that is 2024-05-18.
  return db.all<DayFigures>`
    WITH recent AS MATERIALIZED (
      SELECT ${sql.join(columns.map(sql.named), ', ')} FROM ${invoicesWithin(from)}),
    events (moment, paid, billed) AS (
      SELECT created_at, 0, total_amount FROM recent WHERE ${between(sql`created_at`, from, undefined)}
      UNION ALL ${sql.join(received, ' UNION ALL ')}),
    hours (moment, paid, billed) AS (
      SELECT iif(length(moment) = 10, moment, substr(moment, 1, 13) || ':00'), sum(paid), sum(billed)
      FROM events GROUP BY 1)
    SELECT iif(length(moment) = 10, moment, date(moment, 'localtime')) AS day,
      coalesce(sum(paid), 0) AS payments, sum(billed) AS invoices
    FROM hours GROUP BY day HAVING day IS NOT NULL ORDER BY day`;
}

/** Everybody who has a row in the history counts, also with a deleted invoice or an estimate. */
function countPatients(db: Database, createdFrom: string): number {
  const ids = Object.values(historyKinds).map(
    (kind) => sql`SELECT item.patient_id FROM ${kind.searched} WHERE ${historyFilter(kind, { createdFrom })}`,
  );
  // Two cards with the same matricule count once, and NULL is not counted.
  return db.value<number>`
    SELECT count(DISTINCT matricule) FROM patients WHERE id IN (${sql.join(ids, ' UNION ALL ')})`!;
}

function countUnpaid(db: Database): Dashboard['unpaid'] {
  const { invoice } = historyKinds;
  // A status without invoices gets no row, rather than a zero.
  const filters = [{ id: 'invoice_status', value: Object.values(unpaidStages).flat() }];
  return db.all`
    SELECT ${invoice.columns.invoice_status} AS status, count(*) AS count, sum(item.total_amount) AS amount
    FROM ${invoice.searched} WHERE ${historyFilter(invoice, { filters })} GROUP BY 1`;
}
