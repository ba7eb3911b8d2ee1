import type { Cents } from '../../money.ts';

/** One row of `invoices`. Amounts are cents, moments UTC, flags 0 or 1. */
export interface Invoice {
  id: number;
  doctor_id: number;
  patient_id: number;
  created_at: string;
  /** 1: the CNS pays its part to the doctor; 0: a classic invoice. */
  is_pid: number;
  /** Read with `readInvoiceData`. */
  data: string;
  /** Of a classic invoice: the first payment of the patient, all of it while nothing is paid. */
  patient_amount: Cents;
  cns_amount: Cents;
  total_amount: Cents;
  paid_by_cns_at: string | null;
  paid_by_patient_at: string | null;
  payment_method: string | null;
  bank_account_id: number | null;
  cns_bank_account_id: number | null;
  patient_amount_2: Cents | null;
  paid_by_patient_at_2: string | null;
  payment_method_2: string | null;
  bank_account_id_2: number | null;
  other_payer_id: number | null;
  /** The CNS statement on which it was put. */
  cns_releve_id: number | null;
  mail_at: string | null;
  rappel1_at: string | null;
  rappel2_at: string | null;
  tribunal_at: string | null;
  deleted_at: string | null;
  fully_deleted_at: string | null;
  updated_at: string | null;
  parent_id: number | null;
  v2: number | null;
  details: string | null;
  invoice_number_format: string | null;
  custom_invoice_number: string | null;
  econnector_response: string | null;
  changes_history: string | null;
}

type InvoiceColumns<Row> = {
  [Column in keyof Row as Column extends `invoice_${infer Name}` ? Name : never]: Row[Column];
};

/** The invoice within a joined row: `invoice_mail_at` as `mail_at`. */
export function invoiceOf<Row extends object>(row: Row): InvoiceColumns<Row> {
  const columns = Object.entries(row).filter(([column]) => column.startsWith('invoice_'));
  return Object.fromEntries(
    columns.map(([column, value]) => [column.slice('invoice_'.length), value]),
  ) as InvoiceColumns<Row>;
}
