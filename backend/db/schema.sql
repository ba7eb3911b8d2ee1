CREATE TABLE adult_patient_summary (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  data_json TEXT NOT NULL,
  sent_to_esante_at DATETIME DEFAULT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_adult_patient_summary_patient_id ON adult_patient_summary (patient_id);

CREATE TABLE analyse_details (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  analyse_list_id INTEGER NOT NULL,
  cns_code_id INTEGER NOT NULL
);

CREATE TABLE analyse_details_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  analyse_list_template_id INTEGER NOT NULL,
  cns_code_id INTEGER NOT NULL
);

CREATE TABLE analyses_list (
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

CREATE TABLE analyses_list_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  template_category_id INTEGER
);

CREATE TABLE auto_savings (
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

CREATE TABLE bank_invoices (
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

CREATE TABLE certificates_driving_license (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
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
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_certificates_driving_license_patient_id ON certificates_driving_license (patient_id);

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
  deleted_at DATETIME,
  identifiant_externe_document TEXT,
  revoked_at DATETIME,
  replaced_by_id INTEGER,
  cns_response TEXT,
  sent_at DATETIME,
  updated_at DATETIME,
  cns_send_state TEXT,
  cns_send_request_id TEXT,
  cns_send_document_id TEXT,
  cns_send_payload TEXT,
  cns_send_response TEXT,
  cns_send_sent_at TEXT,
  parent_patient_matricule INTEGER,
  parent_patient_last_name TEXT,
  parent_patient_first_name TEXT,
  parent_patient_maiden_name TEXT
);
CREATE INDEX idx_certificates_familiales_patient_id ON certificates_familiales (patient_id);

CREATE TABLE certificates_foreigner_medical (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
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
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_certificates_foreigner_medical_patient_id ON certificates_foreigner_medical (patient_id);

CREATE TABLE certificates_maternite (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  estimated_due_date DATE,
  deleted_at DATETIME,
  identifiant_externe_document TEXT,
  revoked_at DATETIME,
  replaced_by_id INTEGER,
  cns_response TEXT,
  sent_at DATETIME,
  updated_at DATETIME,
  cns_send_state TEXT,
  cns_send_request_id TEXT,
  cns_send_document_id TEXT,
  cns_send_payload TEXT,
  cns_send_response TEXT,
  cns_send_sent_at TEXT
);
CREATE INDEX idx_certificates_maternite_patient_id ON certificates_maternite (patient_id);

CREATE TABLE certificates_presence (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  consultation_from_hour TEXT,
  consultation_to_hour TEXT,
  deleted_at DATETIME,
  accompanied_by_name TEXT,
  updated_at DATETIME
);
CREATE INDEX idx_certificates_presence_patient_id ON certificates_presence (patient_id);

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
  deleted_at DATETIME,
  is_incap_precoce INTEGER,
  updated_at DATETIME
);
CREATE INDEX idx_certificates_scolare_patient_id ON certificates_scolare (patient_id);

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
  deleted_at DATETIME,
  identifiant_externe_document TEXT,
  revoked_at DATETIME,
  replaced_by_id INTEGER,
  cns_response TEXT,
  sent_at DATETIME,
  updated_at DATETIME,
  cns_send_state TEXT,
  cns_send_request_id TEXT,
  cns_send_document_id TEXT,
  cns_send_payload TEXT,
  cns_send_response TEXT,
  cns_send_sent_at TEXT,
  icd10_code TEXT DEFAULT NULL,
  cns_status TEXT DEFAULT NULL
);
CREATE INDEX idx_certificates_travail_patient_id ON certificates_travail (patient_id);

CREATE TABLE cns_codes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  code TEXT NOT NULL UNIQUE,
  "desc" TEXT NOT NULL,
  coefficient TEXT NOT NULL,
  added_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  changed_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  send_to_cns INTEGER DEFAULT 0
);

CREATE TABLE cns_codes_official (
  id INTEGER PRIMARY KEY,
  code TEXT,
  label TEXT,
  info0 TEXT,
  info1 TEXT,
  nomenclature_no INTEGER
);

CREATE TABLE cns_codes_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT,
  codes TEXT
);

