import { addDays, utcMoment } from '../dates.ts';
import type { Invoice } from './invoice.ts';

export type InvoiceStatus =
  | 'paid'
  | 'pid_not_checked'
  | 'pid_patient_due'
  | 'invoice_not_sent'
  | 'invoice_sent'
  | 'ready_for_rappel1'
  | 'rappel1_sent'
  | 'ready_for_rappel2'
  | 'rappel2_sent'
  | 'ready_for_final'
  | 'tribunal_sent'
  | 'deleted';

export type EstimationStatus = 'Devis' | 'estimation_sent' | 'estimation_converted' | 'deleted';

/** Whatever the billing history lists: invoices, estimates, previews and failed direct payments. */
export type InvoiceListStatus = InvoiceStatus | EstimationStatus | 'Prefacture' | 'pid_failed';

/** Days after which a sent invoice or reminder calls for the next one. */
const REMINDER_DAYS = 30;

type Dated = Pick<
  Invoice,
  | 'is_pid'
  | 'total_amount'
  | 'patient_amount'
  | 'patient_amount_2'
  | 'paid_by_patient_at'
  | 'paid_by_patient_at_2'
  | 'paid_by_cns_at'
  | 'mail_at'
  | 'rappel1_at'
  | 'rappel2_at'
  | 'tribunal_at'
  | 'deleted_at'
>;

/** Where an invoice stands. `isCnsPayer`: its other payer is one of the CNS, which gets no reminders. */
export function invoiceStatus(invoice: Dated, isCnsPayer: boolean, now = new Date()): InvoiceStatus {
  if (invoice.deleted_at) return 'deleted';
  if (invoice.is_pid) {
    if (!invoice.paid_by_cns_at) return 'pid_not_checked';
    return isPidPatientDue(invoice) ? 'pid_patient_due' : 'paid';
  }
  if (isCnsPayer) {
    if (invoice.paid_by_cns_at) return 'paid';
    return invoice.mail_at ? 'invoice_sent' : 'invoice_not_sent';
  }
  if (isPaidByPatient(invoice)) return 'paid';
  const oldestRecent = addDays(utcMoment(now).slice(0, 10), -REMINDER_DAYS);
  const isDue = (sentAt: string) => sentAt < oldestRecent;
  if (invoice.tribunal_at) return 'tribunal_sent';
  if (invoice.rappel2_at) return isDue(invoice.rappel2_at) ? 'ready_for_final' : 'rappel2_sent';
  if (invoice.rappel1_at) return isDue(invoice.rappel1_at) ? 'ready_for_rappel2' : 'rappel1_sent';
  if (invoice.mail_at) return isDue(invoice.mail_at) ? 'ready_for_rappel1' : 'invoice_sent';
  return 'invoice_not_sent';
}

/** The patient still owes his part of a direct payment, whether or not the CNS has paid its own. */
export function isPidPatientDue(
  invoice: Pick<Invoice, 'is_pid' | 'patient_amount' | 'paid_by_patient_at' | 'deleted_at'>,
): boolean {
  return !!invoice.is_pid && invoice.patient_amount > 0 && !invoice.paid_by_patient_at && !invoice.deleted_at;
}

function isPaidByPatient(invoice: Dated): boolean {
  const { total_amount, patient_amount, patient_amount_2 } = invoice;
  return (
    (!!invoice.paid_by_patient_at && patient_amount === total_amount) ||
    (!!invoice.paid_by_patient_at_2 && patient_amount + (patient_amount_2 ?? 0) === total_amount)
  );
}

export function estimationStatus(estimation: {
  deleted_at: string | null;
  mail_at: string | null;
  converted_to_invoice_id: string | null;
}): EstimationStatus {
  if (estimation.deleted_at) return 'deleted';
  if (estimation.mail_at) return 'estimation_sent';
  return estimation.converted_to_invoice_id ? 'estimation_converted' : 'Devis';
}

/** What a status tells at a glance: the mark that lists show for it, and how many reminders it stands for. */
export interface StatusMark {
  mark: 'paid' | 'due' | 'not-sent' | 'sent' | 'deleted' | 'failed';
  /** 1 and 2: the reminders; 3: the final notice. */
  stage?: 1 | 2 | 3;
}

/** Estimates and previews have no mark. */
export const statusMarks: Partial<Record<InvoiceListStatus, StatusMark>> = {
  paid: { mark: 'paid' },
  pid_patient_due: { mark: 'due' },
  pid_not_checked: { mark: 'sent' },
  invoice_not_sent: { mark: 'not-sent' },
  invoice_sent: { mark: 'sent' },
  ready_for_rappel1: { mark: 'not-sent', stage: 1 },
  rappel1_sent: { mark: 'sent', stage: 1 },
  ready_for_rappel2: { mark: 'not-sent', stage: 2 },
  rappel2_sent: { mark: 'sent', stage: 2 },
  ready_for_final: { mark: 'not-sent', stage: 3 },
  tribunal_sent: { mark: 'sent', stage: 3 },
  deleted: { mark: 'deleted' },
  pid_failed: { mark: 'failed' },
};
