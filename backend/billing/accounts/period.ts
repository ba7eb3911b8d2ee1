import type { ReportInvoice, SummedInvoice } from '#shared/billing/accounts/report.ts';
import { paymentColumns } from '#shared/billing/payments.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { between } from '../history/history-filter.ts';

const payments = Object.values(paymentColumns);
const moments = ['created_at', 'mail_at', ...payments.map(({ paidAt }) => paidAt)];

/** The invoices that count in any figure, also after their patient's card was deleted. */
export const isCounted = sql`item.deleted_at IS NULL AND item.fully_deleted_at IS NULL`;

/** The invoices that were written, sent or paid within these days. Their dates and amounts are read from an index alone. */
export function invoicesWithin(from: string, to?: string): Sql {
  const isWithin = moments.map((moment) => between(sql.named(moment), from, to));
  return sql`invoices AS item WHERE (${sql.join(isWithin, ' OR ')}) AND ${isCounted}`;
}

/**
 * A column of an invoice's patient, for figures: of his card, the row `patients`, or of the last one deleted under its
 * id.
 */
export const ofPatient = (column: string): Sql => sql`iif(patients.id IS NULL, (
  SELECT ${sql.named(column)} FROM deleted_patients WHERE id = item.patient_id ORDER BY deleted_at DESC LIMIT 1
), patients.${sql.named(column)})`;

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
      ${sql.join(paid.map(sql.named), ', ')}, patient_id,
      ${sql.join(
        ['surname', 'maiden_name', 'name', 'matricule', 'insurance'].map(
          (column) => sql`${ofPatient(column)} AS ${sql.named(column)}`,
        ),
        ', ',
      )}
    FROM invoices AS item LEFT JOIN patients ON patients.id = item.patient_id
    WHERE item.id IN (SELECT id FROM ${invoicesWithin(from, to)}) ORDER BY item.id DESC`;
}