CREATE TABLE cns_indexes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  nomenclature INTEGER UNIQUE,
  name TEXT NOT NULL,
  cns_index TEXT NOT NULL,
  changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE cns_releves (
  id INTEGER PRIMARY KEY,
  other_payer_ids JSON,
  type TEXT,
  created_at DATETIME,
  from_at DATETIME,
  to_at DATETIME,
  deleted_at DATETIME
);

CREATE TABLE consultation_data (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  data TEXT NOT NULL,
  incident_date DATE,
  incident_number TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  deleted_at DATETIME,
  inserted_at DATETIME,
  batch_id INTEGER
);
CREATE INDEX idx_patient_id ON consultation_data (patient_id);

CREATE TABLE consultation_data_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  consultation_data_type_id INTEGER NOT NULL REFERENCES consultation_data_types (id),
  name TEXT NOT NULL COLLATE NOCASE,
  text TEXT NOT NULL DEFAULT '',
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (consultation_data_type_id, name)
);
CREATE INDEX idx_consultation_data_templates_type ON consultation_data_templates (consultation_data_type_id);

CREATE TABLE consultation_data_types (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  is_health_parameters INTEGER,
  is_main INTEGER,
  is_active INTEGER DEFAULT 1,
  position INTEGER,
  name TEXT NOT NULL
);

CREATE TABLE db_editor_logs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  table_name TEXT NOT NULL,
  operation TEXT NOT NULL,
  row_id TEXT,
  old_data TEXT,
  new_data TEXT,
  user_id INTEGER,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_db_editor_logs_created_at ON db_editor_logs (created_at);
CREATE INDEX idx_db_editor_logs_operation ON db_editor_logs (operation);
CREATE INDEX idx_db_editor_logs_table_name ON db_editor_logs (table_name);

CREATE TABLE deleted_patients (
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
  deleted_at DATETIME,
  changes_history TEXT,
  imported_at DATETIME,
  uuid BLOB,
  birth_date TEXT,
  no_matricule INTEGER,
  sex TEXT,
  updated_at DATETIME,
  gecamed_physician_id TEXT,
  backend_patient_id INTEGER,
  phone_clean TEXT,
  additional_phone TEXT,
  remote_temp_id INTEGER,
  additional_insurance TEXT,
  house_number TEXT DEFAULT NULL
);

CREATE TABLE demandes_anapath_dermato (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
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
  deleted_at DATETIME
);
CREATE INDEX idx_demandes_anapath_dermato_patient_id ON demandes_anapath_dermato (patient_id);

CREATE TABLE dent_estimations (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME NOT NULL,
  deleted_at DATETIME,
  fully_deleted_at DATETIME,
  mail_at DATETIME,
  data TEXT NOT NULL,
  total_amount INTEGER NOT NULL,
  converted_to_invoice_id INTEGER,
  kind TEXT,
  remarks TEXT,
  not_for_cns INTEGER
);
CREATE INDEX idx_dent_estimations_patient_id ON dent_estimations (patient_id);

CREATE TABLE doctors (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  title TEXT NOT NULL,
  name TEXT NOT NULL,
  surname TEXT NOT NULL,
  private_key TEXT,
  cert TEXT,
  health_id TEXT NOT NULL,
  code_prestataire TEXT NOT NULL,
  details TEXT,
  address TEXT,
  bank_details TEXT,
  deleted_at DATETIME,
  changes_history TEXT,
  chat_token TEXT,
  bank_accounts TEXT,
  numeroRue TEXT,
  rue TEXT,
  codePays TEXT,
  codePostal TEXT,
  localite TEXT,
  telephone TEXT,
  fax TEXT DEFAULT NULL,
  email TEXT DEFAULT NULL,
  specialty_v2 INTEGER DEFAULT NULL,
  specialty_v2_text TEXT DEFAULT NULL
);

