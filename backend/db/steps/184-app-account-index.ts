import { script } from './makers.ts';

/** The queue looks up the card of every app account, and of its family. */
export const step = script(`
  CREATE INDEX idx_patients_backend_patient_id ON patients (backend_patient_id)
    WHERE backend_patient_id IS NOT NULL;
`);
