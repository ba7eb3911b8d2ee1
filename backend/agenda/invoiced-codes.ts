import type { DayRange } from '#shared/agenda/grid/periods.ts';
import type { InvoicedCode } from '#shared/agenda/ics-queue.ts';
import { type CnsCodeLine, quantityOf } from '#shared/billing/act-line.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, dayOfMoment, startOfDay } from '#shared/dates.ts';
import { type Database, sql } from '../core/database.ts';

/**
 * Returns, by patient, the acts of the invoices that were made on these days. Linked ones are left out: a reminder's fee
 * bills no visit. The label stands for a missing code: otherwise, such an act would look unbilled. With `actDays`, what
 * was done on other days is left out, unless it is dated as it was billed.
 */
export function loadInvoicedCodes(
  db: Database,
  patientIds: readonly number[],
  { first, last }: DayRange,
  actDays?: readonly string[],
) {
  const invoices = db.all<{ patient_id: number; data: string; created_at: string }>`
    SELECT patient_id, data, created_at FROM invoices
    WHERE patient_id IN ${sql.list(patientIds)} AND parent_id IS NULL
      AND deleted_at IS NULL AND fully_deleted_at IS NULL
      AND created_at >= ${startOfDay(first)} AND created_at < ${startOfDay(addDays(last, 1))}
    ORDER BY created_at, id`;
  const byPatient = new Map<number, InvoicedCode[]>();
  for (const { patient_id, data, created_at } of invoices) {
    const isMeant = ({ dateOfService }: CnsCodeLine) =>
      !actDays || ['', dayOfMoment(created_at), ...actDays].includes(dateOfService);
    const codes = byPatient.get(patient_id) ?? [];
    byPatient.set(patient_id, codes);
    for (const line of readInvoiceData(data)?.lines.filter(isMeant) ?? []) {
      const code = line.code.trim() || line.desc.trim();
      const listed = codes.find((each) => each.code.toUpperCase() === code.toUpperCase());
      const day = line.dateOfService === dayOfMoment(created_at) ? '' : line.dateOfService;
      if (listed) {
        listed.quantity += quantityOf(line);
        listed.day = listed.day && day && [listed.day, day].sort()[1]!;
      } else if (code) codes.push({ code, quantity: quantityOf(line), day });
    }
  }
  return byPatient;
}
