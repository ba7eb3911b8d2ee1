import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { type CnsIdentifiers, printedInvoices } from './printed-invoice.ts';

/** A memoire takes some milliseconds, and a practice may print a month of them. */
export const printTasks = serveTasks({
  invoices: (file: string, ids: number[], cns: CnsIdentifiers, paper: InvoicePaper) =>
    printedInvoices(readingConnection(file), ids, cns, paper),
});
