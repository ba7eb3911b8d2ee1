/*
 * Puts the billing part together for the core: its calls, scheduled job, demo data, extensions,
 * hooks and start-up step. Most of the work is done in the imported modules, and this is where
 * they are joined. The `declare module` blocks at the end add billing's names to types that the
 * core owns, so that its events, hooks and refusal codes are checked by the compiler. They exist
 * for types alone and do nothing at run time.
 */
import { onHook } from '../core/data/hooks.ts';
import { sql } from '../core/database.ts';
import { defineFeature } from '../core/feature.ts';
import { invoiceAddressees, type PatientTable, patientTables } from '../patients/patients.ts';
import { historyReaders, patientDocuments } from '../record/record.ts';
import { analysesSource } from '../reference/reference.ts';
import { accountsOperations } from './accounts/accounts-operations.ts';
import { bankOperations } from './bank/bank-operations.ts';
import { startPublishedIndexes, takeOverPublishedIndexes } from './codes/cns-indexes.ts';
import { labAnalysesInUse } from './codes/nomenclature.ts';
import { removePhysiciansCodes } from './codes/own-codes.ts';
import { customInvoiceOperations } from './custom/custom-invoice-operations.ts';
import { seedDemo } from './demo/demo.ts';
import { estimateOperations } from './estimates/estimate-operations.ts';
import { estimateSource } from './estimates/estimates.ts';
import { exchangedInvoices } from './exchange-tables.ts';
import { listBillingHistory, openAmountOf } from './history/find-invoices.ts';
import type { GivenSource } from './invoices/line-sources.ts';
import { previewSource } from './invoices/previews.ts';
import { billingOperations } from './operations.ts';
import { getInvoiceAddressees } from './print/invoice-document.ts';
import { billingDocuments } from './print/patient-documents.ts';
import { queueOperations } from './queue-operations.ts';
import { statementOperations } from './statements/statement-operations.ts';

/**
 * The tables with rows that belong to a patient. Fully deleted invoices are left out by the
 * `where`; the other tables have no such condition.
 */
const tables: PatientTable[] = [
  { table: 'invoices', category: 'invoices', where: sql`fully_deleted_at IS NULL` },
  { table: 'invoices_preview', category: 'other', title: 'Préfacture' },
  { table: 'dent_estimations', category: 'other', title: 'Devis' },
  { table: 'pid_history', category: 'other', title: 'Paiement direct refusé' },
  { table: 'patient_payer_organizations', category: null },
];

/**
 * The names of the calls must differ across the spread objects, since a later one would silently
 * replace an earlier one. The job runs every day at 6:00 and 12:00. `previewSource` and
 * `estimateSource` stand in the list without an `add`, as they were registered where they are
 * defined. `changes` repeats the keys of `Changes` below, so a new event name belongs in both.
 */
export const billing = defineFeature({
  operations: {
    ...billingOperations,
    ...queueOperations,
    ...accountsOperations,
    ...bankOperations,
    ...statementOperations,
    ...estimateOperations,
    ...customInvoiceOperations,
  },
  jobs: [{ name: 'cns-indexes', when: '0 6,12 * * *', run: takeOverPublishedIndexes }],
  demo: { step: 'invoices', weight: 9, seed: seedDemo },
  extensions: [
    ...tables.map(patientTables.add),
    analysesSource.add(labAnalysesInUse),
    invoiceAddressees.add(getInvoiceAddressees),
    previewSource,
    estimateSource,
    ...billingDocuments.map(patientDocuments.add),
    historyReaders.add({
      // Each patient's history is read on its own, with the acts, and all are joined into one list
      // in the order of `patientIds`.
      invoices: (db, patientIds) =>
        patientIds.flatMap((patientId) => listBillingHistory(db, { patientId }, { withActs: true })),
    }),
    ...exchangedInvoices,
  ],
  hooks: [
    removePhysiciansCodes,
    onHook('patient-usage', (db, { patientId, openAmounts }) => {
      // The hook's answer goes into the array that the caller passed in. A returned value would
      // not reach it this way.
      openAmounts.push(openAmountOf(db, patientId));
    }),
  ],
  start: startPublishedIndexes,
  changes: ['invoices', 'codes', 'payers', 'customInvoices'],
});

/**
 * Merges billing's event names into the core's interface, which lets `announce('invoices',
 * doctor)` compile.
 */
declare module '../core/events.ts' {
  // The value is the type of what an event carries. These carry nothing: a listener learns that
  // something changed, not which row.
  interface Changes {
    invoices: undefined;
    /** Invoices to organisations, and their recipients. */
    customInvoices: undefined;
    /** Acts and their prices: own codes, templates, indexes, the official list. */
    codes: undefined;
    /** Other payers, payer organisations and payment methods. */
    payers: undefined;
  }
}

/**
 * The hooks that billing itself offers to other features, each with what its listeners are given.
 */
declare module '../core/data/hooks.ts' {
  // These hooks speak of what is about to happen, so they have to run before the write. The id
  // lists are readonly: a listener may read them but not change which invoices are meant.
  interface Hooks {
    /** Invoices are about to be corrected, deleted or handed to a payer, or as named: paid, or paid directly. */
    'invoices-changing': { invoiceIds: readonly number[]; by?: 'payment' | 'conversion' };
    /** Deleted invoices are about to come back. */
    'invoices-restoring': { invoiceIds: readonly number[] };
    /** A classic invoice is about to be written. The user may have said that it is for another visit. */
    'invoice-adding': { patientId: number; sources: readonly GivenSource[]; isAnotherVisit?: boolean };
  }
}

/**
 * The codes with which billing turns down a call, as in `refuse('estimate_not_found')`. A new one
 * must be added here before it can be used under billing's name.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    billing:
      | 'EMPTY_LABEL'
      | 'RECIPIENT_IN_USE'
      | 'cns_index_invalid'
      | 'code_not_found'
      | 'code_taken'
      | 'estimate_not_found'
      | 'invoice_moved_on'
      | 'invoice_not_found'
      | 'invoice_paid'
      | 'invoice_is_pid'
      | 'invoice_not_pid'
      | 'nothing_to_pay'
      | 'invoice_sent'
      | 'invoice_at_cns'
      | 'invoice_on_statement'
      | 'invoice_changed'
      | 'invoice_without_acts'
      | 'nomenclature_unknown'
      | 'patient_not_found'
      | 'payer_name_taken'
      | 'payer_not_found'
      | 'payment_method_not_found'
      | 'payment_out_of_range'
      | 'period_invalid'
      | 'recipient_not_found'
      | 'request_key_taken'
      | 'source_gone'
      | 'statement_not_found'
      | 'template_not_found'
      | 'visit_billed';
  }
}
