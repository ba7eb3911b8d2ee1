/*
 * Turns a stored estimate into printable HTML. The estimate, its act lines, the prices and the
 * practice's details are gathered once in `print`, from which each chosen document makes its own
 * sheets. What is missing or unreadable stops the work before any sheet is made.
 */
import { withOwnCodes } from '#shared/billing/codes/code-tables.ts';
import { chosenDocuments } from '#shared/billing/estimates.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { authorisationRequest, cnsEstimate, patientEstimate } from '#shared/documents/estimate.ts';
import { printable } from '#shared/documents/print.ts';
import { personOf } from '#shared/documents/printed-invoice.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { getCnsIdentifiers, invoiceSignature } from '../../printing/printing.ts';
import { getCnsIndexes } from '../codes/cns-indexes.ts';
import { nomenclatureTables } from '../codes/nomenclature.ts';
import { listOwnCodes } from '../codes/own-codes.ts';
import { getEstimationForDocument } from '../print/invoice-document.ts';

/**
 * The chosen documents of an estimate: together for the preview and the PDF, and one by one for the printer. With
 * `isOnCnsForm`, the patient's estimate is the CNS's form in place of the one that the patient signs.
 */
export function printedEstimate(db: Database, id: number, isOnCnsForm: boolean) {
  const estimate = getEstimationForDocument(db, id) ?? refuse('estimate_not_found');
  const data = readInvoiceData(estimate.invoice_data);
  // Unreadable acts end in an error. Taken as an empty list, they would give a printed estimate
  // without its acts.
  if (!data) throw new Error(`the act lines of estimate ${id} can't be read`);
  // The practice's own codes join the official table, so that acts typed with them can be priced
  // as well.
  const codes = withOwnCodes(nomenclatureTables()['cnsCodesIndexesByCode.json'], listOwnCodes(db));
  const print = {
    estimate,
    lines: data.lines,
    doctor: getDoctorRow(db) ?? refuse('no_doctor'),
    patient: personOf(estimate, 'patient'),
    pricing: { codes, indexes: getCnsIndexes(db) },
    signature: invoiceSignature(db),
    ...getCnsIdentifiers(),
  };
  // The keys are those that `chosenDocuments` returns. `isOnCnsForm` changes the 'devis' alone;
  // the 'demande' stays the same.
  const sheetsOf = { demande: authorisationRequest, devis: isOnCnsForm ? cnsEstimate : patientEstimate };
  const fileName = `Devis_${id}`;
  const documents = chosenDocuments(estimate, data.lines, codes).map((key) => ({
    key,
    title: fileName,
    sheets: sheetsOf[key](print),
  }));
  // The same sheets are rendered twice: all in one page, and one page for each document.
  return {
    fileName,
    html: printable(...documents),
    documents: documents.map((document) => ({ key: document.key, html: printable(document) })),
  };
}
