import { z } from 'zod';
import { readInvoiceData } from '#shared/billing/invoice-data.ts';
import { amount, count, day, filled, flag, listOf, record, rowId, whole } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { listBillingHistory } from './history.ts';
import { invoiceChanges } from './invoice-changes.ts';
import { getInvoiceForDocument } from './invoice-document.ts';
import { writeClassicInvoice } from './write-classic.ts';
import { findInvoiceWriteRequest } from './write-once.ts';

/** What every classic invoice is written with. */
const classicInvoice = {
  patient_id: rowId,
  /** The text that `writeClassicData` makes. */
  data: z.string().refine((data) => readInvoiceData(data) !== undefined),
  totalAmount: amount,
  v2: flag.default(true),
  details: z.string().nullable().default(null),
  customInvoiceNumber: z.string().trim().nullable().default(null),
  /** One per invoice, made when its payment is asked for and kept until the write is confirmed. */
  requestKey: filled.nullable().default(null),
  /** 1 for the first choice of payment under the key, 2 for the next. */
  requestAttempt: count(0),
};

const invoiceWrites = {
  /** Nobody has paid yet. */
  'add-facture-classique': operation('POST invoices/classic', {
    input: classicInvoice,
    run: (invoice, call) => writeClassicInvoice(call, invoice),
  }),
  /** The patient pays at the desk, all of it or a part. */
  'add-invoice-as-paid-by-patient': operation('POST invoices/classic-paid-patient', {
    input: { ...classicInvoice, paidByPatient: amount, method: filled, bankAccountId: rowId.nullable() },
    run: ({ paidByPatient, method, bankAccountId, ...invoice }, call) =>
      writeClassicInvoice(call, invoice, { payment: { paidByPatient, method, bankAccountId } }),
  }),
  /** Somebody else owes it: the accident insurance, a payer of the CNS or one of the practice's own list. */
  'add-invoice-as-other-payer': operation('POST invoices/classic-other-payer', {
    input: { ...classicInvoice, payerId: rowId },
    run: ({ payerId, ...invoice }, call) => writeClassicInvoice(call, invoice, { payerId }),
  }),
  /** After an unconfirmed write: the invoice that stands under the key, or null when nothing was written. */
  'find-invoice-write': operation('GET invoices/write-requests/:requestKey', {
    input: { requestKey: filled },
    run: ({ requestKey }, { db }) => findInvoiceWriteRequest(db, requestKey) ?? null,
  }),
};

const place = record({
  estimation_id: rowId.nullable(),
  invoice_preview_id: rowId.nullable(),
  invoice_id: whole.nullable(),
  pid_history_id: rowId.nullable(),
});

const invoiceReads = {
  'get-invoice': operation('GET invoices/:id', {
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    run: ({ id }, { db }) => getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id }),
  }),
  /** One page of the history; `next` of the answer is `after` of the next page. */
  'get-invoices': operation('GET invoices', {
    reads: ['invoices', 'patients'],
    input: {
      filters: listOf(z.object({ id: z.string(), value: z.unknown() })).default([]),
      patientId: rowId.optional(),
      createdFrom: day.optional(),
      createdTo: day.optional(),
      after: place.optional(),
      limit: count(100),
    },
    run: (query, { db }) => listBillingHistory(db, query),
  }),
  'get-invoices-by-patient': operation('GET invoices/patient/:patientId', {
    reads: ['invoices', 'patients'],
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => listBillingHistory(db, { patientId, withData: true, limit: 10_000 }).rows,
  }),
};

export const billingOperations = { ...invoiceWrites, ...invoiceReads, ...invoiceChanges };
