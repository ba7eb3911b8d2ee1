import { standing } from './174-invoice-indexes.ts';
import { script } from './makers.ts';

/** An invoice of 0 € is paid: without this, it was reminded for ever. */
export const step = script(`
  DROP INDEX idx_invoices_open;
  CREATE INDEX idx_invoices_open ON invoices (${standing}) WHERE CASE
    WHEN deleted_at IS NOT NULL OR fully_deleted_at IS NOT NULL OR total_amount = 0 THEN 0
    WHEN is_pid = 1 THEN paid_by_cns_at IS NULL OR paid_by_patient_at IS NULL
    WHEN other_payer_id IS NOT NULL THEN paid_by_cns_at IS NULL
    ELSE (paid_by_patient_at IS NOT NULL AND patient_amount = total_amount
      OR paid_by_patient_at_2 IS NOT NULL AND patient_amount + patient_amount_2 = total_amount) IS NOT 1 END;
`);
