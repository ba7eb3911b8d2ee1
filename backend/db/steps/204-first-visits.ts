import { script } from './makers.ts';

/** The agenda asks for every shown patient's first visit: with the date in the index, only that row is read. */
export const step = script(`
  DROP INDEX IF EXISTS idx_patient_id;
  CREATE INDEX idx_consultation_data_patient_date ON consultation_data (patient_id, created_at);
  DROP INDEX IF EXISTS idx_invoices_patient_id;
  CREATE INDEX idx_invoices_patient_date ON invoices (patient_id, created_at);
  CREATE INDEX idx_patients_remote_temp_id ON patients (remote_temp_id) WHERE remote_temp_id IS NOT NULL;
`);
