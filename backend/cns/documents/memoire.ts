/*
 * Collects from the database what a deposit states about one invoice and returns it as a single
 * plain object. readMemoire loads the invoice, the doctor and the billing settings, refuses or
 * throws when one it needs is missing or unreadable, and derives numbers, payment state and
 * transfer text from them. medicalDetails then sorts the optional typed details: a value that fits
 * its field goes there, and the rest becomes labelled free text.
 */
import { invoiceOf } from '#shared/billing/invoices/invoice.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { invoiceNumber, numberedForCns, transferReference } from '#shared/billing/invoices/invoice-number.ts';
import { invoicePaymentState } from '#shared/billing/payments.ts';
import { parseDateInput, printedDay } from '#shared/dates.ts';
import { fill } from '#shared/documents/fill.ts';
import { usualTransferRequest } from '#shared/documents/invoice-texts.ts';
import { joined } from '#shared/documents/people.ts';
import { invoiceAddressee, personOf } from '#shared/documents/printed-invoice.ts';
import { plainLines, richText } from '#shared/documents/rich-text.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { billingSettings, getInvoiceForDocument } from '../../billing/billing.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';

export type Memoire = ReturnType<typeof readMemoire>;

/** All that a deposit says about one classic invoice. */
export function readMemoire(db: Database, invoiceId: number) {
  const row = getInvoiceForDocument(db, invoiceId) ?? refuse('invoice_not_found', { invoiceId });
  const doctor = getDoctorRow(db) ?? refuse('no_doctor');
  const { invoiceNumberFormat, bankDetailsAlert } = billingSettings(db);
  const numbered = numberedForCns(row, invoiceNumberFormat);
  const invoice = invoiceOf(row);
  const data = readInvoiceData(invoice.data);
  if (!data) throw new Error(`the act lines of invoice ${invoiceId} can't be read`);
  const patient = personOf(row, 'patient');
  const payment = invoicePaymentState(invoice);
  const values = { matricule: patient.matricule, date: printedDay(invoice.created_at) };
  // Placeholders are filled while the text is still rich text, and the result is flattened
  // afterwards: `<p>LU00 &amp; {matricule}</p>` becomes `LU00 & 1985031512345`.
  const bankDetails = plainLines(fill(richText(doctor.bank_details), values));
  // A doctor without an alert text of their own gets the usual request, since an empty string
  // falls through `||`.
  const request = plainLines(richText(bankDetailsAlert)) || usualTransferRequest;
  const reference = `Prière de rappeler la référence ci-après sur l'ordre de virement : ${transferReference(numbered, null, doctor)}`;
  // `matricule` stays empty unless the patient is insured with the CNS and isn't marked
  // `no_matricule`. An acquitted invoice has no transfer text at all. Without bank details the
  // request to pay is left out too, but the reference remains.
  return {
    invoice,
    doctor,
    patient,
    payment,
    bankDetails,
    lines: data.lines,
    recipient: invoiceAddressee(row) ?? patient,
    matricule: patient.insurance === 'CNS' && !patient.no_matricule ? String(patient.matricule ?? '') : '',
    number: invoiceNumber(numbered, null, doctor),
    details: medicalDetails(invoice.details),
    transferText: payment.acquitted ? '' : joined('\n', bankDetails && request, bankDetails, reference),
  };
}

/** What doesn't fit the CNS's own fields goes into the free text. */
function medicalDetails(json: string | null) {
  const typed = (name: string) => String(asObject(parseJson(json))[name] ?? '').trim();
  const free = [typed('justification')];
  // `read` answers with a falsy value when the text doesn't fit. `Dr Thill` isn't eight digits, so
  // the prescriber field becomes '' and the free text gains `Méd. prescripteur : Dr Thill`. An
  // empty detail adds nothing.
  const take = (name: string, label: string, read: (text: string) => string | false | null) => {
    const value = read(typed(name));
    if (typed(name) && !value) free.push(`${label} : ${typed(name)}`);
    return value || '';
  };
  // Properties are evaluated in order, and each `take` may still push to `free`. `medicalText`
  // therefore has to stay last, or rejected values would be lost.
  return {
    identifiantPrescripteur: take(
      'medecin_prescripteur',
      'Méd. prescripteur',
      (text) => /^\d{8}$/.test(text) && text,
    ),
    dateOrdonnance: take('date_ordonnance', 'Date ordonnance', parseDateInput),
    numeroOrdonnance: take('numero_ordonnance', 'N° d’ordonnance', (text) => text.length <= 10 && text),
    numeroAutorisation: take('numero_titre', 'N° du titre', (text) => text.length <= 15 && text),
    medicalText: joined(' — ', ...free).replace(/\s+/g, ' '),
  };
}
