import Hashids from 'hashids';
import { printedDay } from '../dates.ts';

/** How a doctor's invoices are numbered. A yearly number is given at creation, as the custom number. */
export const invoiceNumberFormats = ['number', 'matricule-date', 'encrypted-number', 'year-number'] as const;
export type InvoiceNumberFormat = (typeof invoiceNumberFormats)[number];

/** Any row that is joined with its invoice and its patient. */
export interface NumberedInvoice {
  invoice_id: number;
  invoice_custom_number?: string | null;
  invoice_created_at: string;
  patient_matricule?: string | number | null;
}

/** Returns an invoice's number as it is shown on paper, on screen and in e-mails. */
export function invoiceNumber(
  invoice: NumberedInvoice,
  format: InvoiceNumberFormat | null | undefined,
  healthId: string | null | undefined,
): string {
  if (invoice.invoice_custom_number) return invoice.invoice_custom_number;
  if (format === 'encrypted-number') return encodeNumber(invoice.invoice_id, healthId);
  if (format === 'matricule-date') return matriculeAndDay(invoice);
  return String(invoice.invoice_id);
}

/** The reference that a patient quotes on the transfer, used to match the bank statement. */
export function transferReference(
  invoice: NumberedInvoice,
  format: InvoiceNumberFormat | null | undefined,
): string {
  return format === 'encrypted-number' && !invoice.invoice_custom_number
    ? matriculeAndDay(invoice)
    : invoiceNumber(invoice, format, null);
}

type HealthId = string | null | undefined;

/** Obfuscates an invoice's id, so that the number doesn't reveal how many there are. */
export const encodeNumber = (id: number, healthId: HealthId): string => lettersOf(healthId).encode(id);

/** Decodes such a number. Returns undefined for any other text. */
export function decodeNumber(letters: string, healthId: HealthId): number | undefined {
  const typed = letters.trim().toUpperCase();
  return /^[A-Z]{6,}$/.test(typed) ? Number(lettersOf(healthId).decode(typed)[0]) || undefined : undefined;
}

const lettersOf = (healthId: HealthId) =>
  new Hashids(String(healthId ?? ''), 6, 'ABCDEFGHIJKLMNOPQRSTUVWXYZ');

function matriculeAndDay({ patient_matricule, invoice_created_at }: NumberedInvoice): string {
  const [day, month, year] = printedDay(invoice_created_at).split('/');
  return `${patient_matricule ?? ''}-${day}${month}${year?.slice(2)}`;
}
