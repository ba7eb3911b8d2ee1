import { localDay } from '#shared/dates.ts';
import type { Database } from '../db/database.ts';
import { readSetting } from '../db/settings.ts';

/** How the number of an invoice is printed; "year-number" counts anew each year. */
export const invoiceNumberFormats = ['number', 'matricule-date', 'encrypted-number', 'year-number'] as const;
export type InvoiceNumberFormat = (typeof invoiceNumberFormats)[number];

export const NUMBER_FORMAT_SETTING = 'invoiceNumberFormat';

export function invoiceNumberFormatOf(db: Database): InvoiceNumberFormat {
  const stored = readSetting(db, NUMBER_FORMAT_SETTING);
  return invoiceNumberFormats.find((format) => format === stored) ?? 'number';
}

/** What a new invoice keeps as its own number. Ask within the transaction that writes it. */
export function newInvoiceNumber(db: Database, chosen: string | null = null): string | null {
  return chosen || (invoiceNumberFormatOf(db) === 'year-number' ? nextYearInvoiceNumber(db) : null);
}

/** "202600042": the year, then the count of its invoices in at least five digits. */
const COUNT_DIGITS = 5;

export function nextYearInvoiceNumber(db: Database, year = localDay().slice(0, 4)): string {
  const last = db.value<number | null>`
    SELECT max(CAST(substr(custom_invoice_number, 5) AS INTEGER)) FROM invoices
    WHERE custom_invoice_number >= ${year} AND custom_invoice_number < ${String(Number(year) + 1)}
      AND length(custom_invoice_number) >= ${year.length + COUNT_DIGITS}
      AND custom_invoice_number NOT GLOB '*[^0-9]*'`;
  return year + String((last ?? 0) + 1).padStart(COUNT_DIGITS, '0');
}