CREATE TABLE dpa (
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

CREATE TABLE files (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT,
  type TEXT,
  source TEXT,
  source_path TEXT,
  content TEXT,
  patient_id INTEGER,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  parent_id INTEGER,
  title TEXT,
  description TEXT,
  content_type INTEGER,
  batch_id INTEGER,
  backend_file_id INTEGER,
  uploaded_at DATETIME,
  regibox_reference TEXT,
  regibox_examination_status TEXT,
  regibox_titles TEXT,
  regibox_has_lab_data INTEGER,
  uuid BLOB DEFAULT NULL,
  patient_uuid BLOB DEFAULT NULL
);
CREATE UNIQUE INDEX idx_files_uuid ON files (uuid);

CREATE TABLE fixed_data (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  fixed_data_type_id INTEGER NOT NULL,
  text TEXT
);

CREATE TABLE fixed_data_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  fixed_data_id INTEGER NOT NULL REFERENCES fixed_data (id),
  text TEXT,
  changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE fixed_data_types (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  position INTEGER,
  is_active INTEGER DEFAULT 1
);

CREATE TABLE growth_percentiles (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  type TEXT NOT NULL,
  sex TEXT NOT NULL,
  month INTEGER NOT NULL,
  p3 REAL,
  p50 REAL,
  p97 REAL,
  p25 REAL,
  p75 REAL,
  UNIQUE (type, sex, month)
);
CREATE INDEX idx_growth_percentiles_type_sex ON growth_percentiles (type, sex);

CREATE TABLE imagerie_medicale (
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
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_imagerie_medicale_patient_id ON imagerie_medicale (patient_id);

CREATE TABLE invoices (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  doctor_id INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  created_at DATETIME NOT NULL,
  is_pid BOOLEAN NOT NULL DEFAULT 1,
  data TEXT NOT NULL,
  patient_amount INTEGER NOT NULL,
  cns_amount INTEGER NOT NULL,
  total_amount INTEGER NOT NULL,
  paid_by_cns_at DATETIME,
  paid_by_patient_at DATETIME,
  mail_at DATETIME,
  rappel1_at DATETIME,
  rappel2_at DATETIME,
  tribunal_at DATETIME,
  deleted_at DATETIME,
  changes_history TEXT,
  payment_method TEXT,
  fully_deleted_at DATETIME,
  bank_account_id INTEGER,
  details TEXT,
  v2 INTEGER,
  invoice_number_format TEXT,
  custom_invoice_number TEXT,
  econnector_response TEXT,
  updated_at DATETIME,
  patient_amount_2 INTEGER,
  paid_by_patient_at_2 DATETIME,
  payment_method_2 TEXT,
  bank_account_id_2 INTEGER,
  other_payer_id INTEGER,
  cns_bank_account_id INTEGER,
  parent_id INTEGER
);
CREATE INDEX idx_invoices_created_at ON invoices (created_at);
CREATE INDEX idx_invoices_patient_id ON invoices (patient_id);
CREATE INDEX idx_other_payer_id ON invoices (other_payer_id);

CREATE TABLE invoices_preview (
  id INTEGER PRIMARY KEY,
  doctor_id INTEGER,
  patient_id INTEGER,
  created_at DATETIME,
  data TEXT,
  total_amount INTEGER
);
CREATE INDEX idx_invoices_preview_patient_id ON invoices_preview (patient_id);

CREATE TABLE machine_keys (
  private_key TEXT,
  cert TEXT,
  doctor_id INTEGER,
  machine_hash TEXT,
  UNIQUE (machine_hash, doctor_id)
);

CREATE TABLE medication_details (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  medication_list_id INTEGER NOT NULL,
  medication_instruction_id INTEGER NOT NULL
);

CREATE TABLE medication_details_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  medication_list_template_id INTEGER NOT NULL,
  medication_instruction_id INTEGER NOT NULL
);

CREATE TABLE medication_instructions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  medication_id INTEGER,
  instruction_text_id INTEGER,
  num INTEGER
);

CREATE TABLE medication_instructions_text (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  instructions TEXT NOT NULL UNIQUE
);

CREATE TABLE medications (
  id INTEGER PRIMARY KEY,
  esante_id INTEGER,
  cns_id INTEGER,
  extra_id INTEGER,
  default_instructions TEXT
);

CREATE TABLE medications_b1cns_registry (
  cns_id INTEGER PRIMARY KEY,
  name TEXT NOT NULL
);

