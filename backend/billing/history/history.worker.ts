/*
 * Serves the slow reads of the billing history as tasks of a worker. A task receives the database
 * file rather than an open database, gets its own reading connection for it, and hands the query
 * on to the ordinary functions.
 */
import { encodeJson, serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { listInvoicesForReports } from '../print/invoice-document.ts';
import { findInvoices, listBillingHistory, newestInvoices } from './find-invoices.ts';
import { countInvoicesByStatus, listBillingYears } from './history-counts.ts';
import type { HistoryQuery } from './history-filter.ts';

/** Runs in a worker, because these reads scan all invoices. */
export const historyTasks = serveTasks({
  find: (file: string, search: Parameters<typeof findInvoices>[1]) =>
    encodeJson(findInvoices(readingConnection(file), search)),
  // Keys, counts and years return as plain values, whereas find, list and reports return what
  // encodeJson makes of them.
  newest: (file: string, query: HistoryQuery) => newestInvoices(readingConnection(file), query),
  list: (file: string, query: HistoryQuery) => encodeJson(listBillingHistory(readingConnection(file), query)),
  reports: (file: string) => encodeJson(listInvoicesForReports(readingConnection(file))),
  counts: (file: string, window: Parameters<typeof countInvoicesByStatus>[1]) =>
    countInvoicesByStatus(readingConnection(file), window),
  years: (file: string) => listBillingYears(readingConnection(file)),
});
