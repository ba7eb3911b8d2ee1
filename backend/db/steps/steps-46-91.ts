/*
 * Maps step numbers to changes of the SQLite schema and its data, where a value is either one
 * maker's result or several joined by `inOrder`. The steps share no variables, only the database,
 * so a later one builds on what an earlier one left: step 58 adds columns to the `users` table of
 * step 57, and step 87 extends the three tables that step 86 creates. Most work is SQL text, while
 * the agreements, the stored documents and the record layout go through functions. Within a step,
 * tables and columns come before the statements that fill them.
 */
import type { Database } from '../../core/database.ts';
import { offerAgreements2025, offerDataProcessingAgreement } from './agreements-2025.ts';
import { firstRecordSettings } from './first-record-settings.ts';
import { addColumns, inOrder, recordTable, type Step, script } from './makers.ts';
import { askToMoveStoredDocuments } from './stored-documents.ts';

/**
 * Order matters inside a step too. In step 47 patients get their `uuid` before files copy it; the
 * other way round `patient_uuid` would stay NULL, as it does for a file whose `patient_id` matches
 * no patient. Step 71 turns a row `isSendBackupsV2` = '1' into `isSendFilesBackupsV2` = 1, while a
 * value of '0' selects nothing and leaves the files setting as it was. Step 77 passes over empty
 * and NULL phones, since `NULL <> ''` is not true, so their `phone_clean` stays NULL. A number
 * without an entry, such as 48, reads as undefined, which the Record type does not show.
 */
