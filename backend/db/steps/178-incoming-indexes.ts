import { script } from './makers.ts';

/** The incoming documents are listed and counted from these indexes alone. */
export const step = script(`
  CREATE INDEX idx_files_root_date ON files (created_at, patient_id, parent_id) WHERE parent_id IS NULL;
  CREATE INDEX idx_notifications_state ON notifications (file_id, read_at, status);
`);
