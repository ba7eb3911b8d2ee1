import { readResource } from '#backend/core/files/resources.ts';
import type { Database } from '../../core/database.ts';
import {
  addColumns,
  inOrder,
  type MigrationContext,
  readTemplate,
  type Step,
  script,
  storeTemplate,
  tolerant,
} from './makers.ts';

export const steps1To45: Record<number, Step> = {
  1: (db) => {
    const agreement = readResource('agreements/user-agreement.html');
    db.run`INSERT INTO user_agreement (text, version, created_at) VALUES (${agreement}, 1, datetime('now'))`;
    for (const name of ['facture-classique', 'rappel1', 'rappel2', 'tribunal', 'facture-pid']) {
      db.run`INSERT OR IGNORE INTO templates (name, html) VALUES (${name}, ${readTemplate(`templates/${name}.html`)})`;
    }
  },

  2: inOrder(
    addColumns('invoices', { bank_account_id: 'INTEGER' }),
    addColumns('doctors', { bank_accounts: 'TEXT' }),
    addColumns('patients', { maiden_name: 'TEXT' }),
    script(`
      UPDATE doctors SET bank_accounts =
        '[{"id":1,"is_cns":1},{"id":2},{"id":3},{"id":101},{"id":102},{"id":103},{"id":104},{"id":105}]';
      UPDATE invoices SET bank_account_id = 1 WHERE is_pid = 1;
    `),
  ),

  3: indexMatricules,

  4: inOrder(
    addColumns('invoices', {
      details: 'TEXT',
      v2: 'INTEGER',
      invoice_number_format: 'TEXT',
      custom_invoice_number: 'TEXT',
      econnector_response: 'TEXT',
      updated_at: 'DATETIME',
      patient_amount_2: 'INTEGER',
      paid_by_patient_at_2: 'DATETIME',
      payment_method_2: 'TEXT',
      bank_account_id_2: 'INTEGER',
    }),
    addColumns('pid_history', { deleted_at: 'DATETIME', fully_deleted_at: 'DATETIME' }),
    script(`
      CREATE TABLE IF NOT EXISTS invoices_preview (
        id INTEGER PRIMARY KEY,
        doctor_id INTEGER,
        patient_id INTEGER,
        created_at DATETIME,
        data TEXT,
        total_amount INTEGER
      );
      CREATE TABLE IF NOT EXISTS cns_invoices (
        id INTEGER PRIMARY KEY,
        kind TEXT,
        created_at DATETIME,
        from_at DATETIME,
        to_at DATETIME,
        deleted_at DATETIME
      );
    `),
  ),

  5: inOrder(
    addColumns('doctors', {
      numeroRue: 'TEXT',
      rue: 'TEXT',
      codePays: 'TEXT',
      codePostal: 'TEXT',
      localite: 'TEXT',
      telephone: 'TEXT',
    }),
    script(`
      CREATE TABLE IF NOT EXISTS machine_keys (
        private_key TEXT,
        cert TEXT,
        doctor_id INTEGER,
        machine_hash TEXT,
        UNIQUE (machine_hash, doctor_id)
      );
      CREATE TABLE IF NOT EXISTS version_history (
        version TEXT PRIMARY KEY,
        installed_at DATETIME
      );
    `),
  ),

  6: inOrder(
    addColumns('patients', {
      imported_at: 'DATETIME',
      birth_date: 'TEXT',
      no_matricule: 'INTEGER',
      sex: 'TEXT',
      updated_at: 'DATETIME',
      gecamed_physician_id: 'TEXT',
      backend_patient_id: 'INTEGER',
      additional_phone: 'TEXT',
      remote_temp_id: 'INTEGER',
      additional_insurance: 'TEXT',
      batch_id: 'INTEGER',
    }),
    script(`
      CREATE TABLE IF NOT EXISTS pinned_patients (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER
      );
    `),
  ),

  7: script(`
    CREATE TABLE IF NOT EXISTS bank_invoices (
      id INTEGER PRIMARY KEY,
      tx_id TEXT NOT NULL,
      bank_id INTEGER NOT NULL,
      amount INTEGER NOT NULL,
      received_at DATETIME,
      comment TEXT,
      sender TEXT,
      checked_at DATETIME,
      invoice_id INTEGER,
      UNIQUE (tx_id, bank_id)
    );
  `),

  8: script(`
    CREATE TABLE IF NOT EXISTS deleted_patients (
      id INTEGER,
      matricule INTEGER,
      insurance TEXT,
      title TEXT,
      name TEXT,
      maiden_name TEXT,
      surname TEXT,
      address TEXT,
      phone TEXT,
      email TEXT,
      country TEXT,
      city TEXT,
      postal_code TEXT,
      deleted_at DATETIME
    );
  `),

  9: addColumns('deleted_patients', {
    changes_history: 'TEXT',
    imported_at: 'DATETIME',
    uuid: 'BLOB',
    birth_date: 'TEXT',
    no_matricule: 'INTEGER',
    sex: 'TEXT',
    updated_at: 'DATETIME',
    gecamed_physician_id: 'TEXT',
    backend_patient_id: 'INTEGER',
    phone_clean: 'TEXT',
    additional_phone: 'TEXT',
    remote_temp_id: 'INTEGER',
    additional_insurance: 'TEXT',
  }),

  10: script(`
    CREATE TABLE IF NOT EXISTS cns_codes_official (
      id INTEGER PRIMARY KEY,
      code TEXT,
      label TEXT,
      info0 TEXT,
      info1 TEXT,
      nomenclature_no INTEGER
    );
    CREATE TABLE IF NOT EXISTS cns_codes_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT,
      codes TEXT
    );
  `),

  11: script(`
    CREATE TABLE IF NOT EXISTS cns_indexes (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      nomenclature INTEGER UNIQUE,
      name TEXT NOT NULL,
      cns_index TEXT NOT NULL,
      changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    INSERT INTO cns_indexes (nomenclature, name, cns_index) VALUES
      (90, 'Médecins', '5,1954'),
      (92, 'Médecins-dentistes', '6,6979'),
      (13, 'Orthophonistes', '13,3739'),
      (30, 'Infirmiers', '7,5679'),
      (31, 'Sages-femmes', '5,3051'),
      (37, 'Prestataires de soins palliatifs', '154,1634'),
      (39, 'Diététiciens', '51,0917'),
      (50, 'Masseurs-kinésithérapeutes', '42,9307'),
      (53, 'Psychothérapeutes', '155,0697'),
      (55, 'Rééducateurs en psychomotricité', '4,1148'),
      (60, 'Laboratoires d''analyses médicales et de biologie clinique', '0,32706'),
      (0, 'Other', '1');
  `),

  12: script(`
    CREATE TABLE IF NOT EXISTS cns_codes (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      code TEXT NOT NULL UNIQUE,
      "desc" TEXT NOT NULL,
      coefficient TEXT NOT NULL,
      added_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    INSERT INTO cns_codes (code, "desc", coefficient) VALUES
      ('3.12', 'Permis de conduire', '71,50'),
      ('3.06a', 'Petit rapport assurance', '76,00'),
      ('3.06b', 'Compagnie d’assurance – Grand rapport', '130,50'),
      ('CP8', 'Convenances personnelles', '0');
  `),

  13: inOrder(
    script(`
      CREATE TABLE template_history (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        template_name TEXT NOT NULL,
        html TEXT NOT NULL,
        updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
      );
      CREATE INDEX idx_template_name ON template_history (template_name);
      CREATE INDEX idx_template_name_updated_at ON template_history (template_name, updated_at DESC);
      INSERT INTO template_history (template_name, html) SELECT name, html FROM templates;

      CREATE TEMP TABLE template_names AS SELECT name FROM templates;
      DROP TABLE templates;
      CREATE TABLE templates (name TEXT PRIMARY KEY, type TEXT DEFAULT 'invoice');
      INSERT INTO templates (name) SELECT name FROM template_names;
      DROP TABLE template_names;

      CREATE TABLE other_payers (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        short_name TEXT NOT NULL,
        rappels BOOLEAN NOT NULL,
        is_cns BOOLEAN NOT NULL,
        is_for_new BOOLEAN NOT NULL,
        releve BOOLEAN NOT NULL,
        address TEXT
      );
      INSERT INTO other_payers (short_name, rappels, is_cns, is_for_new, releve, address) VALUES
        ('Social', 0, 1, 1, 0, 'CNS' || char(10) || 'L-2980 Luxembourg'),
        ('AAA', 0, 1, 1, 1, 'CNS' || char(10) || 'L-2980 Luxembourg'),
        ('Inconnue', 0, 1, 0, 1, 'CNS' || char(10) || 'L-2980 Luxembourg'),
        ('Tribunal', 0, 1, 0, 1, 'CNS' || char(10) || 'L-2980 Luxembourg'),
        ('R', 0, 1, 1, 0, 'CNS' || char(10) || 'L-2980 Luxembourg');
    `),
    addColumns('invoices', { other_payer_id: 'INTEGER' }),
    script(`
      CREATE INDEX idx_other_payer_id ON invoices (other_payer_id);
      UPDATE invoices SET other_payer_id = CASE payment_method WHEN 'social' THEN 1 ELSE 2 END
      WHERE payment_method IN ('social', 'aaa');

      CREATE TABLE IF NOT EXISTS cns_releves (
        id INTEGER PRIMARY KEY,
        other_payer_id INTEGER,
        created_at DATETIME,
        from_at DATETIME,
        to_at DATETIME,
        deleted_at DATETIME
      );
      INSERT INTO cns_releves (id, other_payer_id, created_at, from_at, to_at, deleted_at)
      SELECT id, CASE kind WHEN 'aaa' THEN 2 WHEN 'social' THEN 1 ELSE 0 END,
        created_at, from_at, to_at, deleted_at
      FROM cns_invoices;
      DROP TABLE cns_invoices;
    `),
  ),

  14: addColumns('cns_codes', { send_to_cns: 'INTEGER DEFAULT 0' }),

  15: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS dent_estimations (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        created_at DATETIME NOT NULL,
        deleted_at DATETIME,
        fully_deleted_at DATETIME,
        mail_at DATETIME,
        data TEXT NOT NULL,
        total_amount INTEGER NOT NULL,
        converted_to_invoice_id INTEGER
      );
    `),
    storeTemplate('devis-prothèse-dentaire', 'estimation', 'templates/devis-prothese-dentaire.html'),
  ),

  16: addColumns('dent_estimations', { kind: 'TEXT', remarks: 'TEXT', not_for_cns: 'INTEGER' }),

  17: script(`
    CREATE TABLE IF NOT EXISTS analyses_list (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      meta TEXT,
      incident_date DATE,
      incident_number TEXT,
      deleted_at DATETIME,
      uploaded_at DATETIME,
      backend_prescription_id INTEGER
    );
    CREATE TABLE IF NOT EXISTS analyse_details (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      analyse_list_id INTEGER NOT NULL,
      cns_code_id INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS analyses_list_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS analyse_details_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      analyse_list_template_id INTEGER NOT NULL,
      cns_code_id INTEGER NOT NULL
    );
  `),

  23: script(`
    CREATE TABLE IF NOT EXISTS consultation_data_types (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      is_health_parameters INTEGER,
      is_main INTEGER,
      is_active INTEGER DEFAULT 1,
      position INTEGER,
      name TEXT NOT NULL
    );
    INSERT INTO consultation_data_types (name, is_main, is_health_parameters, position) VALUES
      ('Motif de la consultation', 1, NULL, 1),
      ('Examen clinique', NULL, NULL, 2),
      ('Diagnostic', NULL, NULL, 3),
      ('Mesures', NULL, 1, 4),
      ('Traitement', NULL, NULL, 5);
    CREATE TABLE IF NOT EXISTS consultation_data (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      data TEXT NOT NULL,
      incident_date DATE,
      incident_number TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      deleted_at DATETIME
    );
    CREATE INDEX idx_patient_id ON consultation_data (patient_id);
    CREATE TABLE IF NOT EXISTS auto_savings (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      consultation_data_type_id INTEGER,
      fixed_data_type_id INTEGER,
      prescription_type_id INTEGER,
      text TEXT,
      UNIQUE (patient_id, consultation_data_type_id),
      UNIQUE (patient_id, fixed_data_type_id),
      UNIQUE (patient_id, prescription_type_id)
    );
    CREATE TABLE IF NOT EXISTS fixed_data_types (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      position INTEGER,
      is_active INTEGER DEFAULT 1
    );
    INSERT INTO fixed_data_types (name, position) VALUES
      ('Problèmes en cours', 1),
      ('Traitements chroniques', 2),
      ('Allergies', 3),
      ('Antécédents', 4);
    CREATE TABLE IF NOT EXISTS fixed_data (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      fixed_data_type_id INTEGER NOT NULL,
      text TEXT
    );
    CREATE TABLE IF NOT EXISTS fixed_data_history (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      fixed_data_id INTEGER NOT NULL REFERENCES fixed_data (id),
      text TEXT,
      changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS texts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      meta TEXT,
      incident_date DATE,
      incident_number TEXT,
      text TEXT,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS kinesitherapie (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER,
      created_at DATE,
      type_ordonnance INTEGER,
      type_traitement INTEGER,
      pathologie TEXT,
      date_intervention DATE,
      number INTEGER,
      frequency TEXT,
      traitement TEXT,
      zk10_body_part TEXT,
      zk11_body_parts TEXT,
      travel_expenses INTEGER,
      request_report INTEGER,
      remarques TEXT,
      accident_number TEXT,
      accident_date DATE,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS compression_stocking (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER,
      created_at TEXT,
      diagnostic_medical TEXT,
      date_intervention_chirurgicale TEXT,
      date_lymphatique TEXT,
      body_parts TEXT,
      nombre TEXT,
      type TEXT,
      degre_compression TEXT,
      duration_months INTEGER,
      duration_weeks INTEGER,
      duration_hours INTEGER,
      motivation TEXT,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS imagerie_medicale (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER,
      created_at DATE,
      examen TEXT,
      context TEXT,
      purpose TEXT,
      information TEXT,
      doc_id INTEGER,
      insuffisance_renale_dfg TEXT,
      autres TEXT,
      examens_anterieurs_pertinents TEXT,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS medications_cns_registry (
      id INTEGER PRIMARY KEY,
      package TEXT,
      quantity INTEGER,
      price INTEGER NOT NULL,
      coverage INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS medications_esante_registry (
      id INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      vmp_id INTEGER NOT NULL,
      is_removed BOOLEAN NOT NULL DEFAULT 0
    );
    CREATE TABLE IF NOT EXISTS medications (
      id INTEGER PRIMARY KEY,
      esante_id INTEGER,
      cns_id INTEGER,
      extra_id INTEGER
    );
    CREATE TABLE IF NOT EXISTS medications_b1cns_registry (
      cns_id INTEGER PRIMARY KEY,
      name TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS medications_vmp_registry (
      id INTEGER PRIMARY KEY,
      atc_name TEXT,
      form TEXT,
      route TEXT,
      active_ingredients_numbers TEXT
    );
    CREATE TABLE IF NOT EXISTS medications_extra_registry (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL UNIQUE,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS medication_instructions_text (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      instructions TEXT NOT NULL UNIQUE
    );
    CREATE TABLE IF NOT EXISTS medication_instructions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      medication_id INTEGER,
      instruction_text_id INTEGER,
      num INTEGER
    );
    CREATE TABLE IF NOT EXISTS medication_details (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      medication_list_id INTEGER NOT NULL,
      medication_instruction_id INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS medications_list (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      meta TEXT,
      incident_date DATE,
      incident_number TEXT,
      deleted_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS files (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT,
      type TEXT,
      source TEXT,
      source_path TEXT,
      content TEXT,
      patient_id INTEGER,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS notifications (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      file_id INTEGER,
      read_at DATETIME
    );
    CREATE TABLE IF NOT EXISTS regibox (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      type TEXT,
      path TEXT,
      is_active INTEGER
    );
  `),

  24: inOrder(
    addColumns('consultation_data', { inserted_at: 'DATETIME', batch_id: 'INTEGER' }),
    addColumns('texts', {
      is_letter: 'INTEGER',
      is_analys: 'INTEGER',
      inserted_at: 'DATETIME',
      batch_id: 'INTEGER',
      uploaded_at: 'DATETIME',
      backend_prescription_id: 'INTEGER',
    }),
    addColumns('medications', { default_instructions: 'TEXT' }),
    addColumns('medications_list', { uploaded_at: 'DATETIME', backend_prescription_id: 'INTEGER' }),
    addColumns('imagerie_medicale', { updated_at: 'DATETIME' }),
  ),

  25: inOrder(
    addColumns('files', {
      parent_id: 'INTEGER',
      title: 'TEXT',
      description: 'TEXT',
      content_type: 'INTEGER',
      batch_id: 'INTEGER',
      backend_file_id: 'INTEGER',
      uploaded_at: 'DATETIME',
      regibox_reference: 'TEXT',
      regibox_examination_status: 'TEXT',
      regibox_titles: 'TEXT',
      regibox_has_lab_data: 'INTEGER',
    }),
    addColumns('notifications', { status: 'TEXT' }),
  ),

  26: inOrder(
    addColumns('user_agreement', { type: 'TEXT' }),
    script(`
      UPDATE user_agreement SET type = 'zuv'
      WHERE id = (SELECT id FROM user_agreement WHERE type IS NULL ORDER BY id LIMIT 1);
    `),
    (db) => db.run`
      INSERT INTO user_agreement (text, version, created_at, type)
      VALUES (${readResource('agreements/user-agreement-full.html')}, 1, datetime('now'), 'full')`,
  ),

  27: script(`
    CREATE TEMP TABLE single_releves AS SELECT * FROM cns_releves;
    DROP TABLE cns_releves;
    CREATE TABLE cns_releves (
      id INTEGER PRIMARY KEY,
      other_payer_ids JSON,
      type TEXT,
      created_at DATETIME,
      from_at DATETIME,
      to_at DATETIME,
      deleted_at DATETIME
    );
    INSERT INTO cns_releves (id, other_payer_ids, type, created_at, from_at, to_at, deleted_at)
    SELECT id, json_array(other_payer_id),
      CASE WHEN other_payer_id IN (1, 2) THEN 'tp' WHEN other_payer_id IN (3, 4) THEN 'tp_ad' END,
      created_at, from_at, to_at, deleted_at
    FROM single_releves;
    DROP TABLE single_releves;
  `),

  31: inOrder(
    addColumns('invoices', { cns_bank_account_id: 'INTEGER' }),
    script(`
      UPDATE invoices SET cns_bank_account_id = bank_account_id, bank_account_id = NULL
      WHERE bank_account_id IN (1, 2, 3);

      CREATE TABLE settings_interface_payment_methods (
        id INTEGER PRIMARY KEY,
        bank_id INTEGER,
        name TEXT,
        history_pid INTEGER,
        history_classic INTEGER,
        new_pid INTEGER,
        new_classic INTEGER
      );
      INSERT INTO settings_interface_payment_methods
        (bank_id, name, history_pid, history_classic, new_pid, new_classic) VALUES
        (NULL, 'visa', 0, 0, 0, 0),
        (NULL, 'mastercard', 0, 0, 0, 0),
        (NULL, 'cash', 1, 1, 1, 1),
        (NULL, 'v-pay', 0, 0, 0, 0),
        (NULL, 'cns', 1, 0, 1, 0),
        (NULL, 'card', 1, 1, 1, 1),
        (101, NULL, 1, 1, 1, 1),
        (102, NULL, 1, 1, 1, 1),
        (103, NULL, 1, 1, 1, 1),
        (104, NULL, 1, 1, 1, 1),
        (105, NULL, 1, 1, 1, 1);
    `),
  ),

  32: addColumns('settings_interface_payment_methods', { label: 'TEXT' }),

  33: script(`
    CREATE TABLE texts_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      text TEXT
    );
    CREATE TABLE medications_list_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL
    );
    CREATE TABLE medication_details_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      medication_list_template_id INTEGER NOT NULL,
      medication_instruction_id INTEGER NOT NULL
    );
  `),

  34: script(`
    CREATE TABLE certificates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      from_date TEXT,
      to_date TEXT,
      is_incap_work INTEGER,
      is_incap_school INTEGER,
      is_incap_sport INTEGER,
      other TEXT,
      consultation_date TEXT,
      consultation_from_hour TEXT,
      consultation_to_hour TEXT,
      sortie_autorisee INTEGER,
      created_at TEXT,
      reason_maladie INTEGER,
      reason_accident INTEGER,
      reason_prolongation INTEGER,
      deleted_at TEXT
    );
  `),

  35: inOrder(
    addColumns('invoices', { parent_id: 'INTEGER' }),
    addColumns('compression_stocking', { accident_number: 'TEXT', accident_date: 'DATE' }),
    script(`
      ALTER TABLE kinesitherapie RENAME TO ordonnance_kinesitherapie;
      ALTER TABLE compression_stocking RENAME TO ordonnance_compression_stocking;

      CREATE TABLE certificates_scolare (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        from_date DATE,
        to_date DATE,
        is_incap_work INTEGER,
        is_incap_school INTEGER,
        is_incap_sport INTEGER,
        other TEXT,
        consultation_date DATE,
        consultation_from_hour TEXT,
        consultation_to_hour TEXT,
        sortie_autorisee INTEGER,
        created_at DATETIME,
        reason_maladie INTEGER,
        reason_accident INTEGER,
        reason_prolongation INTEGER,
        deleted_at DATETIME
      );
      INSERT INTO certificates_scolare SELECT * FROM certificates;
      DROP TABLE certificates;

      CREATE TABLE certificates_travail (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        created_at DATETIME,
        incident_date DATE,
        incident_number TEXT,
        start_date_of_work_incapacity DATE,
        end_date_of_work_incapacity DATE,
        hospitalization BOOL,
        authorized_leave BOOL,
        diagnosis_code TEXT,
        cas BOOL,
        cas_number INTEGER,
        third_party_involvement BOOL,
        third_party_incident_date DATE,
        deleted_at DATETIME
      );
      CREATE TABLE certificates_familiales (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        created_at DATETIME,
        minor_patient_matricule INTEGER,
        minor_patient_last_name TEXT,
        minor_patient_first_name TEXT,
        start_date_of_incapacity DATE,
        end_date_of_incapacity DATE,
        hospitalization BOOL,
        extension BOOL,
        deleted_at DATETIME
      );
      CREATE TABLE certificates_maternite (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        patient_id INTEGER NOT NULL,
        created_at DATETIME,
        estimated_due_date DATE,
        deleted_at DATETIME
      );

      INSERT OR IGNORE INTO templates (name, type) VALUES ('lettre', 'ordonnance');
    `),
    tolerant(storeTemplate('lettre', 'ordonnance', 'templates/lettre.html')),
  ),

  36: inOrder(
    addColumns('certificates_scolare', { is_incap_precoce: 'INTEGER', updated_at: 'DATETIME' }),
    ...['certificates_travail', 'certificates_familiales', 'certificates_maternite'].map((table) =>
      addColumns(table, {
        identifiant_externe_document: 'TEXT',
        revoked_at: 'DATETIME',
        replaced_by_id: 'INTEGER',
        cns_response: 'TEXT',
        sent_at: 'DATETIME',
        updated_at: 'DATETIME',
        cns_send_state: 'TEXT',
        cns_send_request_id: 'TEXT',
        cns_send_document_id: 'TEXT',
        cns_send_payload: 'TEXT',
        cns_send_response: 'TEXT',
        cns_send_sent_at: 'TEXT',
      }),
    ),
    addColumns('ordonnance_kinesitherapie', { updated_at: 'DATETIME' }),
    addColumns('ordonnance_compression_stocking', { updated_at: 'DATETIME' }),
  ),

  39: inOrder(
    (_, context) => context.completeClientSettings(),
    tolerant(resealBackupPassword, 'backupPasswordDecrypted error'),
  ),

  43: tolerant(resealBackupPassword, 'backupPasswordDecrypted error'),

  45: inOrder(
    script(`
      CREATE TABLE settings_interface_template_categories (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        template_type_id INTEGER,
        name TEXT
      );
    `),
    addColumns('texts_templates', { template_category_id: 'INTEGER' }),
    addColumns('analyses_list_templates', { template_category_id: 'INTEGER' }),
    addColumns('medications_list_templates', { template_category_id: 'INTEGER' }),
  ),
};

/** Two cards may share a matricule in an old database: then it goes on without the index. */
function indexMatricules(db: Database): void {
  const shared = db.all<{ matricule: number; count: number }>`
    SELECT matricule, count(*) AS count FROM patients GROUP BY matricule HAVING count(*) > 1`;
  for (const { matricule, count } of shared) console.log(`Matricule: ${matricule}, Count: ${count}`);
  if (shared.length === 0) db.script('CREATE UNIQUE INDEX index_matricule ON patients (matricule)');
}

/** Re-encrypts the backup password in the form that the backup writer reads. */
function resealBackupPassword(db: Database, { secure }: MigrationContext): void {
  const sealed = db.value<string>`SELECT value FROM settings WHERE key = 'backupPassword'`;
  if (!sealed) return;
  const password = secure.decrypt(sealed);
  if (!password) return;
  db.run`
    INSERT OR REPLACE INTO settings (key, value) VALUES ('backupPasswordDecrypted', ${secure.encrypt(password)})`;
}