export const steps46To91: Record<number, Step> = {
  47: inOrder(
    addColumns('patients', { uuid: 'BLOB DEFAULT NULL' }),
    addColumns('files', { uuid: 'BLOB DEFAULT NULL', patient_uuid: 'BLOB DEFAULT NULL' }),
    script(`
      CREATE INDEX idx_patients_phone ON patients (phone);
      UPDATE patients SET uuid = make_uuid();
      CREATE UNIQUE INDEX idx_patients_uuid ON patients (uuid);
      UPDATE files SET uuid = make_uuid(),
        patient_uuid = (SELECT uuid FROM patients WHERE patients.id = files.patient_id);
      CREATE UNIQUE INDEX idx_files_uuid ON files (uuid);
    `),
  ),

  49: addColumns('certificates_familiales', {
    parent_patient_matricule: 'INTEGER',
    parent_patient_last_name: 'TEXT',
    parent_patient_first_name: 'TEXT',
    parent_patient_maiden_name: 'TEXT',
  }),

  51: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS adult_patient_summary (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        data_json TEXT NOT NULL,
        sent_to_esante_at DATETIME DEFAULT NULL,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
      );
    `),
    addColumns('doctors', {
      fax: 'TEXT DEFAULT NULL',
      email: 'TEXT DEFAULT NULL',
      specialty_v2: 'INTEGER DEFAULT NULL',
      specialty_v2_text: 'TEXT DEFAULT NULL',
    }),
  ),

  // The tables of the first online agenda, which a database may hold from that time.
  52: script(`
    DROP TABLE IF EXISTS visits;
    DROP TABLE IF EXISTS visit_persons;
    DROP TABLE IF EXISTS visit_working_hours_exceptions;
    DROP TABLE IF EXISTS visit_working_hours_common;
    DROP TABLE IF EXISTS visit_holidays;
    DROP TABLE IF EXISTS visit_reasons;
    DROP TABLE IF EXISTS patient_secrets;
    DROP TABLE IF EXISTS patients_external;
  `),

  55: inOrder(
    addColumns('user_agreement', {
      agreement_rendered_text: 'TEXT',
      signature_package_payload: 'TEXT',
      doctor_name: 'TEXT',
      doctor_code_prestataire: 'TEXT',
      pdf_path: 'TEXT',
      sent_to_server_at: 'DATETIME',
      ip_address: 'TEXT',
      system_info: 'TEXT',
      agreement_hash: 'TEXT',
      reading_time_seconds: 'INTEGER',
      scroll_percentage: 'INTEGER',
      scroll_events_count: 'INTEGER',
      acceptance_statement: 'TEXT',
      signature_package_hash: 'TEXT',
      doctor_email: 'TEXT',
      pdf_data: 'BLOB',
      document_config: 'TEXT',
      confirmations: 'TEXT',
      requires_accepted_type: 'TEXT',
      requires_accepted_version_min: 'INTEGER',
      requires_accepted_version_max: 'INTEGER',
    }),
    script(`
      CREATE TABLE IF NOT EXISTS user_agreement_audit_log (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        agreement_id INTEGER NOT NULL REFERENCES user_agreement (id),
        action TEXT NOT NULL,
        timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
        details TEXT
      );
    `),
    offerAgreements2025,
  ),

  57: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS users (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        password TEXT NOT NULL,
        denied_permissions TEXT NOT NULL DEFAULT '[]',
        is_admin INTEGER NOT NULL DEFAULT 0,
        created_at TEXT DEFAULT CURRENT_TIMESTAMP
      );
      CREATE INDEX IF NOT EXISTS idx_users_is_admin ON users (is_admin);
      CREATE TABLE IF NOT EXISTS growth_percentiles (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        type TEXT NOT NULL,
        sex TEXT NOT NULL,
        month INTEGER NOT NULL,
        p3 REAL,
        p50 REAL,
        p97 REAL,
        UNIQUE (type, sex, month)
      );
      CREATE INDEX IF NOT EXISTS idx_growth_percentiles_type_sex ON growth_percentiles (type, sex);
    `),
    resetRecordLayout,
  ),

  58: inOrder(
    addColumns('users', { name: 'TEXT' }),
    addColumns('growth_percentiles', { p25: 'REAL', p75: 'REAL' }),
    script(`
      CREATE TABLE IF NOT EXISTS patient_layout_history (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        layout_json TEXT NOT NULL,
        created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
      );
    `),
  ),

  60: askToMoveStoredDocuments,

  61: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS dpa (
        id INTEGER PRIMARY KEY,
        text TEXT NOT NULL,
        version INTEGER NOT NULL,
        document_config TEXT,
        created_at DATETIME,
        accepted_at DATETIME,
        sent_to_server_at DATETIME,
        doctor_name TEXT,
        doctor_code_prestataire TEXT,
        doctor_email TEXT,
        pdf_path TEXT,
        pdf_data BLOB,
        ip_address TEXT,
        system_info TEXT,
        agreement_hash TEXT,
        reading_time_seconds INTEGER,
        scroll_percentage INTEGER,
        scroll_events_count INTEGER,
        confirmations TEXT,
        signature_package_hash TEXT,
        signature_package_payload TEXT,
        agreement_rendered_text TEXT
      );
    `),
    offerDataProcessingAgreement,
  ),

  63: script(`
    CREATE TABLE IF NOT EXISTS db_editor_logs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      table_name TEXT NOT NULL,
      operation TEXT NOT NULL,
      row_id TEXT,
      old_data TEXT,
      new_data TEXT,
      user_id INTEGER,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_db_editor_logs_table_name ON db_editor_logs (table_name);
    CREATE INDEX IF NOT EXISTS idx_db_editor_logs_created_at ON db_editor_logs (created_at);
    CREATE INDEX IF NOT EXISTS idx_db_editor_logs_operation ON db_editor_logs (operation);
  `),

  67: inOrder(
    addColumns('patients', { house_number: 'TEXT DEFAULT NULL' }),
    addColumns('deleted_patients', { house_number: 'TEXT DEFAULT NULL' }),
    addColumns('certificates_travail', { icd10_code: 'TEXT DEFAULT NULL' }),
    recordTable(
      'certificates_presence',
      `created_at DATETIME, consultation_from_hour TEXT, consultation_to_hour TEXT, deleted_at DATETIME`,
    ),
  ),

  68: addColumns('certificates_travail', {
    identifiant_externe_document: 'TEXT DEFAULT NULL',
    cns_status: 'TEXT DEFAULT NULL',
    revoked_at: 'DATETIME DEFAULT NULL',
    replaced_by_id: 'INTEGER DEFAULT NULL',
  }),

  69: inOrder(
    addColumns('settings_interface_template_categories', {
      icon: 'TEXT DEFAULT NULL',
      color: 'TEXT DEFAULT NULL',
    }),
    addColumns('regibox', { start_from: 'TEXT DEFAULT NULL', delete_files: 'INTEGER DEFAULT 0' }),
  ),

  70: addColumns('certificates_presence', { accompanied_by_name: 'TEXT', updated_at: 'DATETIME' }),

  // Switches the documents' backup on wherever the database's backup is on.
  71: script(`
    INSERT OR REPLACE INTO settings (key, value)
    SELECT CASE key WHEN 'isSendBackupsV2' THEN 'isSendFilesBackupsV2' ELSE 'isLocalFilesBackupsEnabled' END, 1
    FROM settings WHERE key IN ('isSendBackupsV2', 'isLocalBackupsEnabled') AND value = '1';
  `),

  73: script(`
    CREATE TABLE IF NOT EXISTS patient_memos (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      text TEXT NOT NULL,
      created_at DATETIME NOT NULL,
      updated_at DATETIME NOT NULL,
      deleted_at DATETIME
    );
    CREATE INDEX IF NOT EXISTS idx_patient_memos_patient_id ON patient_memos (patient_id);
  `),

  75: inOrder(
    recordTable(
      'certificates_driving_license',
      `
      created_at DATETIME,
      profession TEXT,
      taille TEXT,
      poids TEXT,
      etat_general TEXT,
      diabete INTEGER DEFAULT 0,
      diabete_traitement TEXT,
      diabete_hypoglycemies INTEGER DEFAULT 0,
      diabete_complications INTEGER DEFAULT 0,
      epilepsie INTEGER DEFAULT 0,
      epilepsie_traitement TEXT,
      epilepsie_derniere_crise TEXT,
      epilepsie_plus_5_ans INTEGER DEFAULT 0,
      affection_cognitive_mms TEXT,
      antecedents_cardio INTEGER DEFAULT 0,
      cardio_defibrillateur INTEGER DEFAULT 0,
      cardio_pacemaker INTEGER DEFAULT 0,
      cardio_pontages INTEGER DEFAULT 0,
      cardio_stents INTEGER DEFAULT 0,
      cardio_acfa INTEGER DEFAULT 0,
      antecedents_cardio_details TEXT,
      apnees_sommeil INTEGER DEFAULT 0,
      apnees_compliance INTEGER DEFAULT 0,
      pratiques_addictives INTEGER DEFAULT 0,
      affections_psychiatriques INTEGER DEFAULT 0,
      autres_antecedents TEXT,
      acuite_od_sans TEXT,
      acuite_og_sans TEXT,
      acuite_bino_sans TEXT,
      acuite_od_avec TEXT,
      acuite_og_avec TEXT,
      acuite_bino_avec TEXT,
      alteration_champ_visuel INTEGER DEFAULT 0,
      permis_cd_correction_od TEXT,
      permis_cd_correction_og TEXT,
      daltonisme INTEGER DEFAULT 0,
      examen_clinique TEXT,
      avis_specialise INTEGER DEFAULT 0,
      avis_specialise_type TEXT,
      avis_specialise_details TEXT,
      restriction_aucune INTEGER DEFAULT 0,
      restriction_lunettes INTEGER DEFAULT 0,
      restriction_boite_auto INTEGER DEFAULT 0,
      restriction_autres INTEGER DEFAULT 0,
      restriction_autres_details TEXT,
      remarques_speciales TEXT,
      aptitude TEXT,
      aptitude_reference TEXT,
      categorie_permis TEXT,
      deleted_at DATETIME`,
    ),
    recordTable(
      'certificates_foreigner_medical',
      `
      created_at DATETIME,
      doctor_type TEXT,
      patient_country_origin TEXT,
      patient_stay_purpose TEXT,
      quarantine_exempt INTEGER DEFAULT 0,
      quarantine_not_exempt INTEGER DEFAULT 0,
      toxicomania_exempt INTEGER DEFAULT 0,
      toxicomania_not_exempt INTEGER DEFAULT 0,
      stay_purpose_health_exempt INTEGER DEFAULT 0,
      stay_purpose_health_not_exempt INTEGER DEFAULT 0,
      psycho_mental_exempt INTEGER DEFAULT 0,
      psycho_mental_not_exempt INTEGER DEFAULT 0,
      meets_conditions INTEGER DEFAULT 0,
      does_not_meet_conditions INTEGER DEFAULT 0,
      signature_place TEXT,
      signature_date TEXT,
      antecedents TEXT,
      traitements TEXT,
      taille TEXT,
      poids TEXT,
      pression_arterielle TEXT,
      auscultation_cardio_pulmonaire TEXT,
      examen_general TEXT,
      dermato TEXT,
      glycemie_capillaire TEXT,
      bandelette_urinaire TEXT,
      statut_vaccinal TEXT,
      statut_vaccinal_details TEXT,
      examens_biologiques INTEGER DEFAULT 0,
      examens_biologiques_details TEXT,
      deleted_at DATETIME`,
    ),
  ),

  // The tables of the second online agenda, likewise.
  76: script(`
    DROP TABLE IF EXISTS appointment_persons;
    DROP TABLE IF EXISTS appointment_files;
    DROP TABLE IF EXISTS appointment_note_files;
    DROP TABLE IF EXISTS appointment_notes;
    DROP TABLE IF EXISTS patient_keys;
    DROP TABLE IF EXISTS patients_temp;
    DROP TABLE IF EXISTS appointments;
  `),

  77: inOrder(
    addColumns('patients', { phone_clean: 'TEXT DEFAULT NULL' }),
    script(`
      UPDATE patients SET phone_clean = extract_digits(phone) WHERE phone <> '';
      CREATE INDEX IF NOT EXISTS idx_patients_phone_clean ON patients (phone_clean);
    `),
  ),

  78: inOrder(
    addColumns('certificates_driving_license', { updated_at: 'DATETIME' }),
    addColumns('certificates_foreigner_medical', { updated_at: 'DATETIME' }),
  ),

  86: inOrder(
    ...['ordonnance_sage_femme', 'ordonnance_psychomotricite', 'ordonnance_orthophonie'].map((table) =>
      script(`
        CREATE TABLE IF NOT EXISTS ${table} (
          id INTEGER PRIMARY KEY AUTOINCREMENT,
          patient_id INTEGER,
          created_at DATE,
          actes TEXT,
          date_expiration DATE DEFAULT NULL,
          deleted_at DATETIME DEFAULT NULL
        );
      `),
    ),
    addColumns('ordonnance_kinesitherapie', { date_expiration: 'DATE DEFAULT NULL' }),
    addColumns('ordonnance_compression_stocking', { date_expiration: 'DATE DEFAULT NULL' }),
  ),

  87: inOrder(
    ...['ordonnance_sage_femme', 'ordonnance_psychomotricite', 'ordonnance_orthophonie'].map((table) =>
      addColumns(table, { updated_at: 'DATETIME' }),
    ),
  ),

  // A record is read by patient, so none of its tables may need a full scan.
  88: inOrder(
    ...[
      'adult_patient_summary',
      'certificates_familiales',
      'certificates_maternite',
      'certificates_scolare',
      'certificates_travail',
      'dent_estimations',
      'imagerie_medicale',
      'invoices',
      'invoices_preview',
      'ordonnance_compression_stocking',
      'ordonnance_kinesitherapie',
      'ordonnance_orthophonie',
      'ordonnance_psychomotricite',
      'ordonnance_sage_femme',
      'pid_history',
      'pinned_patients',
      'texts',
    ].map((table) => script(`CREATE INDEX IF NOT EXISTS idx_${table}_patient_id ON ${table} (patient_id)`)),
    script('CREATE INDEX IF NOT EXISTS idx_invoices_created_at ON invoices (created_at)'),
  ),

  90: recordTable(
    'demandes_anapath_dermato',
    `
    created_at DATETIME,
    nombre_flacons TEXT,
    date_prelevement TEXT,
    heure_prelevement TEXT,
    prelevement_fixe INTEGER DEFAULT 0,
    proc_punch_biopsie INTEGER DEFAULT 0,
    proc_punch_exerese INTEGER DEFAULT 0,
    proc_shave INTEGER DEFAULT 0,
    proc_biopsie INTEGER DEFAULT 0,
    proc_exerese_chirurgicale INTEGER DEFAULT 0,
    proc_if INTEGER DEFAULT 0,
    proc_me INTEGER DEFAULT 0,
    renseignements_cliniques TEXT,
    melanocytaire_active INTEGER DEFAULT 0,
    melanocytaire_taille TEXT,
    suspicion_melanome INTEGER DEFAULT 0,
    anciennete_congenitale INTEGER DEFAULT 0,
    anciennete_recente INTEGER DEFAULT 0,
    anciennete_inconnue INTEGER DEFAULT 0,
    modif_taille INTEGER DEFAULT 0,
    modif_couleur INTEGER DEFAULT 0,
    modif_ulceration INTEGER DEFAULT 0,
    ctx_mel_traumatisme INTEGER DEFAULT 0,
    ctx_mel_biopsie_anterieure INTEGER DEFAULT 0,
    ctx_mel_uv INTEGER DEFAULT 0,
    ctx_mel_grossesse INTEGER DEFAULT 0,
    ctx_mel_naevus_dysplasique INTEGER DEFAULT 0,
    inflammatoire_active INTEGER DEFAULT 0,
    infl_unique INTEGER DEFAULT 0,
    infl_multiple INTEGER DEFAULT 0,
    infl_distribution TEXT,
    sym_prurit INTEGER DEFAULT 0,
    sym_fievre INTEGER DEFAULT 0,
    sym_autre TEXT,
    ctx_inf_immunosuppression INTEGER DEFAULT 0,
    ctx_inf_transplant INTEGER DEFAULT 0,
    ctx_inf_therapie_bio INTEGER DEFAULT 0,
    ctx_inf_arthrite INTEGER DEFAULT 0,
    ctx_inf_sarcoidose INTEGER DEFAULT 0,
    ctx_inf_crohn INTEGER DEFAULT 0,
    ctx_inf_lupus INTEGER DEFAULT 0,
    ctx_inf_autre TEXT,
    inf_hiv INTEGER DEFAULT 0,
    inf_hsv INTEGER DEFAULT 0,
    inf_tbc INTEGER DEFAULT 0,
    inf_syphilis INTEGER DEFAULT 0,
    inf_borreliose INTEGER DEFAULT 0,
    inf_autre TEXT,
    deleted_at DATETIME`,
  ),

  91: script(`
    CREATE TABLE IF NOT EXISTS consultation_data_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      consultation_data_type_id INTEGER NOT NULL REFERENCES consultation_data_types (id),
      name TEXT NOT NULL COLLATE NOCASE,
      text TEXT NOT NULL DEFAULT '',
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (consultation_data_type_id, name)
    );
    CREATE INDEX IF NOT EXISTS idx_consultation_data_templates_type
      ON consultation_data_templates (consultation_data_type_id);
  `),
};

/** Stores the first editable layout of the patient record, replacing earlier experiments. */
function resetRecordLayout(db: Database): void {
  // Step 57 passes this function to `inOrder` uncalled, and can name it above its declaration
  // because function declarations are hoisted. Both values come from a constant and no stored
  // setting is read first, so the result does not depend on what the user had arranged before. An
  // edit to `firstRecordSettings` therefore changes what step 57 writes the next time it runs.
  const { layout, historyActions } = firstRecordSettings;
  // Builds name and value pairs that `Object.fromEntries` later turns into one object, so
  // 'compression' ends up as "compression":{"mode":"panel","width":320,"unit":"px"}. The names are
  // keys of the stored JSON, not table names: 'certificateTravail' here, but
  // `certificates_travail` in the steps above. An action left out of the list gets no entry at
  // all, and a name listed twice would keep only its last pair. TypeScript infers plain arrays
  // here rather than tuples, so the object made from them is typed `any` and a misspelt field
  // would go unnoticed.
  const panels = [
    'certificateTravail',
    'certificateFamiliales',
    'certificateMaternite',
    'certificateScolare',
    'imagerieMedicale',
    'kinesitherapie',
    'compression',
  ].map((action) => [action, { mode: 'panel', width: 320, unit: 'px' }]);
  // One statement writes the three settings, so SQLite stores all of them or, on an error, none.
  // OR REPLACE relies on `key` being unique: a row already under one of these keys is deleted and
  // inserted anew, which discards its old value instead of merging it. `db.run` is a template tag,
  // so it receives the JSON strings apart from the SQL text, and they carry no quotes around them
  // here. Only the layout is indented, by two spaces; that changes the stored text but not what
  // parsing it gives.
  db.run`
    INSERT OR REPLACE INTO settings (key, value) VALUES
      ('patientLayoutConfig', ${JSON.stringify(layout, null, 2)}),
      ('patientHistoryActionsConfig', ${JSON.stringify(historyActions)}),
      ('patientHistoryActionDisplayConfig', ${JSON.stringify(Object.fromEntries(panels))})`;
}
