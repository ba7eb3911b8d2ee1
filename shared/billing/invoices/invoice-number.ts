import Hashids from 'hashids';
import { printedDay } from '../../dates.ts';

/** How a doctor's invoices are numbered. A yearly number is given at creation, as the custom number. */
export const invoiceNumberFormats = ['number', 'matricule-date', 'encrypted-number', 'year-number'] as const;
export type InvoiceNumberFormat = (typeof invoiceNumberFormats)[number];

/** Any row that is joined with its invoice and its patient. */
export interface NumberedInvoice {
  invoice_id: number;
  invoice_custom_number?: string | null;
  /** The format at the time of writing. Old invoices have none. */
  invoice_number_format?: string | null;
  invoice_created_at: string;
  patient_matricule?: string | number | null;
}

/** Returns an invoice's number in the doctor's format. The one that was stored with the invoice beats the setting. */
export function invoiceNumber(invoice: NumberedInvoice, setting: Setting, doctor: LettersKey): string {
  const format = formatOf(invoice, setting);
  if (invoice.invoice_custom_number) return invoice.invoice_custom_number;
  if (format === 'encrypted-number') return encodeNumber(invoice.invoice_id, doctor);
  if (format === 'matricule-date') return matriculeAndDay(invoice);
  return String(invoice.invoice_id);
}

/**
 * The reference that a patient quotes on the transfer, used to match the bank statement. A number in letters is stored
 * as the custom one where the invoice came from another database.
 */
export function transferReference(invoice: NumberedInvoice, setting: Setting, doctor: LettersKey): string {
  const custom = invoice.invoice_custom_number;
  return formatOf(invoice, setting) === 'encrypted-number' && (!custom || decodeNumber(custom, doctor))
    ? matriculeAndDay(invoice)
    : invoiceNumber(invoice, setting, doctor);
}

/** The invoice as the CNS's forms number it: by its id in place of matricule and day, which two invoices can share. */
export function numberedForCns(invoice: NumberedInvoice, setting: Setting): NumberedInvoice {
  const format = formatOf(invoice, setting);
  return { ...invoice, invoice_number_format: format === 'encrypted-number' ? format : 'number' };
}

/** Returns the number on an invoice's paper, which may be the CNS's form. */
export const printedNumber = (
  invoice: NumberedInvoice & { invoice_v2: number | null },
  setting: Setting,
  doctor: LettersKey,
): string => invoiceNumber(invoice.invoice_v2 ? numberedForCns(invoice, setting) : invoice, setting, doctor);

type Setting = InvoiceNumberFormat | null | undefined;

const formatOf = (invoice: NumberedInvoice, setting: Setting) => invoice.invoice_number_format || setting;

/**
 * The doctor whose invoices are numbered. Letters are made from the eHealth ID that he had when the first were printed:
 * a corrected one must not change the numbers that patients hold.
 */
export type LettersKey = { letters_key?: string | null } | null | undefined;

/** Obfuscates an invoice's id, so that the number doesn't reveal how many there are. */
export const encodeNumber = (id: number, doctor: LettersKey): string => lettersOf(doctor).encode(id);

/** Decodes such a number. Returns undefined for any other text. */
export function decodeNumber(letters: string, doctor: LettersKey): number | undefined {
  const typed = letters.trim().toUpperCase();
  return /^[A-Z]{6,}$/.test(typed) ? Number(lettersOf(doctor).decode(typed)[0]) || undefined : undefined;
}

const lettersOf = (doctor: LettersKey) =>
  new Hashids(doctor?.letters_key ?? '', 6, 'ABCDEFGHIJKLMNOPQRSTUVWXYZ');

function matriculeAndDay({ patient_matricule, invoice_created_at }: NumberedInvoice): string {
  const [day, month, year] = printedDay(invoice_created_at).split('/');
  return `${patient_matricule ?? ''}-${day}${month}${year?.slice(2)}`;
}
