import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';

export interface InvoiceEmailProps {
  invoiceIds: number[];
  /** How many selected rows aren't invoices. */
  ignoredCount: number;
  /** Called once when a run of sends has ended. */
  onFinished(): void;
  onClose(): void;
}

/** The dialog that mails the history's selected invoices and reminders. */
export const invoiceEmailDialog = extensionPoint<Slot<InvoiceEmailProps>>();

/** Stands beside the status of an invoice that was mailed. */
export const invoiceEmailMark = extensionPoint<Slot<{ row: InvoiceHistoryRow }>>();
