/*
 * Maps migration numbers to the schema and data changes that bring a practice's SQLite database
 * forward. Plain table or column additions go through the imported makers, while steps that must
 * also move existing rows are written as SQL scripts, and inOrder joins several parts under one
 * number. Later entries build on earlier ones: 137 adds a column to the table made in 134, and the
 * history tables of 139 reference the lists of 136. Data-moving steps copy what they need into
 * temporary tables or history before they overwrite or delete, so statement order inside a script
 * matters as much as the order of the numbers.
 */
import { addColumns, denyPermission, inOrder, recordTable, type Step, script, tolerant } from './makers.ts';

/**
 * Keys are migration numbers with gaps, so looking up 133 or 138 gives undefined. In 151, if one
 * patient and type has rows 3, 5 and 9, row 9 stays: the history of 3 and 5 is repointed to it and
 * their differing texts are added to its history before both are deleted. Drafts come after that
 * merge, so each meets at most one row; a draft of only whitespace becomes NULL, which clears an
 * existing text but creates no new row. In 132, card number 2015031400012 without a birth_date
 * yields 2015-03-14, while a month of 13 yields NULL.
 */
export const steps131To155: Record<number, Step> = {
  // Records whether a family-leave certificate is issued to the sick child or to the parent.
  132: inOrder(
    addColumns('certificates_familiales', {
      patient_type: 'TEXT DEFAULT NULL',
      parent_no_matricule: 'INTEGER DEFAULT 0',
      parent_birth_date: 'DATE DEFAULT NULL',
      minor_no_matricule: 'INTEGER DEFAULT 0',
      minor_birth_date: 'DATE DEFAULT NULL',
    }),
    tolerant(
      script(`
        UPDATE certificates_familiales SET patient_type = CASE
          WHEN parent_patient_matricule IS NOT NULL OR parent_patient_last_name <> '' OR parent_patient_first_name <> ''
          THEN 'minor' ELSE 'parent' END;
        UPDATE certificates_familiales SET parent_no_matricule = 1
          WHERE patient_type = 'minor' AND parent_patient_matricule IS NULL;
        UPDATE certificates_familiales SET minor_no_matricule = 1
          WHERE patient_type = 'parent' AND minor_patient_matricule IS NULL;

        -- A child without a matricule was entered with the stand-in number of its card, which begins with the birth date.
        UPDATE certificates_familiales SET
          minor_no_matricule = 1,
          minor_patient_matricule = NULL,
          minor_birth_date = CASE
            WHEN card.birth_date <> '' THEN card.birth_date
            WHEN length(card.number) >= 8 AND substr(card.number, 1, 1) IN ('1', '2')
              AND substr(card.number, 5, 2) BETWEEN '01' AND '12' AND substr(card.number, 7, 2) BETWEEN '01' AND '31'
            THEN substr(card.number, 1, 4) || '-' || substr(card.number, 5, 2) || '-' || substr(card.number, 7, 2)
          END
        FROM (SELECT id, birth_date, CAST(matricule AS TEXT) AS number FROM patients WHERE no_matricule = 1) AS card
        WHERE card.id = certificates_familiales.patient_id AND patient_type = 'minor'
          AND card.number = CAST(minor_patient_matricule AS TEXT);
      `),
    ),
  ),
  134: recordTable(
    'demandes_assurance_dependance',
    'created_at DATETIME, data_json TEXT, deleted_at DATETIME',
  ),
  135: recordTable(
    'certificates_armee',
    'created_at DATETIME, deleted_at DATETIME, updated_at DATETIME DEFAULT NULL',
  ),
  136: script(`
    CREATE TABLE chronic_treatment_lists (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      name TEXT,
      position INTEGER NOT NULL DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME,
      deleted_at DATETIME
    );
    CREATE INDEX idx_chronic_treatment_lists_patient_id ON chronic_treatment_lists (patient_id);
    CREATE TABLE chronic_treatment_lines (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      list_id INTEGER NOT NULL REFERENCES chronic_treatment_lists (id),
      position INTEGER NOT NULL DEFAULT 0,
      medication_instruction_id INTEGER,
      text TEXT
    );
    CREATE INDEX idx_chronic_treatment_lines_list_id ON chronic_treatment_lines (list_id);
  `),
  137: addColumns('demandes_assurance_dependance', { updated_at: 'DATETIME' }),
  139: script(`
    CREATE TABLE IF NOT EXISTS chronic_treatment_list_history (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      list_id INTEGER NOT NULL REFERENCES chronic_treatment_lists (id),
      name TEXT,
      changed_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_chronic_treatment_list_history_list_id
      ON chronic_treatment_list_history (list_id);
    CREATE TABLE IF NOT EXISTS chronic_treatment_list_history_lines (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      history_id INTEGER NOT NULL REFERENCES chronic_treatment_list_history (id),
      position INTEGER NOT NULL DEFAULT 0,
      medication_instruction_id INTEGER,
      text TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_chronic_treatment_list_history_lines_history_id
      ON chronic_treatment_list_history_lines (history_id);
  `),
  140: inOrder(
    addColumns('consultation_data_types', { is_icd10: 'INTEGER' }),
    script(`
      INSERT INTO consultation_data_types (id, name, is_active, is_icd10, position)
      SELECT CASE WHEN 11 IN (SELECT id FROM consultation_data_types) THEN NULL ELSE 11 END,
        'CIM-10', 1, 1, (SELECT coalesce(max(position), 0) + 1 FROM consultation_data_types)
      WHERE NOT EXISTS (SELECT 1 FROM consultation_data_types WHERE is_icd10 = 1);
    `),
  ),
  141: recordTable(
    'demandes_transfert_etranger',
    'created_at DATETIME, data_json TEXT, deleted_at DATETIME, updated_at DATETIME DEFAULT NULL',
  ),
  145: script(`
    CREATE TABLE IF NOT EXISTS invoice_emails (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      invoice_id INTEGER NOT NULL,
      kind TEXT NOT NULL,
      request_key TEXT NOT NULL UNIQUE,
      recipient TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'queued',
      server_confirmed INTEGER NOT NULL DEFAULT 0,
      error TEXT DEFAULT NULL,
      created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
      sent_at DATETIME DEFAULT NULL,
      updated_at DATETIME DEFAULT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_invoice_emails_invoice_id ON invoice_emails (invoice_id);
    CREATE INDEX IF NOT EXISTS idx_invoice_emails_status ON invoice_emails (status);
  `),
  // 1970 stands for "since always". An index that the doctor edited is dated from that edit.
  146: script(`
    CREATE TABLE IF NOT EXISTS cns_index_history (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      nomenclature INTEGER NOT NULL,
      valid_from TEXT NOT NULL,
      cns_index TEXT NOT NULL,
      UNIQUE (nomenclature, valid_from)
    );
    INSERT OR IGNORE INTO cns_index_history (nomenclature, valid_from, cns_index) VALUES
      (90, '1970-01-01', '5,1954'), (90, '2026-06-01', '5,2346'),
      (92, '1970-01-01', '6,6979'), (92, '2026-06-01', '6,7483'),
      (13, '1970-01-01', '13,3739'), (13, '2026-06-01', '14,2392'),
      (30, '1970-01-01', '7,5679'), (30, '2026-06-01', '8,0848'),
      (31, '1970-01-01', '5,3051'), (31, '2026-06-01', '5,6483'),
      (37, '1970-01-01', '154,1634'), (37, '2026-06-01', '161,9676'),
      (39, '1970-01-01', '51,0917'), (39, '2026-06-01', '54,3974'),
      (50, '1970-01-01', '42,9307'), (50, '2026-06-01', '46,4264'),
      (53, '1970-01-01', '155,0697'), (53, '2026-06-01', '162,9199'),
      (55, '1970-01-01', '4,1148'), (55, '2026-06-01', '4,3810'),
      (60, '1970-01-01', '0,32706'),
      (0, '1970-01-01', '1');
    INSERT OR REPLACE INTO cns_index_history (nomenclature, valid_from, cns_index)
      SELECT nomenclature,
        CASE WHEN changed_at GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]*'
          THEN substr(changed_at, 1, 10) ELSE date('now', 'localtime') END,
        cns_index
      FROM cns_indexes
      WHERE CAST(replace(cns_index, ',', '.') AS REAL) <> (
        SELECT CAST(replace(known.cns_index, ',', '.') AS REAL) FROM cns_index_history AS known
        WHERE known.nomenclature = cns_indexes.nomenclature AND known.valid_from <= date('now', 'localtime')
        ORDER BY known.valid_from DESC LIMIT 1
      );
  `),
  147: script(`
    CREATE TABLE IF NOT EXISTS payer_organizations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      uuid BLOB DEFAULT NULL,
      name TEXT NOT NULL,
      address TEXT DEFAULT NULL,
      house_number TEXT DEFAULT NULL,
      postal_code TEXT DEFAULT NULL,
      city TEXT DEFAULT NULL,
      country TEXT DEFAULT NULL,
      phone TEXT DEFAULT NULL,
      email TEXT DEFAULT NULL,
      created_at DATETIME,
      updated_at DATETIME
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_payer_organizations_uuid ON payer_organizations (uuid);
    CREATE TABLE IF NOT EXISTS patient_payer_organizations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      organization_id INTEGER NOT NULL,
      position INTEGER NOT NULL DEFAULT 0,
      created_at DATETIME,
      updated_at DATETIME,
      UNIQUE (patient_id, organization_id)
    );
    CREATE INDEX IF NOT EXISTS idx_patient_payer_organizations_organization_id
      ON patient_payer_organizations (organization_id);
  `),
  148: script(`
    CREATE TABLE IF NOT EXISTS invoice_write_requests (
      request_key TEXT PRIMARY KEY,
      invoice_id INTEGER NOT NULL,
      request_attempt INTEGER NOT NULL DEFAULT 0,
      created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
  `),
  149: inOrder(
    addColumns('email_accounts', {
      is_for_esante: 'INTEGER NOT NULL DEFAULT 1',
      smtp_host: 'TEXT DEFAULT NULL',
      smtp_port: 'INTEGER DEFAULT NULL',
    }),
    recordTable(
      'dossier_document_emails',
      `kind TEXT NOT NULL, document_id INTEGER NOT NULL, recipient TEXT NOT NULL,
      sent_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP`,
    ),
  ),
  150: inOrder(
    denyPermission('email.access'),
    addColumns('email_accounts', {
      is_practice: 'INTEGER NOT NULL DEFAULT 0',
      signature: 'TEXT DEFAULT NULL',
    }),
  ),
  // One row per patient and type from here on. An unsaved draft becomes the text, and the other rows become its
  // history.
  151: script(`
    CREATE INDEX IF NOT EXISTS idx_fixed_data_patient_type ON fixed_data (patient_id, fixed_data_type_id);
    CREATE INDEX IF NOT EXISTS idx_fixed_data_history_fixed_data_id ON fixed_data_history (fixed_data_id);

    CREATE TEMP TABLE repeated AS
      SELECT fixed_data.id, fixed_data.text, kept.id AS kept_id, kept.text AS kept_text
      FROM fixed_data JOIN fixed_data AS kept ON kept.id = (
        SELECT max(id) FROM fixed_data AS same WHERE same.patient_id = fixed_data.patient_id
          AND same.fixed_data_type_id = fixed_data.fixed_data_type_id
      ) WHERE kept.id <> fixed_data.id;
    UPDATE fixed_data_history SET fixed_data_id = kept_id FROM repeated WHERE repeated.id = fixed_data_id;
    INSERT INTO fixed_data_history (fixed_data_id, text, changed_at)
      SELECT kept_id, text, datetime('now') FROM repeated WHERE text IS NOT kept_text ORDER BY id;
    DELETE FROM fixed_data WHERE id IN (SELECT id FROM repeated);
    DROP TABLE repeated;

    CREATE TEMP TABLE drafts AS
      SELECT patient_id, fixed_data_type_id,
        CASE WHEN trim(text, ' ' || char(9, 10, 11, 12, 13, 160)) <> '' THEN text END AS text
      FROM auto_savings
      WHERE fixed_data_type_id IS NOT NULL AND typeof(text) = 'text' AND text <> ''
        AND patient_id IN (SELECT id FROM patients UNION SELECT id FROM deleted_patients);
    INSERT INTO fixed_data_history (fixed_data_id, text, changed_at)
      SELECT fixed_data.id, fixed_data.text, datetime('now')
      FROM drafts JOIN fixed_data USING (patient_id, fixed_data_type_id) WHERE drafts.text IS NOT fixed_data.text;
    UPDATE fixed_data SET text = drafts.text FROM drafts
      WHERE drafts.patient_id = fixed_data.patient_id AND drafts.fixed_data_type_id = fixed_data.fixed_data_type_id;
    INSERT INTO fixed_data (patient_id, fixed_data_type_id, text)
      SELECT patient_id, fixed_data_type_id, text FROM drafts
      WHERE text IS NOT NULL
        AND (patient_id, fixed_data_type_id) NOT IN (SELECT patient_id, fixed_data_type_id FROM fixed_data);
    DROP TABLE drafts;
    DELETE FROM auto_savings WHERE fixed_data_type_id IS NOT NULL;
  `),
  152: script(`
    CREATE INDEX IF NOT EXISTS idx_patients_birth_day ON patients (substr(birth_date, 1, 10));
    CREATE INDEX IF NOT EXISTS idx_patients_matricule_day ON patients (substr(matricule, 1, 8));
  `),
  153: script(`
    CREATE TABLE IF NOT EXISTS spellcheck_words (
      word TEXT PRIMARY KEY,
      created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TEMP TABLE kept_words AS
      SELECT value AS setting FROM settings
      WHERE key = 'spellcheck' AND CASE WHEN json_valid(value) THEN json_type(value, '$.words') IS NOT NULL END;
    INSERT OR IGNORE INTO spellcheck_words (word)
      SELECT trim(word.value, ' ' || char(9, 10, 13, 160)) FROM kept_words, json_each(setting, '$.words') AS word
      WHERE json_type(setting, '$.words') = 'array' AND word.type = 'text'
        AND trim(word.value, ' ' || char(9, 10, 13, 160)) <> '';
    UPDATE settings SET value = json_remove(value, '$.words')
      WHERE key = 'spellcheck' AND EXISTS (SELECT 1 FROM kept_words);
    DROP TABLE kept_words;
  `),
  154: script(`
    CREATE TABLE IF NOT EXISTS calendar_persons (
      id INTEGER PRIMARY KEY,
      full_name TEXT NOT NULL,
      role_id INTEGER NOT NULL DEFAULT 1,
      is_selectable_as_parent INTEGER NOT NULL DEFAULT 0,
      is_selectable_as_child INTEGER NOT NULL DEFAULT 0,
      show_school_holidays INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS calendar_person_working_hours (
      id INTEGER PRIMARY KEY,
      person_id INTEGER NOT NULL,
      day_of_week INTEGER NOT NULL,
      start_time TEXT NOT NULL,
      end_time TEXT NOT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_person_working_hours_person
      ON calendar_person_working_hours (person_id, day_of_week, start_time);
    CREATE TABLE IF NOT EXISTS calendar_person_working_hours_exceptions (
      id INTEGER PRIMARY KEY,
      person_id INTEGER NOT NULL,
      status TEXT NOT NULL,
      start_at TEXT NOT NULL,
      end_at TEXT NOT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_person_exceptions_person
      ON calendar_person_working_hours_exceptions (person_id, start_at);
    CREATE TABLE IF NOT EXISTS calendar_reasons (
      id INTEGER PRIMARY KEY,
      reason_name TEXT NOT NULL,
      color TEXT DEFAULT NULL,
      duration_minutes INTEGER NOT NULL,
      is_default INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS calendar_reason_persons (
      reason_id INTEGER NOT NULL,
      person_id INTEGER NOT NULL,
      is_main INTEGER NOT NULL DEFAULT 1,
      PRIMARY KEY (reason_id, person_id)
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_reason_persons_person ON calendar_reason_persons (person_id, reason_id);
    CREATE TABLE IF NOT EXISTS calendar_note_types (
      id INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      color TEXT DEFAULT NULL,
      sort_order INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS calendar_temp_patients (
      id INTEGER PRIMARY KEY,
      external_patient_id INTEGER DEFAULT NULL,
      phone TEXT DEFAULT NULL,
      additional_phone TEXT DEFAULT NULL,
      street TEXT DEFAULT NULL,
      house_number TEXT DEFAULT NULL,
      name TEXT DEFAULT NULL,
      surname TEXT DEFAULT NULL,
      maiden_name TEXT DEFAULT NULL,
      matricule TEXT DEFAULT NULL,
      birth_date TEXT DEFAULT NULL,
      country TEXT DEFAULT NULL,
      city TEXT DEFAULT NULL,
      postal_code TEXT DEFAULT NULL,
      insurance TEXT DEFAULT NULL,
      additional_insurance TEXT DEFAULT NULL,
      title TEXT DEFAULT NULL,
      email TEXT DEFAULT NULL,
      language TEXT DEFAULT NULL,
      sex TEXT DEFAULT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_temp_patients_external ON calendar_temp_patients (external_patient_id);
    CREATE TABLE IF NOT EXISTS calendar_appointments (
      id INTEGER PRIMARY KEY,
      parent_id INTEGER DEFAULT NULL,
      appointment_type TEXT NOT NULL DEFAULT 'Arvelo',
      patient_temp_id INTEGER DEFAULT NULL,
      appointment_reason_id INTEGER DEFAULT NULL,
      start_at TEXT NOT NULL,
      end_at TEXT NOT NULL,
      queue_number INTEGER NOT NULL DEFAULT 0,
      appointment_status TEXT NOT NULL DEFAULT 'approved',
      doctor_note TEXT DEFAULT NULL,
      patient_note TEXT DEFAULT NULL,
      note_text TEXT DEFAULT NULL,
      note_type_id INTEGER DEFAULT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_appointments_time ON calendar_appointments (start_at, end_at);
    CREATE INDEX IF NOT EXISTS idx_calendar_appointments_temp ON calendar_appointments (patient_temp_id);
    CREATE INDEX IF NOT EXISTS idx_calendar_appointments_parent ON calendar_appointments (parent_id);
    CREATE TABLE IF NOT EXISTS calendar_appointment_persons (
      appointment_id INTEGER NOT NULL,
      person_id INTEGER NOT NULL,
      PRIMARY KEY (appointment_id, person_id)
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_appointment_persons_person
      ON calendar_appointment_persons (person_id, appointment_id);
    CREATE TABLE IF NOT EXISTS calendar_copy_responses (
      endpoint TEXT PRIMARY KEY,
      json TEXT NOT NULL,
      saved_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS calendar_copy_appointments (
      id INTEGER NOT NULL,
      person_id INTEGER NOT NULL,
      start_at TEXT NOT NULL,
      end_at TEXT NOT NULL,
      json TEXT NOT NULL,
      saved_at TEXT NOT NULL,
      PRIMARY KEY (person_id, id)
    );
    CREATE INDEX IF NOT EXISTS idx_calendar_copy_appointments_time
      ON calendar_copy_appointments (person_id, start_at, end_at);
    CREATE TABLE IF NOT EXISTS calendar_transfer_map (
      kind TEXT NOT NULL,
      local_id INTEGER NOT NULL,
      backend_id INTEGER NOT NULL,
      hash TEXT NOT NULL,
      transferred_at TEXT NOT NULL,
      PRIMARY KEY (kind, local_id)
    );
  `),
  155: addColumns('doctors', { archived: 'INTEGER NOT NULL DEFAULT 0' }),
};
