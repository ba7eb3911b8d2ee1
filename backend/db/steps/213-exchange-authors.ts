import { script } from './makers.ts';

/**
 * Who wrote the rows that were taken in from other doctors. For earlier ones, that is who sent them, unless they came
 * home: their identity then begins with an install id of this database.
 */
export const step = script(`
  CREATE TABLE exchange_authors (
    table_name TEXT NOT NULL,
    local_id INTEGER NOT NULL,
    doctor_code TEXT NOT NULL,
    doctor_name TEXT,
    PRIMARY KEY (table_name, local_id)
  ) WITHOUT ROWID;
  INSERT INTO exchange_authors (table_name, local_id, doctor_code)
  SELECT table_name, local_id, max(source_doctor_code) FROM exchange_ids
  GROUP BY table_name, local_id
  HAVING max(source_doctor_code) IS NOT (
      SELECT code_prestataire FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1)
    AND max(source_doctor_code) IS NOT NULL
    AND NOT max(substr(foreign_id, 1, 16) IN (
      SELECT install_id FROM exchange_install UNION SELECT install_id FROM exchange_former_installs));
`);
