import { decodeNumber, printedNumber } from '#shared/billing/invoices/invoice-number.ts';
import { localDay, utcMoment } from '#shared/dates.ts';
import type { Database } from '../../core/database.ts';
import { lastNumber, nextNumber, raiseLastNumber } from '../../db/numbers.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { billingSettings } from '../settings.ts';

/** "202600042": the year, then the count of its invoices in at least five digits. */
const COUNT_DIGITS = 5;

/**
 * Returns a new invoice's number format and its custom number, if any: the user's choice, or the next of the year.
 * Call it inside the transaction that writes the invoice.
 */
export function newInvoiceNumber(db: Database, chosen: string | null = null) {
  const { invoiceNumberFormat: format } = billingSettings(db);
  // One that somebody has chosen stays given, also once an import has replaced the invoices.
  const [, year, count] = /^(20\d\d)(\d{5,9})$/.exec(chosen ?? '') ?? [];
  if (count) raiseLastNumber(db, `invoices of ${year}`, Number(count));
  return { format, number: chosen || (format === 'year-number' ? nextYearInvoiceNumber(db) : null) };
}

/** Returns how this doctor's invoices are numbered, as they are printed. */
export function invoiceNumbers(db: Database) {
  const { invoiceNumberFormat } = billingSettings(db);
  const doctor = getDoctorRow(db);
  return (invoice: Parameters<typeof printedNumber>[0]) =>
    printedNumber(invoice, invoiceNumberFormat, doctor);
}

/** Returns the invoice that bears this number on paper. It may be deleted: the patient can hold it still. */
export function findInvoiceByNumber(db: Database, number: string, numberOf = invoiceNumbers(db)) {
  const id = decodeNumber(number, getDoctorRow(db)) ?? Number(number);
  return db.all<Parameters<typeof printedNumber>[0]>`
    SELECT id AS invoice_id, custom_invoice_number AS invoice_custom_number, invoice_number_format,
      created_at AS invoice_created_at, v2 AS invoice_v2
    FROM invoices WHERE custom_invoice_number = ${number} OR id = ${id}`.find(
    (invoice) => numberOf(invoice) === number,
  );
}

/** Returns what the next new invoice will be called, without giving the number. */
export function upcomingInvoiceNumber(db: Database): string {
  const year = localDay().slice(0, 4);
  if (billingSettings(db).invoiceNumberFormat === 'year-number')
    return yearNumber(year, Math.max(lastNumber(db, `invoices of ${year}`), lastOfYear(db, year) ?? 0) + 1);
  const invoice_id = lastNumber(db, 'invoices') + 1;
  return invoiceNumbers(db)({ invoice_id, invoice_created_at: utcMoment(), invoice_v2: 1 });
}

function nextYearInvoiceNumber(db: Database, year = localDay().slice(0, 4)): string {
  return yearNumber(year, nextNumber(db, `invoices of ${year}`, lastOfYear(db, year)));
}

const yearNumber = (year: string, count: number): string => year + String(count).padStart(COUNT_DIGITS, '0');

const lastOfYear = (db: Database, year: string) =>
  db.value<number | null>`
    SELECT max(CAST(substr(custom_invoice_number, 5) AS INTEGER)) FROM invoices
    WHERE custom_invoice_number >= ${year} AND custom_invoice_number < ${String(Number(year) + 1)}
      AND length(custom_invoice_number) >= ${year.length + COUNT_DIGITS}
      AND custom_invoice_number NOT GLOB '*[^0-9]*'`;
