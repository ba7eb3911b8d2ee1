import type { ReportInvoice, SummedInvoice } from '#shared/billing/accounts/report.ts';
import { paymentColumns } from '#shared/billing/payments.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { between } from '../history/history-filter.ts';
import { historyKinds } from '../history/history-kinds.ts';

const payments = Object.values(paymentColumns);
const moments = ['created_at', 'mail_at', ...payments.map(({ paidAt }) => paidAt)];

/** The invoices that count in any figure: those that the history lists, less the deleted ones. */
export const isCounted = sql`item.deleted_at IS NULL AND ${historyKinds.invoice.isListed}`;

/** The invoices that were written, sent or paid within these days. Their dates and amounts are read from an index alone. */
export function invoicesWithin(from: string, to?: string): Sql {
  const isWithin = moments.map((moment) => between(sql.named(moment), from, to));
  return sql`invoices AS item WHERE (${sql.join(isWithin, ' OR ')}) AND ${isCounted}`;
}

/** The amounts and dates of a period's invoices. It leaves out the patients and half of the columns, for speed. */
export function listSummedInvoices(db: Database, from: string, to: string): SummedInvoice[] {
  const columns = [...moments, ...payments.map(({ amount }) => amount)];
  return db.all<SummedInvoice>`
    SELECT id, is_pid, total_amount, ${sql.join(columns.map(sql.named), ', ')}
    FROM ${invoicesWithin(from, to)}`;
}

/** The invoices of a period with their payments, the latest first. */
export function listReportInvoices(db: Database, from: string, to: string): ReportInvoice[] {
  const paid = payments.flatMap((columns) => Object.values(columns).filter((column) => column !== null));
  return db.all<ReportInvoice>`
    SELECT item.id, custom_invoice_number, item.created_at, mail_at, is_pid, total_amount,
      ${sql.join(paid.map(sql.named), ', ')}, patient_id, surname, maiden_name, name, matricule, insurance
    FROM invoices AS item LEFT JOIN patients ON patients.id = item.patient_id
    WHERE item.id IN (SELECT id FROM ${invoicesWithin(from, to)}) ORDER BY item.id DESC`;
}
