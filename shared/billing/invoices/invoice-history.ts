import type { Cents } from '../../money.ts';
import type { InvoiceListStatus } from './invoice-status.ts';

type Text = string | null;
type Count = number | null;

/**
 * One row of the billing history: an invoice, a failed direct payment, a preview or an estimate, identified by the
 * first id that is set. Fields that a kind lacks are null.
 */
export interface InvoiceHistoryRow {
  estimation_id: Count;
  invoice_preview_id: Count;
  pid_history_id: Count;
  /** Of a failed direct payment: the invoice that it was for, 0 for none. */
  invoice_id: Count;
  invoice_custom_number: Text;
  invoice_number_format: Text;
  invoice_status: InvoiceListStatus;
  /** 1: the patient still owes his part of a direct payment, whatever the status. */
  invoice_pid_patient_due: number;
  /** The other payer's short name, "PID", "Classique", "Prefacture" or "Devis". */
  invoice_type: Text;
  invoice_is_pid: Count;
  invoice_v2: Count;
  invoice_created_at: string;
  invoice_total_amount: Cents;
  invoice_patient_amount: Cents;
  invoice_cns_amount: Cents;
  /** What the patient and the CNS still owe. Null for other kinds and for deleted invoices. */
  invoice_due_amount: Cents;
  invoice_paid_by_patient_at: Text;
  invoice_payment_method: Text;
  invoice_bank_account_id: Count;
  invoice_patient_amount_2: Cents | null;
  invoice_paid_by_patient_at_2: Text;
  invoice_payment_method_2: Text;
  invoice_bank_account_id_2: Count;
  invoice_paid_by_cns_at: Text;
  invoice_cns_bank_account_id: Count;
  invoice_mail_at: Text;
  invoice_rappel1_at: Text;
  invoice_rappel2_at: Text;
  invoice_tribunal_at: Text;
  invoice_other_payer_id: Count;
  invoice_other_payer: Text;
  invoice_child_id: Count;
  /** Of an unpaid child, such as a reminder's fee: its parent, if the reminders of that one ask for it too. */
  invoice_asked_with: Count;
  /** The CNS statement that claims it. */
  invoice_statement_id: Count;
  /** The act lines, as `readInvoiceData` takes them; null in long lists, but for failed direct payments. */
  invoice_data: Text;

  /** The memoire's state at the CNS. */
  invoice_memoire_id: Text;
  invoice_simulation_id: Text;
  invoice_correlation_id: Text;
  invoice_has_econnector_response: number;
  invoice_econnector_document_id: Text;
  invoice_econnector_accepted: number;
  /** 1: the memoire at the CNS shows the payments as they are now. */
  invoice_cns_original_current: number;
  /** The changes of payer among the invoice's changes, as JSON. */
  invoice_payer_changes: Text;

  invoice_email_status: Text;
  invoice_email_kind: Text;
  invoice_email_recipient: Text;
  invoice_email_sent_at: Text;
  invoice_email_error: Text;

  patient_id: number;
  patient_name: Text;
  patient_maiden_name: Text;
  patient_surname: Text;
  patient_matricule: number;
  patient_no_matricule: Count;
  patient_email: Text;
  patient_birth_date: Text;
  patient_address: Text;
  patient_house_number: Text;
  patient_postal_code: Text;
  patient_city: Text;
  patient_country: Text;
}

/** A row by its id: the number of an invoice; the other kinds say what they are, as in "preview:3". */
export type HistoryKey = number | string;

export function invoiceHistoryRowKey(row: InvoiceHistoryRow): HistoryKey {
  if (row.estimation_id) return `estimation:${row.estimation_id}`;
  if (row.invoice_preview_id) return `preview:${row.invoice_preview_id}`;
  return row.pid_history_id ? `failed:${row.pid_history_id}` : row.invoice_id!;
}

/** A batch is limited to what a printer's tray holds. */
export const MOST_PRINTED_TOGETHER = 300;

/** The patient hasn't got his invoice yet. Other payers get theirs with a statement. */
export const isToBeSent = (
  row: Pick<InvoiceHistoryRow, 'invoice_status' | 'invoice_other_payer_id'>,
): boolean => row.invoice_status === 'invoice_not_sent' && !row.invoice_other_payer_id;
