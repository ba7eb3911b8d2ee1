import { z } from 'zod';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { type InvoiceHistoryRow, MOST_PRINTED_TOGETHER } from '#shared/billing/invoices/invoice-history.ts';
import { invoicePapers } from '#shared/billing/invoices/reminders.ts';
import { AAA_PAYER_ID } from '#shared/billing/payments.ts';
import { decidePermission } from '#shared/permissions.ts';
import {
  amount,
  count,
  day,
  filled,
  flag,
  listOf,
  oneOf,
  rowId,
  shortText,
  whole,
} from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { askWorker, rawJsonAnswer } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';
import { getCnsIdentifiers } from '../printing/printing.ts';
import { codesOperations } from './codes/codes-operations.ts';
import { getLatestInvoices, topCodes } from './codes/top-codes.ts';
import {
  type FoundInvoices,
  getInvoiceRows,
  invoiceOrders,
  listBillingHistory,
  newestInvoices,
} from './history/find-invoices.ts';
import type { historyTasks } from './history/history.worker.ts';
import { addOrUpdateChildInvoice, updateInvoiceCodes } from './invoices/edit-invoice.ts';
import { invoiceChanges } from './invoices/invoice-changes.ts';
import { actLine, actLines, classicData } from './invoices/invoice-fields.ts';
import { findInvoiceByNumber } from './invoices/invoice-number.ts';
import { sourceFields } from './invoices/line-sources.ts';
import { addInvoicePreview, deleteInvoicePreviews, listPatientInvoicePreviews } from './invoices/previews.ts';
import { writeClassicInvoice } from './invoices/write-classic.ts';
import {
  addPIDInvoice,
  convertInvoiceToPID,
  insertPidHistory,
  pidInvoiceFields,
} from './invoices/write-direct-payment.ts';
import { findInvoiceWriteRequest } from './invoices/write-once.ts';
import { payerOperations } from './payers/payer-operations.ts';
import {
  getInvoiceForDocument,
  getInvoicePreviewForDocument,
  type InvoiceReportRow,
} from './print/invoice-document.ts';
import { printedInvoice } from './print/on-demand.ts';
import type { printTasks } from './print/print.worker.ts';
import { textOperations } from './print/text-operations.ts';
import { settingOperations } from './setting-operations.ts';
import { billingSettingChanges, billingSettings, changeBillingSettings } from './settings.ts';
import { distanceOperations } from './travel/official-distance.ts';

/** An empty key is none. */
const requestKey = z.string().trim().nullable().default(null);
/** An empty day sets no bound. */
const bound = day.or(z.literal('')).optional();

/** What every classic invoice is written with. */
const classicInvoice = {
  patient_id: rowId,
  data: classicData,
  totalAmount: amount,
  /** Printed on the form of the CNS, not as a letter. */
  v2: flag.nullish().transform(Boolean),
  details: z.string().nullable().default(null),
  customInvoiceNumber: z.string().trim().nullable().default(null),
  /** One per invoice, made when its payment is asked for and kept until the write is confirmed. */
  requestKey,
  /** 1 for the first choice of payment under the key, 2 for the next. */
  requestAttempt: count(0).catch(0),
  ...sourceFields,
  latestInvoiceId: whole.nullish(),
  /** The user knows of the patient's direct payment that is running or open: it is for other acts. */
  isAnotherVisit: flag.optional(),
};

