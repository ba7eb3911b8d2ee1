import { invoiceOf } from '../billing/invoices/invoice.ts';
import { readInvoiceData } from '../billing/invoices/invoice-data.ts';
import { invoiceNumber, numberedForCns, transferReference } from '../billing/invoices/invoice-number.ts';
import { AAA_PAYER_ID, invoicePaymentState } from '../billing/payments.ts';
import type { Html } from './html.ts';
import { invoiceTemplateSheet, TEMPLATE_ROWS } from './invoice-template.ts';
import { classicMemoire, directPaymentMemoire } from './memoire.ts';
import { addressLines, formalAddressLines, type PrintedDoctor } from './people.ts';
import { plainDirectPayment, plainInvoice } from './plain-invoice.ts';
import type { PrintedDocument } from './print.ts';
import {
  type InvoicePrint,
  type InvoicePrintChoice,
  type InvoicePrintSettings,
  invoiceAddressee,
  type PrintedInvoice,
  type PrintedPayer,
  personOf,
} from './printed-invoice.ts';

/** The paper of an invoice, the same for the preview, the printer, a PDF and the history. */
export function buildInvoiceDocument(
  row: PrintedInvoice,
  doctor: PrintedDoctor,
  payers: readonly PrintedPayer[],
  settings: InvoicePrintSettings,
  choice: InvoicePrintChoice = {},
): PrintedDocument {
  const invoice = invoiceOf(row);
  const data = readInvoiceData(invoice.data);
  if (!data) throw new Error(`the act lines of invoice ${invoice.id} can't be read`);
  const patient = personOf(row, 'patient');
  const payer = payers.find(({ id }) => id === invoice.other_payer_id)?.address?.trim() ?? '';
  const payerLines = payer.length > 2 ? payer.split(/\r\n?|\n/) : undefined;
  const addressee = invoiceAddressee(row) ?? patient;
  // An invoice that was handed on to another payer no longer speaks of the accident.
  const isOfAccident = invoice.other_payer_id === AAA_PAYER_ID || invoice.payment_method === 'aaa';
  const accident = isOfAccident ? data.accident : undefined;
  const numbered = invoice.v2 ? numberedForCns(row, settings.invoiceNumberFormat) : row;
  const { template, paper = 'invoice' } = choice;
  const isInvoice = paper === 'invoice' || paper === 'copy';
  // An edited layout has a fixed number of rows for classic acts, and must never drop one.
  const fits = !isInvoice || invoice.is_pid || data.lines.length <= TEMPLATE_ROWS;
  const addressOf = invoice.v2 && isInvoice ? addressLines : formalAddressLines;
  const print: InvoicePrint = {
    invoice,
    lines: data.lines,
    accident: accident && { number: accident.incidentNumber, date: accident.incidentDate },
    totalResult: data.totalResult,
    doctor,
    patient,
    receiver: payerLines ?? addressOf(addressee),
    debtor: {
      lines: payerLines ?? formalAddressLines({ ...addressee, title: null }),
      // In a payer's free text, a house number can look like a postal code.
      resident: payerLines ? patient : addressee,
      isPatient: !payerLines && addressee === patient,
    },
    payment: paymentOf(invoice),
    number: invoiceNumber(numbered, settings.invoiceNumberFormat, doctor),
    transferReference: transferReference(numbered, settings.invoiceNumberFormat, doctor),
    settings,
    choice,
  };
  const sheets =
    template && fits ? [invoiceTemplateSheet(template, print)] : sheetsOf[kindOf(invoice)](print);
  return { title: String(patient.matricule ?? ''), sheets };
}

/**
 * One of the CNS's own payers settles a classic invoice as a whole, in the patient's place. Of a deleted one, nothing is
 * left to pay.
 */
function paymentOf(invoice: InvoicePrint['invoice']): InvoicePrint['payment'] {
  const payment = invoicePaymentState(invoice);
  const state = invoice.deleted_at ? { ...payment, aPayer: 0 } : payment;
  const { is_pid, cns_amount, paid_by_cns_at: paidAt } = invoice;
  return !is_pid && cns_amount && paidAt ? { ...state, acquitted: true, paidAt, aPayer: 0 } : state;
}

const sheetsOf = {
  classicMemoire,
  directPaymentMemoire,
  plainInvoice,
  plainDirectPayment,
} satisfies Record<string, (print: InvoicePrint) => Html[]>;

function kindOf({ is_pid, v2 }: InvoicePrint['invoice']): keyof typeof sheetsOf {
  if (v2) return is_pid ? 'directPaymentMemoire' : 'classicMemoire';
  return is_pid ? 'plainDirectPayment' : 'plainInvoice';
}
