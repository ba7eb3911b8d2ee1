/*
 * Offers a patient's invoices and estimates as documents of his record. Both kinds filter the same
 * billing history, each by its own id column, and return entries whose PDF is rendered when `open`
 * is called, so listing stays cheap.
 */
import { type PatientDocumentKind, pdfOf } from '../../record/record.ts';
import { listBillingHistory } from '../history/find-invoices.ts';
import { invoiceNumbers } from '../invoices/invoice-number.ts';
import { printedEstimate, printedInvoice } from './on-demand.ts';

const invoices: PatientDocumentKind = {
  kind: 'invoices',
  labelKey: 'historyColumn.invoices',
  list({ db }, patientId) {
    const numberOf = invoiceNumbers(db);
    return listBillingHistory(db, { patientId }).flatMap((row) => {
      const id = row.invoice_id;
      // The history mixes several kinds of row; those without an invoice id, those with a
      // `pid_history_id` and deleted invoices are left out. flatMap drops a row that returns an
      // empty list.
      if (!id || row.pid_history_id || row.invoice_status === 'deleted') return [];
      const number = numberOf({ ...row, invoice_id: id });
      return {
        id,
        date: row.invoice_created_at,
        title: `Facture N° ${number}${row.invoice_type ? ` — ${row.invoice_type}` : ''}`,
        extension: 'pdf',
        // Signed, unlike the default of printedInvoice, which adds no signature unless asked.
        async open() {
          const { fileName, html } = await printedInvoice(db, id, { isSigned: true });
          return pdfOf(fileName, html);
        },
      };
    });
  },
};

const estimates: PatientDocumentKind = {
  kind: 'devis',
  labelKey: 'historyColumn.devis',
  list: ({ db }, patientId) =>
    listBillingHistory(db, { patientId }).flatMap(
      ({ estimation_id: id, invoice_status, invoice_created_at }) => {
        // Rows of the same history that aren't estimates have no `estimation_id`.
        if (!id || invoice_status === 'deleted') return [];
        const open = async () => {
          // The request for authorisation is meant for the CNS, so it goes only if there is nothing else.
          const { fileName, html, documents } = await printedEstimate(db, id, false);
          // The document with the key 'devis' is preferred; `html` is the fallback when the
          // estimate has none.
          return pdfOf(fileName, documents.find(({ key }) => key === 'devis')?.html ?? html);
        };
        return { id, date: invoice_created_at, title: `Devis N° ${id}`, extension: 'pdf', open };
      },
    ),
};

export const billingDocuments = [invoices, estimates];
