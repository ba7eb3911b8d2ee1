import { script } from './makers.ts';

/** SQLite decodes a row up to the last column that it needs, and each list asks whether an invoice was removed. */
export const step = script(`
  DROP INDEX IF EXISTS idx_invoices_standing;
  CREATE INDEX idx_invoices_standing ON invoices (created_at, id, deleted_at, fully_deleted_at, patient_id, total_amount,
    is_pid, patient_amount, patient_amount_2, other_payer_id, paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at,
    mail_at, rappel1_at, rappel2_at, tribunal_at, custom_invoice_number, payment_method, payment_method_2);
`);
