import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { type Text, text } from '../data/text.ts';

/** The steps after an unpaid document: two letters, then the request to the court. */
export type ReminderLevel = 1 | 2 | 3;

export const reminderTitles: Record<ReminderLevel, Text> = {
  1: text('healthNet.reminder.first', '1er rappel'),
  2: text('healthNet.reminder.second', '2e rappel'),
  3: text('healthNet.reminder.court', 'Requête au tribunal'),
};

export const reminderPapers = { 1: 'rappel1', 2: 'rappel2', 3: 'tribunal' } as const;

/** The operations that note a step of classic invoices. */
export const invoiceMarks = {
  1: 'mark-invoices-as-rappel1-sent',
  2: 'mark-invoices-as-rappel2-sent',
  3: 'mark-invoices-as-final-sent',
} as const;

/** The step for which a classic invoice is due. */
export const dueLevels: Partial<Record<InvoiceListStatus, ReminderLevel>> = {
  ready_for_rappel1: 1,
  ready_for_rappel2: 2,
  ready_for_final: 3,
};
