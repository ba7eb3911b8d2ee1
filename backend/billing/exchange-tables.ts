/*
 * Declares how each billing table takes part in the data exchange: its category, the columns that
 * hold ids of other tables, and its natural key where it has one. Tables that stay out are named
 * too, grouped under a word for the reason. The list does nothing by itself until the billing
 * feature hands it over among its extensions.
 */
import type { Extension } from '#shared/extension-point.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';

/**
 * A column that holds another row's id is named with the table it points to, which may be the same
 * one, as with `parent_id`. A column with a JSON list of ids, such as [12, 15] in
 * `converted_to_invoice_id`, goes under `jsonRefList` instead; that one is marked `grows`, as each
 * further invoice made from an estimate adds its id. Whoever adds such a column to a table should
 * add it here too.
 */
export const exchangedInvoices: Extension[] = [
  exchangeTables.add({
    table: 'invoices',
    category: 'invoices',
    refs: { parent_id: 'invoices', other_payer_id: 'other_payers', cns_releve_id: 'cns_releves' },
    steps: ['mail_at', 'rappel1_at', 'rappel2_at', 'tribunal_at', 'econnector_response'],
    printedIds: 'invoices',
  }),
  exchangeTables.add({
    table: 'pid_history',
    category: 'invoices',
    refs: { invoice_id: 'invoices' },
    zeroRefs: ['invoice_id'],
  }),
  exchangeTables.add({
    table: 'dent_estimations',
    category: 'invoices',
    jsonRefList: { column: 'converted_to_invoice_id', table: 'invoices', grows: true },
    printedIds: 'dent_estimations',
  }),
  exchangeTables.add({ table: 'custom_invoices', category: 'invoices' }),
  exchangeTables.add({
    table: 'custom_invoice_recipients',
    category: 'invoices',
    naturalKey: ['name', 'address'],
  }),
  exchangeTables.add({
    table: 'cns_releves',
    category: 'invoices',
    jsonRefList: { column: 'other_payer_ids', table: 'other_payers' },
    naturalKey: ['type', 'created_at'],
    printedIds: 'cns statements',
    keepsRows: true,
  }),
  exchangeTables.add({ table: 'other_payers', category: 'settings', naturalKey: ['short_name'] }),
  exchangeTables.add({ table: 'payer_organizations', category: 'patients', naturalKey: ['name', 'address'] }),
  exchangeTables.add({
    table: 'patient_payer_organizations',
    category: 'patients',
    refs: { organization_id: 'payer_organizations' },
    followParent: 'patient_id',
    naturalKey: ['patient_id', 'organization_id'],
  }),
  exchangeTables.add({
    table: 'cns_codes',
    category: 'settings',
    stampColumns: ['changed_at', 'added_at'],
    // Each new database gives its first codes its own date.
    skipColumns: ['changed_at', 'added_at'],
    naturalKey: ['code'],
  }),
  exchangeTables.add({ table: 'cns_codes_templates', category: 'settings', naturalKey: ['name'] }),
  // The sources of an invoice's lines name it themselves. A pre-invoice is billed where it was written.
  ...leaveOut('copies', 'invoice_sources', 'cns_indexes', 'cns_index_history'),
  ...leaveOut('practice', 'invoices_preview', 'bank_invoices', 'settings_interface_payment_methods'),
  ...leaveOut('traffic', 'invoice_write_requests'),
];
