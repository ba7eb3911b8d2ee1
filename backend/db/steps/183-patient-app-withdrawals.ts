import { script } from './makers.ts';

/** Earlier versions kept a journal of the copies that still had to leave a patient's app. Their documents are gone. */
export const step = script(`
  INSERT INTO patient_app_copies (kind, local_id, account, version, request_key, copy_id)
    SELECT DISTINCT 'files', 0, backend_patient_id, '', '', entry ->> 'backendFileId'
      FROM (SELECT iif(json_valid(payload), payload, '{}') AS entry FROM task_moves WHERE kind = 'app')
      JOIN (SELECT id, backend_patient_id FROM patients
        UNION ALL SELECT id, backend_patient_id FROM deleted_patients) ON id = entry ->> 'patientId'
      WHERE backend_patient_id IS NOT NULL AND json_type(entry, '$.backendFileId') = 'integer';
  DELETE FROM task_moves WHERE kind = 'app';
  INSERT INTO outbox (kind, key, entry)
    SELECT 'patient-app-copy', 'patient-app files 0', '{"table":"files","id":0}'
      WHERE EXISTS (SELECT 1 FROM patient_app_copies WHERE local_id = 0);
`);
