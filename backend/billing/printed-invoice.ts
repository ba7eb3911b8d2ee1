/*
 * Gathers an invoice, its doctor, the other payers and the settings from the database and turns
 * them into HTML and a file name. Both results use the same invoice and settings, and the number
 * in the name follows the practice's format.
 */
import { invoiceNumber } from '#shared/billing/invoice-number.ts';
import { buildInvoiceDocument } from '#shared/documents/invoice-document.ts';
import { printable } from '#shared/documents/print.ts';
import type { InvoicePrintChoice } from '#shared/documents/printed-invoice.ts';
import { getCnsIdentifiers } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import type { Database } from '../db/database.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { getInvoiceForDocument } from './invoice-document.ts';
import { listOtherPayers } from './payers.ts';
import { billingSettings } from './settings.ts';

export interface PrintedPage {
  html: string;
  /** Of the PDF, without its ending. */
  fileName: string;
}

/** The paper of an invoice as a complete page: the same for the preview, the printer and a PDF. */
export function printedInvoice(db: Database, id: number, choice: InvoicePrintChoice = {}): PrintedPage {
  // Both rows are required: a missing one ends the call with a refusal before anything is built.
  const invoice = getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id });
  const doctor = getDoctorRow(db) ?? refuse('no_doctor');
  // Spread last, the CNS identifiers win over a billing setting of the same name.
  const settings = { ...billingSettings(db), ...getCnsIdentifiers() };
  return {
    html: printable(buildInvoiceDocument(invoice, doctor, listOtherPayers(db), settings, choice)),
    fileName: `Facture_${invoiceNumber(invoice, settings.invoiceNumberFormat, doctor.health_id)}`,
  };
}