const invoiceWrites = {
  /** Nobody has paid yet. */
  'add-facture-classique': operation('POST invoices/classic', {
    needs: 'user',
    input: classicInvoice,
    run: (invoice, call) => writeClassicInvoice(call, invoice),
  }),
  /** The patient pays at the desk, all of it or a part. */
  'add-invoice-as-paid-by-patient': operation('POST invoices/classic-paid-patient', {
    needs: 'user',
    input: {
      ...classicInvoice,
      paidByPatient: amount,
      method: filled,
      bankAccountId: rowId.nullable().default(null),
    },
    run: ({ paidByPatient, method, bankAccountId, ...invoice }, call) =>
      writeClassicInvoice(call, invoice, { payment: { paidByPatient, method, bankAccountId } }),
  }),
  /** Somebody else owes it: the accident insurance, a payer of the CNS or one of the practice's own list. */
  'add-invoice-as-other-payer': operation('POST invoices/classic-other-payer', {
    needs: 'user',
    input: { ...classicInvoice, payerId: rowId },
    run: ({ payerId, ...invoice }, call) => writeClassicInvoice(call, invoice, { payerId }),
  }),
  'add-invoice-as-aaa': operation('POST invoices/classic-aaa', {
    needs: 'user',
    input: classicInvoice,
    run: (invoice, call) => writeClassicInvoice(call, invoice, { payerId: AAA_PAYER_ID }),
  }),
  /** Records a payment that the CNS has validated. The screens do both at once, with `write-direct-payment`. */
  'add-facture-pid': operation('POST invoices/pid', {
    needs: 'user',
    input: { ...pidInvoiceFields, requestKey },
    run: (invoice, call) => ({ invoiceId: addPIDInvoice(call, invoice) }),
  }),
  'convert-invoice-to-pid': operation('PUT invoices/:id/convert-to-pid', {
    needs: 'user',
    input: { ...pidInvoiceFields, patient_id: rowId.optional(), id: rowId, requestKey },
    run: ({ id, ...invoice }, call) => ({ invoiceId: convertInvoiceToPID(call, id, invoice) }),
  }),
  'add-pid-history': operation('POST pid-history', {
    needs: 'user',
    once: true,
    input: {
      patient_id: rowId,
      pid_id: filled,
      data: classicData,
      patient_amount: amount,
      cns_amount: amount,
    },
    run: (attempt, call) => call.once(() => ({ id: insertPidHistory(call, attempt) })),
  }),
  /** Corrects the act lines of an invoice that hasn't been sent. */
  'update-invoice-codes': operation('PUT invoices/:invoiceId/codes', {
    needs: 'user',
    input: { invoiceId: rowId, codes: actLines, before: z.string().optional() },
    run: ({ invoiceId, codes, before }, call) => {
      updateInvoiceCodes(call, invoiceId, codes, before);
      return { success: true };
    },
  }),
  /** One more act as an invoice of its own beside its parent. */
  'add-or-update-child-invoice': operation('POST invoices/child', {
    needs: 'user',
    input: {
      childInvoiceId: rowId.nullable().default(null),
      parentInvoiceId: rowId,
      data: actLine,
      requestKey,
    },
    run: (child, call) => addOrUpdateChildInvoice(call, child),
  }),
  /** Returns the invoice that has this number already, if any. */
  'find-invoice-by-number': operation('GET invoices/by-number', {
    needs: 'user',
    reads: 'invoices',
    input: { number: shortText.trim() },
    run: ({ number }, { db }) => findInvoiceByNumber(db, number) ?? null,
  }),
  /** After an unconfirmed write: returns the invoice under the key, or null if nothing was written. */
  'find-invoice-write': operation('GET invoices/write-requests/:requestKey', {
    needs: 'user',
    input: { requestKey: filled },
    run: ({ requestKey }, { db }) => findInvoiceWriteRequest(db, requestKey) ?? null,
  }),
};

/** The filters of the invoice list. */
const historyFilters = {
  filters: listOf(z.object({ id: z.string(), value: z.unknown() })).default([]),
  patientId: rowId.optional(),
  createdFrom: bound,
  createdTo: bound,
};

const history = askWorker<typeof historyTasks>('billing-history');
/**
 * Separate worker threads, so that a first page never waits behind a whole list, and neither waits behind a full
 * export.
 */
const firstPages = askWorker<typeof historyTasks>('billing-history');
const allRows = askWorker<typeof historyTasks>('billing-history');
const papers = askWorker<typeof printTasks>('billing-print');

const paper = oneOf(...invoicePapers).default('invoice');