CREATE TABLE medications_cns_registry (
  id INTEGER PRIMARY KEY,
  package TEXT,
  quantity INTEGER,
  price INTEGER NOT NULL,
  coverage INTEGER NOT NULL
);

CREATE TABLE medications_esante_registry (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  vmp_id INTEGER NOT NULL,
  is_removed BOOLEAN NOT NULL DEFAULT 0
);

CREATE TABLE medications_extra_registry (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL UNIQUE,
  deleted_at DATETIME
);

CREATE TABLE medications_list (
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

CREATE TABLE medications_list_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  template_category_id INTEGER
);

CREATE TABLE medications_vmp_registry (
  id INTEGER PRIMARY KEY,
  atc_name TEXT,
  form TEXT,
  route TEXT,
  active_ingredients_numbers TEXT
);

CREATE TABLE migrations (
  id INTEGER PRIMARY KEY,
  created_at DATETIME
);

CREATE TABLE notifications (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  file_id INTEGER,
  read_at DATETIME,
  status TEXT
);

CREATE TABLE ordonnance_compression_stocking (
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
  deleted_at DATETIME,
  accident_number TEXT,
  accident_date DATE,
  updated_at DATETIME,
  date_expiration DATE DEFAULT NULL
);
CREATE INDEX idx_ordonnance_compression_stocking_patient_id ON ordonnance_compression_stocking (patient_id);

CREATE TABLE ordonnance_kinesitherapie (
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
  deleted_at DATETIME,
  updated_at DATETIME,
  date_expiration DATE DEFAULT NULL
);
CREATE INDEX idx_ordonnance_kinesitherapie_patient_id ON ordonnance_kinesitherapie (patient_id);

CREATE TABLE ordonnance_orthophonie (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME
);
CREATE INDEX idx_ordonnance_orthophonie_patient_id ON ordonnance_orthophonie (patient_id);

CREATE TABLE ordonnance_psychomotricite (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME
);
CREATE INDEX idx_ordonnance_psychomotricite_patient_id ON ordonnance_psychomotricite (patient_id);

CREATE TABLE ordonnance_sage_femme (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME
);
CREATE INDEX idx_ordonnance_sage_femme_patient_id ON ordonnance_sage_femme (patient_id);

CREATE TABLE other_payers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  short_name TEXT NOT NULL,
  rappels BOOLEAN NOT NULL,
  is_cns BOOLEAN NOT NULL,
  is_for_new BOOLEAN NOT NULL,
  releve BOOLEAN NOT NULL,
  address TEXT
);

CREATE TABLE patient_layout_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  layout_json TEXT NOT NULL,
  created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE patient_memos (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  text TEXT NOT NULL,
  created_at DATETIME NOT NULL,
  updated_at DATETIME NOT NULL,
  deleted_at DATETIME
);
CREATE INDEX idx_patient_memos_patient_id ON patient_memos (patient_id);

CREATE TABLE patients (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  matricule INTEGER NOT NULL,
  insurance TEXT,
  title TEXT NOT NULL,
  name TEXT NOT NULL,
  surname TEXT NOT NULL,
  address TEXT NOT NULL,
  phone TEXT,
  email TEXT,
  country TEXT,
  city TEXT,
  postal_code TEXT,
  deleted_at DATETIME,
  changes_history TEXT,
  maiden_name TEXT,
  imported_at DATETIME,
  birth_date TEXT,
  no_matricule INTEGER,
  sex TEXT,
  updated_at DATETIME,
  gecamed_physician_id TEXT,
  backend_patient_id INTEGER,
  additional_phone TEXT,
  remote_temp_id INTEGER,
  additional_insurance TEXT,
  batch_id INTEGER,
  uuid BLOB DEFAULT NULL,
  house_number TEXT DEFAULT NULL,
  phone_clean TEXT DEFAULT NULL
);
CREATE INDEX idx_patients_phone ON patients (phone);
CREATE INDEX idx_patients_phone_clean ON patients (phone_clean);
CREATE UNIQUE INDEX idx_patients_uuid ON patients (uuid);
CREATE UNIQUE INDEX index_matricule ON patients (matricule);

