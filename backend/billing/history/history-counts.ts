import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { type Database, sql } from '../../core/database.ts';
import { historyFilter } from './history-filter.ts';
import { type HistoryKind, historyKinds, isPidPatientDue } from './history-kinds.ts';

export interface StatusCount {
  invoice_status: InvoiceListStatus;
  status_count: number;
}

export interface PaidWindow {
  paidSince?: string;
  paidUntil?: string;
  /** Whether the days are those of the invoices or of their payments. */
  daysOf?: 'created' | 'paid';
}

/** Counts the rows by status. The date range applies only to paid ones, so that old debts always show. */
export function countInvoicesByStatus(db: Database, window: PaidWindow): StatusCount[] {
  const { paidSince, paidUntil, daysOf = 'created' } = window;
  const days = { id: `invoice_${daysOf}_at`, value: [paidSince, paidUntil] };
  const counts = Object.values(historyKinds).map(
    (kind: HistoryKind) => sql`
      SELECT ${kind.columns.invoice_status} AS status, count(*) AS count FROM ${kind.searched}
      WHERE ${kind.isListed} AND (status <> 'paid' OR ${historyFilter(kind, { filters: [days] })}) GROUP BY status`,
  );
  const due = sql`
    SELECT 'pid_patient_due', count(*) FROM invoices AS item
    WHERE fully_deleted_at IS NULL AND paid_by_cns_at IS NULL AND ${isPidPatientDue}`;
  return db.all<StatusCount>`
    SELECT status AS invoice_status, sum(count) AS status_count FROM (${sql.join([...counts, due], ' UNION ALL ')})
    GROUP BY status HAVING status_count > 0`;
}

/** The years that have anything to show, the latest first. */
export function listBillingYears(db: Database): number[] {
  const years = Object.values(historyKinds).map(
    ({ searched, isListed }) =>
      sql`SELECT CAST(substr(item.created_at, 1, 4) AS INTEGER) AS year FROM ${searched} WHERE ${isListed}`,
  );
  return db.all<{ year: number }>`
    SELECT DISTINCT year FROM (${sql.join(years, ' UNION ALL ')}) WHERE year > 0 ORDER BY year DESC`.map(
    ({ year }) => year,
  );
}
