import { script } from './makers.ts';

/** A covering index in the history's default order, so that listing invoices never reads their act lines. */
export const standing = `created_at, id, patient_id, is_pid, total_amount, patient_amount, patient_amount_2, other_payer_id,
  paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at, mail_at, rappel1_at, rappel2_at, tribunal_at,
  deleted_at, fully_deleted_at, custom_invoice_number, payment_method, payment_method_2`;

// The few open invoices are looked at all day, out of hundreds of thousands.
export const step = script(`
    DROP INDEX IF EXISTS idx_invoices_created_at;
    CREATE INDEX idx_invoices_standing ON invoices (${standing});
    CREATE INDEX idx_invoices_open ON invoices (${standing}) WHERE CASE
      WHEN deleted_at IS NOT NULL OR fully_deleted_at IS NOT NULL THEN 0
      WHEN is_pid = 1 THEN paid_by_cns_at IS NULL OR paid_by_patient_at IS NULL
      WHEN other_payer_id IS NOT NULL THEN paid_by_cns_at IS NULL
      ELSE (paid_by_patient_at IS NOT NULL AND patient_amount = total_amount
        OR paid_by_patient_at_2 IS NOT NULL AND patient_amount + patient_amount_2 = total_amount) IS NOT 1 END;
    CREATE INDEX idx_invoices_custom_number ON invoices (custom_invoice_number)
      WHERE custom_invoice_number IS NOT NULL;
`);