CREATE TABLE pid_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  invoice_id INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  doctor_id INTEGER NOT NULL,
  pid_id TEXT NOT NULL,
  created_at DATETIME NOT NULL,
  data TEXT NOT NULL,
  patient_amount INTEGER NOT NULL,
  cns_amount INTEGER NOT NULL,
  total_amount INTEGER NOT NULL,
  status INTEGER NOT NULL,
  deleted_at DATETIME,
  fully_deleted_at DATETIME
);
CREATE INDEX idx_pid_history_patient_id ON pid_history (patient_id);

CREATE TABLE pinned_patients (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER
);
CREATE INDEX idx_pinned_patients_patient_id ON pinned_patients (patient_id);

CREATE TABLE regibox (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  type TEXT,
  path TEXT,
  is_active INTEGER,
  start_from TEXT DEFAULT NULL,
  delete_files INTEGER DEFAULT 0
);

CREATE TABLE settings (
  key TEXT PRIMARY KEY,
  value TEXT
);

CREATE TABLE settings_interface_payment_methods (
  id INTEGER PRIMARY KEY,
  bank_id INTEGER,
  name TEXT,
  history_pid INTEGER,
  history_classic INTEGER,
  new_pid INTEGER,
  new_classic INTEGER,
  label TEXT
);

CREATE TABLE settings_interface_template_categories (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  template_type_id INTEGER,
  name TEXT,
  icon TEXT DEFAULT NULL,
  color TEXT DEFAULT NULL
);

CREATE TABLE template_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  template_name TEXT NOT NULL,
  html TEXT NOT NULL,
  updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_template_name ON template_history (template_name);
CREATE INDEX idx_template_name_updated_at ON template_history (template_name, updated_at DESC);

CREATE TABLE templates (
  name TEXT PRIMARY KEY,
  type TEXT DEFAULT 'invoice'
);

CREATE TABLE texts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  meta TEXT,
  incident_date DATE,
  incident_number TEXT,
  text TEXT,
  deleted_at DATETIME,
  is_letter INTEGER,
  is_analys INTEGER,
  inserted_at DATETIME,
  batch_id INTEGER,
  uploaded_at DATETIME,
  backend_prescription_id INTEGER
);
CREATE INDEX idx_texts_patient_id ON texts (patient_id);

CREATE TABLE texts_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  text TEXT,
  template_category_id INTEGER
);

CREATE TABLE user_agreement (
  id INTEGER PRIMARY KEY,
  text TEXT NOT NULL,
  version INTEGER NOT NULL,
  postponed INTEGER NOT NULL DEFAULT 0,
  postponed_at DATETIME,
  created_at DATETIME,
  accepted_at DATETIME,
  type TEXT,
  agreement_rendered_text TEXT,
  signature_package_payload TEXT,
  doctor_name TEXT,
  doctor_code_prestataire TEXT,
  pdf_path TEXT,
  sent_to_server_at DATETIME,
  ip_address TEXT,
  system_info TEXT,
  agreement_hash TEXT,
  reading_time_seconds INTEGER,
  scroll_percentage INTEGER,
  scroll_events_count INTEGER,
  acceptance_statement TEXT,
  signature_package_hash TEXT,
  doctor_email TEXT,
  pdf_data BLOB,
  document_config TEXT,
  confirmations TEXT,
  requires_accepted_type TEXT,
  requires_accepted_version_min INTEGER,
  requires_accepted_version_max INTEGER
);

CREATE TABLE user_agreement_audit_log (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  agreement_id INTEGER NOT NULL REFERENCES user_agreement (id),
  action TEXT NOT NULL,
  timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
  details TEXT
);

CREATE TABLE users (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  password TEXT NOT NULL,
  denied_permissions TEXT NOT NULL DEFAULT '[]',
  is_admin INTEGER NOT NULL DEFAULT 0,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  name TEXT
);
CREATE INDEX idx_users_is_admin ON users (is_admin);

CREATE TABLE version_history (
  version TEXT PRIMARY KEY,
  installed_at DATETIME
);
