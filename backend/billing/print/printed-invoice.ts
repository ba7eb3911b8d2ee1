import { printedNumber } from '#shared/billing/invoices/invoice-number.ts';
import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import { buildInvoiceDocument } from '#shared/documents/invoice-document.ts';
import { printable } from '#shared/documents/print.ts';
import type { InvoicePrintChoice } from '#shared/documents/printed-invoice.ts';
import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { templateInUse } from '../../documents/documents.ts';
import { getCnsIdentifiers, invoiceSignature } from '../../printing/printing.ts';
import { listOtherPayers } from '../payers/payers.ts';
import { billingSettings } from '../settings.ts';
import {
  addressInvoice,
  getInvoiceForDocument,
  type InvoiceDocumentRow,
  type UnstoredInvoice,
} from './invoice-document.ts';

export interface PrintedPage {
  html: string;
  /** The PDF's file name, without the extension. */
  fileName: string;
}

export interface Choice extends InvoicePrintChoice {
  /** Adds the signature, if the doctor has it on invoices. What is deposited with the CNS goes without. */
  isSigned?: boolean;
}

/** This software's identifiers at the CNS. A worker gets them from the main thread. */
export type CnsIdentifiers = ReturnType<typeof getCnsIdentifiers>;

/** The paper of an invoice as a complete page: the same for the preview, the printer and a PDF. */
export const printedInvoice = (db: Database, id: number, choice?: Choice): PrintedPage =>
  pageOf(db, requireInvoice(db, id), choice);

/** A reminder or the request to the court for a fee note that isn't among the invoices. */
export const printedReminder = (db: Database, invoice: UnstoredInvoice, paper: InvoicePaper): PrintedPage =>
  pageOf(db, addressInvoice(db, invoice) ?? refuse('patient_not_found'), { paper, isSigned: true });

function pageOf(db: Database, invoice: InvoiceDocumentRow, choice?: Choice): PrintedPage {
  const { document, number } = documentOf(db, invoice, getCnsIdentifiers(), choice);
  return { html: printable(document), fileName: `${fileNames[choice?.paper ?? 'invoice']}_${number}` };
}

const requireInvoice = (db: Database, id: number) =>
  getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id });

/** The papers of several invoices one after the other, to be printed in one go. */
export const printedInvoices = (
  db: Database,
  ids: readonly number[],
  cns: CnsIdentifiers,
  paper?: InvoicePaper,
): string =>
  printable(
    ...ids.map((id) => documentOf(db, requireInvoice(db, id), cns, { isSigned: true, paper }).document),
  );

function documentOf(
  db: Database,
  invoice: InvoiceDocumentRow,
  cns: CnsIdentifiers,
  { isSigned, ...choice }: Choice = {},
) {
  const doctor = getDoctorRow(db) ?? refuse('no_doctor');
  const settings = {
    ...billingSettings(db),
    ...cns,
    signature: isSigned ? invoiceSignature(db) : null,
    isHealthNet: isHealthNetDoctor(doctor),
  };
  const child =
    invoice.invoice_child_id && !invoice.invoice_deleted_at && choice.paper !== 'dental'
      ? getInvoiceForDocument(db, invoice.invoice_child_id)
      : undefined;
  return {
    document: buildInvoiceDocument(invoice, doctor, listOtherPayers(db), settings, {
      ...choice,
      child,
      template: templateOf(db, invoice, choice.paper),
    }),
    number: printedNumber(invoice, settings.invoiceNumberFormat, doctor),
  };
}

const fileNames: Record<InvoicePaper, string> = {
  invoice: 'Facture',
  copy: 'Copie',
  dental: 'Memoire_dentaire',
  rappel1: 'Rappel_1',
  rappel2: 'Rappel_2',
  tribunal: 'Mise_en_demeure',
};

/** Letters always come from their stored template. A plain invoice does only once the practice has edited its own. */
function templateOf(
  db: Database,
  invoice: InvoiceDocumentRow,
  paper: InvoicePaper = 'invoice',
): string | undefined {
  if (paper === 'copy' || (paper === 'invoice' && (invoice.invoice_v2 || invoice.invoice_deleted_at))) return;
  if (paper !== 'invoice')
    return templateInUse(db, paper === 'dental' ? 'devis-prothèse-dentaire' : paper).html;
  const { html, isEdited } = templateInUse(db, invoice.invoice_is_pid ? 'facture-pid' : 'facture-classique');
  return isEdited ? html : undefined;
}
