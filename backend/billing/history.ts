import type { InvoiceHistoryRow } from '#shared/billing/invoice-history.ts';
import type { InvoiceListStatus } from '#shared/billing/invoice-status.ts';
import { type Database, type Sql, sql } from '../db/database.ts';
import { between, type HistoryFilter, historyFilter } from './history-filter.ts';
import { type HistoryKind, historyKinds, isPidPatientDue } from './history-kinds.ts';

export interface HistoryQuery {
  filters?: readonly HistoryFilter[];
  patientId?: number;
  /** Days of creation, both included. */
  createdFrom?: string;
  createdTo?: string;
  /** With the act lines of every row. */
  withData?: boolean;
  /** Where the page before ended. */
  after?: HistoryPlace;
  limit?: number;
}

/** A row by its ids. */
export type HistoryPlace = Pick<
  InvoiceHistoryRow,
  'estimation_id' | 'invoice_preview_id' | 'invoice_id' | 'pid_history_id'
>;

export interface HistoryPage {
  rows: InvoiceHistoryRow[];
  /** The `after` of the next page; null at the end. */
  next: HistoryPlace | null;
}

/**
 * One page of the billing history: estimates, then previews, then invoices among the direct payments that failed for
 * them, the newest of each first. A page starts where the one before it ended, so that a long history costs no more
 * than a short one.
 */
export function listBillingHistory(db: Database, query: HistoryQuery): HistoryPage {
  const { after, limit = 100 } = query;
  const { estimation, preview, invoice, failed } = historyKinds;
  const rows: InvoiceHistoryRow[] = [];
  const read = (kind: HistoryKind, place = sql`1`) =>
    readRows(db, kind, query, place, limit + 1 - rows.length);

  const { estimation_id, invoice_preview_id, invoice_id = null, pid_history_id } = after ?? {};
  if (!after || estimation_id) {
    rows.push(...read(estimation, estimation_id ? sql`item.id < ${estimation_id}` : undefined));
  }
  if (!after || estimation_id || invoice_preview_id) {
    rows.push(...read(preview, invoice_preview_id ? sql`item.id < ${invoice_preview_id}` : undefined));
  }
  const invoices =
    invoice_id === null
      ? read(invoice)
      : read(invoice, sql`item.id < ${pid_history_id ? invoice_id + 1 : invoice_id}`);
  const attempts =
    invoice_id === null
      ? read(failed)
      : read(failed, sql`(item.invoice_id, item.id) < (${invoice_id}, ${pid_history_id ?? 0})`);
  rows.push(...[...invoices, ...attempts].sort(byInvoice));

  const page = rows.slice(0, limit);
  const last = page.at(-1);
  return { rows: page, next: last && rows.length > limit ? placeOf(last) : null };
}

function readRows(
  db: Database,
  kind: HistoryKind,
  query: HistoryQuery,
  place: Sql,
  limit: number,
): InvoiceHistoryRow[] {
  if (limit === 0) return [];
  return db.all<InvoiceHistoryRow>`
    SELECT ${query.withData ? kind.selectWithData : kind.select}
    FROM ${kind.from} CROSS JOIN patients ON patients.id = item.patient_id
    WHERE item.id IN (
      SELECT item.id FROM ${kind.searched}
      WHERE ${place} AND ${historyFilter(kind, query)} AND +item.patient_id IN (SELECT id FROM patients)
      ORDER BY ${kind.order} LIMIT ${limit})
    ORDER BY ${kind.order}`;
}

export interface StatusCount {
  invoice_status: InvoiceListStatus;
  status_count: number;
}

/** How many records stand where. Only paid ones are counted within days, so that old debts always show. */
export function countInvoicesByStatus(
  db: Database,
  { paidSince, paidUntil }: { paidSince?: string; paidUntil?: string },
): StatusCount[] {
  const counts = Object.values(historyKinds).map(
    ({ searched, isListed, columns }: HistoryKind) => sql`
      SELECT ${columns.invoice_status} AS status, count(*) AS count FROM ${searched}
      WHERE ${isListed} AND +item.patient_id IN (SELECT id FROM patients)
        AND (status <> 'paid' OR ${between(sql`item.created_at`, paidSince, paidUntil)}) GROUP BY status`,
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

const byInvoice = (a: InvoiceHistoryRow, b: InvoiceHistoryRow) =>
  b.invoice_id! - a.invoice_id! || (b.pid_history_id ?? 0) - (a.pid_history_id ?? 0);

const placeOf = ({ estimation_id, invoice_preview_id, invoice_id, pid_history_id }: HistoryPlace) => ({
  estimation_id,
  invoice_preview_id,
  invoice_id,
  pid_history_id,
});
