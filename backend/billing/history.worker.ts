/*
 * Serves the history's heavy reads as tasks: each receives the database as a file name, gets a
 * reading connection for it and passes any further argument on to the query function unchanged.
 */
import { serveTasks } from '../core/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { findInvoices } from './find-invoices.ts';
import { countInvoicesByStatus, listBillingYears } from './history-counts.ts';

/** The history's reads go through all invoices. */
export const historyTasks = serveTasks({
  find: (file: string, search: Parameters<typeof findInvoices>[1]) =>
    findInvoices(readingConnection(file), search),
  counts: (file: string, window: Parameters<typeof countInvoicesByStatus>[1]) =>
    countInvoicesByStatus(readingConnection(file), window),
  years: (file: string) => listBillingYears(readingConnection(file)),
});
