import { buildInvoiceDocument } from '#shared/documents/invoice-document.ts';
import type { PrintedDoctor } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import type { InvoicePrintChoice } from '#shared/documents/printed-invoice.ts';
import { getCnsIdentifiers } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import type { Database } from '../db/database.ts';
import { currentDoctorId } from './bank-accounts.ts';
import { getInvoiceForDocument } from './invoice-document.ts';
import { listOtherPayers } from './payers.ts';
import { billingSettings } from './settings.ts';

/** The paper of an invoice as a complete page: the same for the preview, the printer and a PDF. */
export function printedInvoice(db: Database, id: number, choice: InvoicePrintChoice = {}): string {
  const invoice = getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id });
  const doctor = db.get<PrintedDoctor>`SELECT * FROM doctors WHERE id = ${currentDoctorId(db)}` ?? {};
  const settings = { ...billingSettings(db), ...getCnsIdentifiers() };
  return printable(buildInvoiceDocument(invoice, doctor, listOtherPayers(db), settings, choice));
}
