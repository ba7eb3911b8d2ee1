import { script } from './makers.ts';

/**
 * With the CNS's part in the index, sums read nothing else. It is made before the old one goes: in the room that this
 * leaves, it would lie so scattered that a disk takes four times as long to read it.
 */
export const step = script(`
  CREATE INDEX idx_invoices_counted ON invoices (created_at, id, deleted_at, fully_deleted_at, patient_id, total_amount,
    is_pid, patient_amount, patient_amount_2, other_payer_id, paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at,
    mail_at, rappel1_at, rappel2_at, tribunal_at, custom_invoice_number, payment_method, payment_method_2, cns_amount);
  DROP INDEX IF EXISTS idx_invoices_standing;
`);
