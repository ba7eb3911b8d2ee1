import { z } from 'zod';
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import { isObject, readInvoiceData } from '#shared/billing/invoice-data.ts';
import { MOST_PRINTED_TOGETHER } from '#shared/billing/invoice-history.ts';
import { decidePermission } from '#shared/permissions.ts';
import { amount, count, day, filled, flag, listOf, oneOf, rowId } from '../core/fields.ts';
import { getCnsIdentifiers } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { askWorker } from '../core/worker.ts';
import { codesOperations } from './codes-operations.ts';
import { addOrUpdateChildInvoice, updateInvoiceCodes } from './edit-invoice.ts';
import { getInvoiceRows, getInvoicesOfPatient, invoiceOrders, newestInvoices } from './find-invoices.ts';
import type { historyTasks } from './history.worker.ts';
import { invoiceChanges } from './invoice-changes.ts';
import { getInvoiceForDocument, getInvoicePreviewForDocument } from './invoice-document.ts';
import { payerOperations } from './payer-operations.ts';
import { addInvoicePreview, deleteInvoicePreviews } from './previews.ts';
import type { printTasks } from './print.worker.ts';
import { printedInvoice } from './printed-invoice.ts';
import { billingSettingChanges, billingSettings, changeBillingSettings } from './settings.ts';
import { topCodes } from './top-codes.ts';
import { writeClassicInvoice } from './write-classic.ts';
import { findInvoiceWriteRequest } from './write-once.ts';

/** A line as `blankCodeLine` makes it; what it lacks counts as empty. */
const actLine = z
  .custom<Partial<CnsCodeLine>>(isObject)
  .transform((line) => ({ ...blankCodeLine(), ...line }));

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
  /** Corrects the act lines of an invoice that hasn't been sent. */
  'update-invoice-codes': operation('PUT invoices/:invoiceId/codes', {
    input: { invoiceId: rowId, codes: listOf(actLine), before: z.string().optional() },
    run: ({ invoiceId, codes, before }, call) => updateInvoiceCodes(call, invoiceId, codes, before),
  }),
  /** One more act as an invoice of its own beside its parent. */
  'add-or-update-child-invoice': operation('POST invoices/child', {
    input: {
      childInvoiceId: rowId.nullable().default(null),
      parentInvoiceId: rowId,
      data: actLine,
      requestKey: filled.nullable().default(null),
    },
    run: (child, call) => addOrUpdateChildInvoice(call, child),
  }),
  /** After an unconfirmed write: the invoice that stands under the key, or null when nothing was written. */
  'find-invoice-write': operation('GET invoices/write-requests/:requestKey', {
    input: { requestKey: filled },
    run: ({ requestKey }, { db }) => findInvoiceWriteRequest(db, requestKey) ?? null,
  }),
};

/** What the list of invoices can be asked for. */
const historyFilters = {
  filters: listOf(z.object({ id: z.string(), value: z.unknown() })).default([]),
  patientId: rowId.optional(),
  createdFrom: day.optional(),
  createdTo: day.optional(),
};

const history = askWorker<typeof historyTasks>('billing-history');
const papers = askWorker<typeof printTasks>('billing-print');

const invoiceReads = {
  'get-invoice': operation('GET invoices/:id', {
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    run: ({ id }, { db }) => getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id }),
  }),
  /** The complete page, to be shown, printed or made into a PDF. */
  'get-printed-invoice': operation('GET invoices/:id/printed', {
    reads: ['invoices', 'patients', 'doctors', 'payers', 'settings'],
    input: { id: rowId, externalDocumentId: filled.optional() },
    run: ({ id, ...choice }, { db }) => printedInvoice(db, id, choice),
  }),
  /** What is billed most often, to be offered while an invoice is entered. */
  'get-top-codes': operation('GET invoices/top-codes', {
    reads: ['invoices', 'settings'],
    run: (_, { db }) => topCodes(db),
  }),
  /** Several of them on one page, in the order of the ids. */
  'get-printed-invoices': operation('GET invoices/printed', {
    reads: ['invoices', 'patients', 'doctors', 'payers', 'settings'],
    input: { ids: listOf(rowId).refine((ids) => ids.length <= MOST_PRINTED_TOGETHER) },
    seconds: 60,
    run: ({ ids }, { db }) => papers.invoices(db.file, ids, getCnsIdentifiers()),
  }),
  /** The whole list as keys, with its sums; `get-invoice-rows` gives the rows in sight. */
  'get-invoices': operation('GET invoices', {
    reads: ['invoices', 'patients'],
    input: {
      ...historyFilters,
      order: oneOf(...invoiceOrders).default('date'),
      descending: flag.default(true),
    },
    run: (search, { db }) => history.find(db.file, search),
  }),
  /** With which an opened list begins. */
  'get-newest-invoices': operation('GET invoices/newest', {
    reads: ['invoices', 'patients'],
    run: (_, { db }) => newestInvoices(db),
  }),
  'get-invoice-rows': operation('GET invoices/rows', {
    reads: ['invoices', 'patients'],
    input: { keys: listOf(z.union([z.number().int(), z.string()])) },
    run: ({ keys }, { db }) => getInvoiceRows(db, keys),
  }),
  /** How many stand where; only paid ones are counted within days. */
  'get-invoices-count': operation('GET invoices/count', {
    reads: ['invoices', 'patients'],
    input: { paidSince: day.optional(), paidUntil: day.optional() },
    run: (window, { db }) => history.counts(db.file, window),
  }),
  'get-invoices-years': operation('GET invoices/years', {
    reads: 'invoices',
    run: (_, { db }) => history.years(db.file),
  }),
  'get-invoices-by-patient': operation('GET invoices/patient/:patientId', {
    reads: ['invoices', 'patients'],
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => getInvoicesOfPatient(db, patientId),
  }),
};

const previews = {
  'get-invoice-preview': operation('GET invoices-preview/:id', {
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    run: ({ id }, { db }) => getInvoicePreviewForDocument(db, id) ?? refuse('invoice_not_found'),
  }),
  'add-invoice-preview': operation('POST invoices-preview', {
    input: { patientId: rowId, codesCNS: listOf(actLine), totalAmount: amount },
    run: (preview, call) => addInvoicePreview(call, preview),
  }),
  'delete-invoice-preview': operation('DELETE invoices-preview/ids', {
    input: { ids: listOf(rowId) },
    run: ({ ids }, call) => deleteInvoicePreviews(call, ids),
  }),
};

const settings = {
  /** All choices for invoices at once: number format, surcharge, what the screens show. */
  'get-billing-settings': operation('GET settings/billing', {
    reads: 'settings',
    run: (_, { db }) => billingSettings(db),
  }),
  'change-billing-settings': operation('PUT settings/billing', {
    input: billingSettingChanges,
    run: (changes, call) => {
      // Whoever enters invoices chooses there what he sees of an act.
      const { showCodeDetails, ...ofPractice } = changes;
      const isAllowed = !Object.keys(ofPractice).length || decidePermission('settings.access', call.user);
      if (!isAllowed) refuse('permission_denied');
      changeBillingSettings(call, changes);
    },
  }),
};

export const billingOperations = {
  ...invoiceWrites,
  ...invoiceReads,
  ...invoiceChanges,
  ...previews,
  ...payerOperations,
  ...codesOperations,
  ...settings,
};
