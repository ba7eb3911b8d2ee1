import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import type { Database } from '../../core/database.ts';
import type { UnstoredInvoice } from './invoice-document.ts';
import type { Choice, PrintedPage } from './printed-invoice.ts';

// The pages need the 2D code library and the HTML sanitiser, which are too large to load at start-up.

export const printedInvoice = async (db: Database, id: number, choice?: Choice): Promise<PrintedPage> =>
  (await import('./printed-invoice.ts')).printedInvoice(db, id, choice);

export const printedReminder = async (
  db: Database,
  invoice: UnstoredInvoice,
  paper: InvoicePaper,
): Promise<PrintedPage> => (await import('./printed-invoice.ts')).printedReminder(db, invoice, paper);

export const printedEstimate = async (db: Database, id: number, isOnCnsForm: boolean) =>
  (await import('../estimates/printed-estimate.ts')).printedEstimate(db, id, isOnCnsForm);
