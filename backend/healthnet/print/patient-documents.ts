/*
 * Adds two kinds to a patient's document list: memos, and invoices under a second name. Listing
 * the memos reads only their rows; the HTML is made and turned into a PDF when one is opened. The
 * second kind borrows the list of the 'invoices' kind and marks each entry with it through
 * printedWith.
 */
import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { sql } from '../../core/database.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { findDocumentKind, type PatientDocumentKind, pdfOf } from '../../record/record.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { printedMemo } from './on-demand.ts';

const memos: PatientDocumentKind = {
  kind: 'cnsMemo',
  labelKey: 'mail.kinds.cnsMemo',
  list: ({ db }, patientId) =>
    queryCnsMemos(db, sql`memo.patient_id = ${patientId}`).map(({ id, number, date }) => ({
      id,
      date,
      title: `Mémoire d'honoraires N° ${number}`,
      extension: 'pdf',
      async open() {
        const { fileName, html } = await printedMemo(db, id);
        return pdfOf(fileName, html);
      },
    })),
};

/** Other programs name a dietitian's own invoices so. They are among the invoices already. */
const privateInvoices: PatientDocumentKind = {
  kind: 'dietFacture',
  labelKey: 'historyColumn.invoices',
  list(here, patientId) {
    const doctor = getDoctorRow(here.db);
    // Without a doctor row, or if the check on it fails, the list is empty and nothing is thrown.
    const invoices = doctor && isHealthNetDoctor(doctor) ? findDocumentKind('invoices') : undefined;
    return invoices?.list(here, patientId).map((each) => ({ ...each, printedWith: 'invoices' })) ?? [];
  },
};

export const healthNetDocuments = [memos, privateInvoices];
