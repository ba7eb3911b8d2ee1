import { script } from './makers.ts';

/** Copies made by earlier versions belong to the account that their card has now. */
export const step = script(`
  CREATE TABLE patient_app_copies (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    local_id INTEGER NOT NULL,
    account INTEGER NOT NULL,
    version TEXT NOT NULL,
    request_key TEXT NOT NULL,
    copy_id INTEGER
  );
  CREATE INDEX idx_patient_app_copies_local ON patient_app_copies (kind, local_id);

  INSERT INTO patient_app_copies (kind, local_id, account, version, request_key, copy_id)
    SELECT 'files', files.id, backend_patient_id, '', '', backend_file_id
      FROM files JOIN patients ON patients.id = patient_id
      WHERE backend_file_id IS NOT NULL AND backend_patient_id IS NOT NULL
    UNION ALL SELECT 'texts', texts.id, backend_patient_id, '', '', backend_prescription_id
      FROM texts JOIN patients ON patients.id = patient_id
      WHERE backend_prescription_id IS NOT NULL AND backend_patient_id IS NOT NULL
    UNION ALL SELECT 'medications_list', medications_list.id, backend_patient_id, '', '', backend_prescription_id
      FROM medications_list JOIN patients ON patients.id = patient_id
      WHERE backend_prescription_id IS NOT NULL AND backend_patient_id IS NOT NULL
    UNION ALL SELECT 'analyses_list', analyses_list.id, backend_patient_id, '', '', backend_prescription_id
      FROM analyses_list JOIN patients ON patients.id = patient_id
      WHERE backend_prescription_id IS NOT NULL AND backend_patient_id IS NOT NULL;
`);