const invoiceReads = {
  'get-invoice': operation('GET invoices/:id', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    run: ({ id }, { db }) => getInvoiceForDocument(db, id) ?? refuse('invoice_not_found', { invoiceId: id }),
  }),
  /** The complete page, to be shown, printed or made into a PDF. */
  'get-printed-invoice': operation('GET invoices/:id/printed', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors', 'payers', 'settings', 'documentTemplates'],
    input: { id: rowId, externalDocumentId: filled.optional(), paper },
    run: ({ id, ...choice }, { db }) => printedInvoice(db, id, { ...choice, isSigned: true }),
  }),
  /** What is billed most often, to be offered while an invoice is entered. */
  'get-top-codes': operation('GET invoices/top-codes', {
    needs: 'user',
    reads: ['invoices', 'settings'],
    run: (_, { db }) => topCodes(db),
  }),
  'get-last-invoices': operation('GET invoices/latest', {
    needs: 'user',
    reads: 'invoices',
    run: (_, { db }) => getLatestInvoices(db),
  }),
  'get-last-invoice-id': operation('GET invoices/last-id', {
    needs: 'user',
    reads: 'invoices',
    run: (_, { db }) => db.value<number | null>`SELECT max(id) FROM invoices` ?? 0,
  }),
  'get-first-pid-invoice': firstInvoice('pid'),
  'get-first-classic-invoice': firstInvoice('classic'),
  /** Several invoices as one page, in the order of the ids. */
  'get-printed-invoices': operation('GET invoices/printed', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors', 'payers', 'settings', 'documentTemplates'],
    input: { ids: listOf(rowId).refine((ids) => ids.length <= MOST_PRINTED_TOGETHER), paper },
    seconds: 60,
    run: ({ ids, paper }, { db }) => papers.invoices(db.file, ids, getCnsIdentifiers(), paper),
  }),
  /** Returns the whole list as keys, with its sums. `get-invoice-rows` returns the visible rows. */
  'get-invoices': operation('GET invoices/keys', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: {
      ...historyFilters,
      order: oneOf(...invoiceOrders).default('date'),
      descending: flag.default(true),
    },
    run: async (search, { db }) => rawJsonAnswer<FoundInvoices>(await history.find(db.file, search)),
  }),
  /** Returns every matching row, without act lines. It is for calculations, not for a screen's list. */
  'list-invoices': operation('GET invoices', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: historyFilters,
    seconds: 120,
    run: async (query, { db }) => rawJsonAnswer<InvoiceHistoryRow[]>(await allRows.list(db.file, query)),
  }),
  'get-invoices-reports': operation('GET invoices/reports', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors'],
    seconds: 120,
    run: async (_, { db }) => rawJsonAnswer<InvoiceReportRow[]>(await allRows.reports(db.file)),
  }),
  /** The first page of a list. A filter that matches few rows scans all invoices. */
  'get-newest-invoices': operation('GET invoices/newest', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: historyFilters,
    run: (query, { db }) => {
      const { filters, ...others } = query;
      const isFiltered = filters.length > 0 || Object.values(others).some(Boolean);
      return isFiltered ? firstPages.newest(db.file, query) : newestInvoices(db);
    },
  }),
  'get-invoice-rows': operation('GET invoices/rows', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: { keys: listOf(z.union([z.number().int(), z.string()])) },
    run: ({ keys }, { db }) => getInvoiceRows(db, keys),
  }),
  /** The counts by status. The date range applies only to paid invoices. */
  'get-invoices-count': operation('GET invoices/count', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: { paidSince: bound, paidUntil: bound, daysOf: oneOf('created', 'paid').optional() },
    run: (window, { db }) => history.counts(db.file, window),
  }),
  'get-invoices-years': operation('GET invoices/years', {
    needs: 'user',
    reads: 'invoices',
    run: (_, { db }) => history.years(db.file),
  }),
  'get-invoices-by-patient': operation('GET invoices/patient/:patientId', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => listBillingHistory(db, { patientId }, { withActs: true }),
  }),
};

const previews = {
  'get-invoice-preview': operation('GET invoices-preview/:id', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    run: ({ id }, { db }) => getInvoicePreviewForDocument(db, id) ?? refuse('invoice_not_found'),
  }),
  'get-invoice-previews-by-patient': operation('GET invoices-preview/patient/:patientId', {
    needs: 'user',
    reads: 'invoices',
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => listPatientInvoicePreviews(db, patientId),
  }),
  'add-invoice-preview': operation('POST invoices-preview', {
    needs: 'user',
    once: true,
    input: {
      patientId: rowId,
      codesCNS: actLines,
      totalAmount: amount,
    },
    run: (preview, call) => call.once(() => ({ invoiceId: addInvoicePreview(call, preview) })),
  }),
  'delete-invoice-preview': operation('DELETE invoices-preview/ids', {
    needs: 'user',
    input: { ids: listOf(rowId) },
    run: ({ ids }, call) => deleteInvoicePreviews(call, ids),
  }),
};

const settings = {
  /** All choices for invoices at once: number format, surcharge, what the screens show. */
  'get-billing-settings': operation('GET settings/billing', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => billingSettings(db),
  }),
  'set-top-cns-codes-limit': operation('PUT settings/top-cns-codes-limit', {
    needs: 'settings.access',
    input: { value: z.number().int().min(0).max(50) },
    run: ({ value }, call) => changeBillingSettings(call, { topCodesLimit: String(value) }),
  }),
  'change-billing-settings': operation('PUT settings/billing', {
    needs: 'user',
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
  ...distanceOperations,
  ...textOperations,
  ...settingOperations,
  ...settings,
};

function firstInvoice(kind: 'pid' | 'classic') {
  return operation(`GET invoices/first-${kind}`, {
    needs: 'user',
    reads: 'invoices',
    run: (_, { db }) =>
      db.get<Invoice>`SELECT * FROM invoices WHERE is_pid = ${kind === 'pid'} ORDER BY id LIMIT 1` ?? null,
  });
}
