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
CREATE INDEX idx_analyse_details_analyse_list_id ON analyse_details (analyse_list_id);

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
CREATE INDEX idx_analyses_list_patient_id ON analyses_list (patient_id);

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
  begun_at TEXT,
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

CREATE TABLE calendar_appointment_persons (
  appointment_id INTEGER NOT NULL,
  person_id INTEGER NOT NULL,
  PRIMARY KEY (appointment_id, person_id)
);
CREATE INDEX idx_calendar_appointment_persons_person ON calendar_appointment_persons (person_id, appointment_id);

CREATE TABLE calendar_appointments (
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
CREATE INDEX idx_calendar_appointments_length ON calendar_appointments (julianday(end_at) - julianday(start_at));
CREATE INDEX idx_calendar_appointments_note_type ON calendar_appointments (note_type_id) WHERE note_type_id IS NOT NULL;
CREATE INDEX idx_calendar_appointments_parent ON calendar_appointments (parent_id);
CREATE INDEX idx_calendar_appointments_temp ON calendar_appointments (patient_temp_id);
CREATE INDEX idx_calendar_appointments_time ON calendar_appointments (start_at, end_at);

CREATE TABLE calendar_booking_requests (
  request_key TEXT PRIMARY KEY,
  appointment_id INTEGER NOT NULL
);

CREATE TABLE calendar_copy_appointments (
  id INTEGER NOT NULL,
  person_id INTEGER NOT NULL,
  start_at TEXT NOT NULL,
  end_at TEXT NOT NULL,
  json TEXT NOT NULL,
  saved_at TEXT NOT NULL,
  PRIMARY KEY (person_id, id)
);
CREATE INDEX idx_calendar_copy_appointments_time ON calendar_copy_appointments (person_id, start_at, end_at);

CREATE TABLE calendar_copy_responses (
  endpoint TEXT PRIMARY KEY,
  json TEXT NOT NULL,
  saved_at TEXT NOT NULL
);

CREATE TABLE calendar_note_types (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  color TEXT DEFAULT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE calendar_person_working_hours (
  id INTEGER PRIMARY KEY,
  person_id INTEGER NOT NULL,
  day_of_week INTEGER NOT NULL,
  start_time TEXT NOT NULL,
  end_time TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_calendar_person_working_hours_person ON calendar_person_working_hours (person_id, day_of_week, start_time);

CREATE TABLE calendar_person_working_hours_exceptions (
  id INTEGER PRIMARY KEY,
  person_id INTEGER NOT NULL,
  status TEXT NOT NULL,
  start_at TEXT NOT NULL,
  end_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_calendar_person_exceptions_person ON calendar_person_working_hours_exceptions (person_id, start_at);

CREATE TABLE calendar_persons (
  id INTEGER PRIMARY KEY,
  full_name TEXT NOT NULL,
  role_id INTEGER NOT NULL DEFAULT 1,
  is_selectable_as_parent INTEGER NOT NULL DEFAULT 0,
  is_selectable_as_child INTEGER NOT NULL DEFAULT 0,
  show_school_holidays INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE calendar_reason_persons (
  reason_id INTEGER NOT NULL,
  person_id INTEGER NOT NULL,
  is_main INTEGER NOT NULL DEFAULT 1,
  PRIMARY KEY (reason_id, person_id)
);
CREATE INDEX idx_calendar_reason_persons_person ON calendar_reason_persons (person_id, reason_id);

CREATE TABLE calendar_reasons (
  id INTEGER PRIMARY KEY,
  reason_name TEXT NOT NULL,
  color TEXT DEFAULT NULL,
  duration_minutes INTEGER NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE calendar_temp_patients (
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
CREATE INDEX idx_calendar_temp_patients_external ON calendar_temp_patients (external_patient_id);

CREATE TABLE calendar_transfer_map (
  kind TEXT NOT NULL,
  local_id INTEGER NOT NULL,
  backend_id INTEGER NOT NULL,
  hash TEXT NOT NULL,
  transferred_at TEXT NOT NULL,
  PRIMARY KEY (kind, local_id)
);

CREATE TABLE certificates_armee (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_certificates_armee_patient_id ON certificates_armee (patient_id);

CREATE TABLE certificates_cure_mondorf (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_certificates_cure_mondorf_patient_id ON certificates_cure_mondorf (patient_id);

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
  parent_patient_maiden_name TEXT,
  patient_type TEXT DEFAULT NULL,
  parent_no_matricule INTEGER DEFAULT 0,
  parent_birth_date DATE DEFAULT NULL,
  minor_no_matricule INTEGER DEFAULT 0,
  minor_birth_date DATE DEFAULT NULL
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

CREATE TABLE certificates_schengen (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_certificates_schengen_patient_id ON certificates_schengen (patient_id);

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
  updated_at DATETIME,
  is_incap_creche INTEGER,
  is_incap_maison_relais INTEGER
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

CREATE TABLE chat_broadcasts_cache (
  broadcast_id INTEGER PRIMARY KEY,
  sender_role TEXT,
  content TEXT,
  total_recipients INTEGER,
  created_at DATETIME,
  edited_at DATETIME,
  deleted_at DATETIME
);

CREATE TABLE chat_conversations (
  backend_patient_id INTEGER PRIMARY KEY,
  conversation_id INTEGER NOT NULL,
  external_patient_id INTEGER,
  last_message_at TEXT,
  last_message_id INTEGER,
  last_message_sender_role TEXT,
  last_personal_message_id INTEGER,
  last_personal_sender_role TEXT,
  doctor_unread_count INTEGER NOT NULL DEFAULT 0,
  doctor_muted INTEGER NOT NULL DEFAULT 0,
  doctor_dismissed_message_id INTEGER,
  doctor_last_read_message_id INTEGER,
  blocked INTEGER NOT NULL DEFAULT 0,
  refused_card TEXT
);
CREATE INDEX idx_chat_conversations_last ON chat_conversations (last_message_at);

CREATE TABLE chat_messages_cache (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  backend_message_id INTEGER,
  backend_conversation_id INTEGER,
  backend_patient_id INTEGER,
  sender_role TEXT,
  is_broadcast INTEGER DEFAULT 0,
  broadcast_id INTEGER,
  reply_to_message_id INTEGER,
  media_group_id TEXT,
  local_user_id INTEGER,
  reactions_json TEXT,
  body TEXT,
  lang TEXT,
  body_translated TEXT,
  translated_lang TEXT,
  file_json TEXT,
  edited_at DATETIME,
  deleted_at DATETIME,
  created_at DATETIME,
  is_unreadable INTEGER NOT NULL DEFAULT 0,
  reply_excerpt TEXT,
  client_msg_id TEXT
);
CREATE UNIQUE INDEX idx_chat_cache_backend_message ON chat_messages_cache (backend_message_id);
CREATE INDEX idx_chat_cache_client_id ON chat_messages_cache (client_msg_id) WHERE client_msg_id IS NOT NULL;
CREATE INDEX idx_chat_cache_patient ON chat_messages_cache (backend_patient_id, backend_message_id);

CREATE TABLE chat_sends (
  client_msg_id TEXT PRIMARY KEY,
  backend_patient_id INTEGER NOT NULL,
  content TEXT NOT NULL,
  tried_at TEXT NOT NULL
);

CREATE TABLE chat_sync_state (
  key TEXT PRIMARY KEY,
  value TEXT
);

CREATE TABLE chronic_treatment_lines (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  list_id INTEGER NOT NULL REFERENCES chronic_treatment_lists (id),
  position INTEGER NOT NULL DEFAULT 0,
  medication_instruction_id INTEGER,
  text TEXT
);
CREATE INDEX idx_chronic_treatment_lines_list_id ON chronic_treatment_lines (list_id);

CREATE TABLE chronic_treatment_list_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  list_id INTEGER NOT NULL REFERENCES chronic_treatment_lists (id),
  name TEXT,
  changed_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_chronic_treatment_list_history_list_id ON chronic_treatment_list_history (list_id);

CREATE TABLE chronic_treatment_list_history_lines (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  history_id INTEGER NOT NULL REFERENCES chronic_treatment_list_history (id),
  position INTEGER NOT NULL DEFAULT 0,
  medication_instruction_id INTEGER,
  text TEXT
);
CREATE INDEX idx_chronic_treatment_list_history_lines_history_id ON chronic_treatment_list_history_lines (history_id);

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

CREATE TABLE cns_file_memos (
  file_id INTEGER NOT NULL,
  number INTEGER NOT NULL,
  results TEXT
);
CREATE INDEX idx_cns_file_memos_file ON cns_file_memos (file_id);
CREATE INDEX idx_cns_file_memos_number ON cns_file_memos (number);

CREATE TABLE cns_files (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  kind TEXT NOT NULL,
  direction TEXT NOT NULL,
  name TEXT NOT NULL,
  period TEXT,
  reference TEXT,
  ordonnance_id INTEGER,
  state TEXT NOT NULL DEFAULT 'queued',
  sent_at DATETIME,
  ack_at DATETIME,
  reply_at DATETIME,
  reject_reason TEXT,
  totals TEXT,
  extras TEXT,
  content BLOB,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  send TEXT,
  final_at DATETIME,
  last_piece_at DATETIME,
  indexed_at DATETIME
);
CREATE INDEX idx_cns_files_name ON cns_files (name);
CREATE INDEX idx_cns_files_reference ON cns_files (reference);

CREATE TABLE cns_index_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  nomenclature INTEGER NOT NULL,
  valid_from TEXT NOT NULL,
  cns_index TEXT NOT NULL,
  UNIQUE (nomenclature, valid_from)
);

CREATE TABLE cns_indexes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  nomenclature INTEGER UNIQUE,
  name TEXT NOT NULL,
  cns_index TEXT NOT NULL,
  changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE cns_memo_lines (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  memo_id INTEGER NOT NULL,
  session_id INTEGER,
  line_reference TEXT,
  line_date TEXT NOT NULL,
  code TEXT NOT NULL,
  lieu TEXT,
  complements TEXT NOT NULL DEFAULT '[]',
  executant_code TEXT,
  is_indemnity INTEGER NOT NULL DEFAULT 0,
  brut REAL NOT NULL DEFAULT 0,
  net REAL NOT NULL DEFAULT 0,
  part REAL NOT NULL DEFAULT 0,
  paid REAL,
  anomalies TEXT NOT NULL DEFAULT '[]'
);
CREATE INDEX idx_cns_memo_lines_contested ON cns_memo_lines (memo_id) WHERE is_indemnity = 0 AND paid < net;
CREATE INDEX idx_cns_memo_lines_memo ON cns_memo_lines (memo_id);
CREATE INDEX idx_cns_memo_lines_session ON cns_memo_lines (session_id);
CREATE INDEX idx_cns_memo_lines_unanswered ON cns_memo_lines (memo_id) WHERE is_indemnity = 0 AND paid IS NULL;

CREATE TABLE cns_memos (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  number INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  ordonnance_id INTEGER,
  mode TEXT NOT NULL,
  memo_date TEXT NOT NULL,
  titre TEXT,
  taux INTEGER,
  prescriber_code TEXT,
  ordonnance_date TEXT,
  accident_number TEXT,
  accident_date TEXT,
  paid_at TEXT,
  payment_method TEXT,
  file_id INTEGER,
  rejected_file_id INTEGER,
  rebill_of INTEGER,
  rebilled INTEGER NOT NULL DEFAULT 0,
  classed INTEGER NOT NULL DEFAULT 0,
  billed_patient INTEGER NOT NULL DEFAULT 0,
  refusal TEXT,
  final_decision_date TEXT,
  rappel1_at TEXT,
  rappel2_at TEXT,
  tribunal_at TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  deleted_at DATETIME
);
CREATE INDEX idx_cns_memos_file ON cns_memos (file_id) WHERE file_id IS NOT NULL;
CREATE INDEX idx_cns_memos_number ON cns_memos (number);
CREATE INDEX idx_cns_memos_patient ON cns_memos (patient_id);
CREATE INDEX idx_cns_memos_ready ON cns_memos (number) WHERE mode = 'TP' AND file_id IS NULL AND deleted_at IS NULL AND classed = 0 AND rebilled = 0 AND billed_patient = 0;
CREATE INDEX idx_cns_memos_unpaid ON cns_memos (number) WHERE paid_at IS NULL AND deleted_at IS NULL AND classed = 0;

CREATE TABLE cns_ordonnances (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  profession TEXT NOT NULL DEFAULT 'DIE',
  source TEXT NOT NULL DEFAULT 'cns',
  titre_by TEXT,
  ordonnance_date TEXT,
  prescriber_code TEXT,
  prescriber_name TEXT,
  prescriber_address TEXT,
  type_ordonnance TEXT,
  treatment_type TEXT,
  treatment_date TEXT,
  pathologies TEXT NOT NULL DEFAULT '[]',
  actes TEXT NOT NULL DEFAULT '[]',
  accident_number TEXT,
  accident_date TEXT,
  status TEXT NOT NULL DEFAULT 'draft',
  scan_file_id INTEGER,
  reference TEXT,
  references_history TEXT NOT NULL DEFAULT '[]',
  sent_at DATETIME,
  send_error TEXT,
  reply TEXT,
  reply_at DATETIME,
  reply_history TEXT NOT NULL DEFAULT '[]',
  reports TEXT NOT NULL DEFAULT '{}',
  invalidation TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  deleted_at DATETIME
);
CREATE INDEX idx_cns_ordonnances_patient ON cns_ordonnances (patient_id);
CREATE INDEX idx_cns_ordonnances_status ON cns_ordonnances (status);

CREATE TABLE cns_releves (
  id INTEGER PRIMARY KEY,
  other_payer_ids JSON,
  type TEXT,
  created_at DATETIME,
  from_at DATETIME,
  to_at DATETIME,
  deleted_at DATETIME,
  updated_at DATETIME,
  first_from_at DATETIME
);

CREATE TABLE cns_sends (
  kind TEXT NOT NULL,
  subject TEXT NOT NULL,
  patient_id INTEGER NOT NULL,
  state TEXT NOT NULL,
  request_id TEXT NOT NULL,
  document_id TEXT NOT NULL,
  payload TEXT NOT NULL,
  answer TEXT NOT NULL,
  sent_at DATETIME NOT NULL,
  PRIMARY KEY (kind, subject)
);
CREATE INDEX idx_cns_sends_open ON cns_sends (kind, sent_at) WHERE state <> 'complete';
CREATE INDEX idx_cns_sends_patient_id ON cns_sends (patient_id);
CREATE INDEX idx_cns_sends_simulation ON cns_sends (payload ->> '$.validation.idReponseSimulation');

CREATE TABLE cns_sessions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  ordonnance_id INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  session_date TEXT NOT NULL,
  acte TEXT NOT NULL,
  is_indemnity INTEGER NOT NULL DEFAULT 0,
  amount REAL,
  lieu TEXT NOT NULL DEFAULT '009',
  complements TEXT NOT NULL DEFAULT '[]',
  executant_code TEXT,
  consultation_data_id INTEGER,
  private_invoice_id INTEGER,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  deleted_at DATETIME,
  is_from_visit INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX idx_cns_sessions_consultation ON cns_sessions (consultation_data_id);
CREATE INDEX idx_cns_sessions_invoice ON cns_sessions (private_invoice_id) WHERE private_invoice_id IS NOT NULL;
CREATE INDEX idx_cns_sessions_ordonnance ON cns_sessions (ordonnance_id);
CREATE INDEX idx_cns_sessions_patient_date ON cns_sessions (patient_id, session_date);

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
CREATE INDEX idx_consultation_data_patient_date ON consultation_data (patient_id, created_at);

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
  name TEXT NOT NULL,
  is_icd10 INTEGER
);

CREATE TABLE created_once (
  request_key TEXT NOT NULL,
  operation TEXT NOT NULL,
  input_digest TEXT NOT NULL,
  answer TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (request_key, operation)
);
CREATE INDEX idx_created_once_created_at ON created_once (created_at);

CREATE TABLE custom_invoice_recipients (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  address TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  deleted_at DATETIME
);

CREATE TABLE custom_invoices (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  recipient_id INTEGER NOT NULL,
  bank_account_id INTEGER,
  invoice_number INTEGER NOT NULL,
  issue_date TEXT NOT NULL,
  intro_text TEXT NOT NULL,
  quantity_header TEXT NOT NULL,
  unit_price_header TEXT NOT NULL,
  items TEXT NOT NULL,
  total_amount REAL NOT NULL,
  paid_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  deleted_at DATETIME,
  changes_history TEXT,
  FOREIGN KEY (recipient_id) REFERENCES custom_invoice_recipients (id)
);
CREATE UNIQUE INDEX idx_custom_invoices_number ON custom_invoices (invoice_number) WHERE deleted_at IS NULL;
CREATE INDEX idx_custom_invoices_recipient ON custom_invoices (recipient_id);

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

CREATE TABLE declarations_soins_palliatifs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_declarations_soins_palliatifs_patient_id ON declarations_soins_palliatifs (patient_id);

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
  house_number TEXT DEFAULT NULL,
  backend_patient_id_changed_at TEXT DEFAULT NULL,
  edited_at TEXT DEFAULT NULL,
  merged_into BLOB
);

CREATE TABLE demandes_adapto (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_adapto_patient_id ON demandes_adapto (patient_id);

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
  deleted_at DATETIME,
  updated_at DATETIME,
  urgent INTEGER DEFAULT 0,
  non_affilie INTEGER,
  copies_pour TEXT,
  opposition_dsp INTEGER DEFAULT 0
);
CREATE INDEX idx_demandes_anapath_dermato_patient_id ON demandes_anapath_dermato (patient_id);

CREATE TABLE demandes_anapath_general (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_anapath_general_patient_id ON demandes_anapath_general (patient_id);

CREATE TABLE demandes_assurance_dependance (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_demandes_assurance_dependance_patient_id ON demandes_assurance_dependance (patient_id);

CREATE TABLE demandes_carte_stationnement (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_carte_stationnement_patient_id ON demandes_carte_stationnement (patient_id);

CREATE TABLE demandes_cyto_gyneco (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_demandes_cyto_gyneco_patient_id ON demandes_cyto_gyneco (patient_id);

CREATE TABLE demandes_genetique (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_genetique_patient_id ON demandes_genetique (patient_id);

CREATE TABLE demandes_protocoles_cns (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  protocole TEXT NOT NULL,
  data_json TEXT,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_protocoles_cns_patient_id ON demandes_protocoles_cns (patient_id);

CREATE TABLE demandes_reprise_progressive (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_reprise_progressive_patient_id ON demandes_reprise_progressive (patient_id);

CREATE TABLE demandes_ritalin_initiale (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_demandes_ritalin_initiale_patient_id ON demandes_ritalin_initiale (patient_id);

CREATE TABLE demandes_transfert_etranger (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data_json TEXT,
  deleted_at DATETIME,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_demandes_transfert_etranger_patient_id ON demandes_transfert_etranger (patient_id);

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
  not_for_cns INTEGER,
  prothese_provisoire INTEGER NOT NULL DEFAULT 0,
  uuid TEXT,
  documents TEXT,
  accident_number TEXT,
  accident_date TEXT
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
  specialty_v2_text TEXT DEFAULT NULL,
  archived INTEGER NOT NULL DEFAULT 0,
  letters_key TEXT
);

CREATE TABLE dossier_document_emails (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  kind TEXT NOT NULL,
  document_id INTEGER NOT NULL,
  recipient TEXT NOT NULL,
  sent_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_dossier_document_emails_patient_id ON dossier_document_emails (patient_id);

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

CREATE TABLE draft_marks (
  id INTEGER PRIMARY KEY,
  draft TEXT NOT NULL,
  mark TEXT NOT NULL
);
CREATE UNIQUE INDEX idx_draft_marks ON draft_marks (draft, mark);

CREATE TABLE email_accounts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  email TEXT NOT NULL,
  provider TEXT NOT NULL,
  display_name TEXT,
  oauth_tokens_encrypted BLOB,
  imap_host TEXT,
  imap_port INTEGER,
  imap_secure INTEGER,
  imap_username TEXT,
  imap_password_encrypted BLOB,
  last_status TEXT,
  last_status_message TEXT,
  last_checked_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME,
  is_for_esante INTEGER NOT NULL DEFAULT 1,
  smtp_host TEXT DEFAULT NULL,
  smtp_port INTEGER DEFAULT NULL,
  is_practice INTEGER NOT NULL DEFAULT 0,
  signature TEXT DEFAULT NULL
);
CREATE UNIQUE INDEX idx_email_accounts_email_provider ON email_accounts (email, provider);

CREATE TABLE esante_uploads (
  id INTEGER PRIMARY KEY,
  subject TEXT NOT NULL,
  digest TEXT NOT NULL,
  document_unique_id TEXT NOT NULL
);
CREATE INDEX esante_uploads_subject ON esante_uploads (subject);

CREATE TABLE exchange_authors (
  table_name TEXT NOT NULL,
  local_id INTEGER NOT NULL,
  doctor_code TEXT NOT NULL,
  doctor_name TEXT,
  PRIMARY KEY (table_name, local_id)
)WITHOUT ROWID;

CREATE TABLE exchange_former_installs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  install_id TEXT NOT NULL,
  table_name TEXT NOT NULL,
  last_id INTEGER NOT NULL
);
CREATE INDEX exchange_former_installs_table ON exchange_former_installs (table_name, last_id);

CREATE TABLE exchange_ids (
  table_name TEXT NOT NULL,
  foreign_id TEXT NOT NULL,
  local_id INTEGER NOT NULL,
  content_hash TEXT,
  created_at DATETIME NOT NULL,
  source_doctor_code TEXT,
  exported_at DATETIME,
  PRIMARY KEY (table_name, foreign_id)
);
CREATE INDEX exchange_ids_local ON exchange_ids (table_name, local_id);

CREATE TABLE exchange_install (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  install_id TEXT NOT NULL,
  machine_hash TEXT,
  mark TEXT
);

CREATE TABLE exchange_log (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  direction TEXT NOT NULL,
  package_id TEXT,
  created_at DATETIME NOT NULL,
  exported_at DATETIME,
  period_mode TEXT,
  period_from DATETIME,
  period_to DATETIME,
  categories TEXT,
  counts TEXT,
  file_name TEXT,
  source_doctor_code TEXT,
  source_machine_hash TEXT,
  user_id INTEGER,
  app_version TEXT
);

CREATE TABLE exchange_sent (
  table_name TEXT NOT NULL,
  identity TEXT NOT NULL,
  content_hash BLOB NOT NULL,
  has_file INTEGER NOT NULL DEFAULT 0,
  log_id INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (table_name, identity)
)WITHOUT ROWID;

CREATE TABLE file_labels (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  icon TEXT NOT NULL,
  color TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  deleted_at DATETIME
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
  patient_uuid BLOB DEFAULT NULL,
  cns_document_id TEXT DEFAULT NULL,
  regibox_person TEXT,
  regibox_origin TEXT,
  regibox_sha256 TEXT,
  regibox_lab TEXT,
  regibox_seen_at TEXT,
  regibox_patient_chosen INTEGER,
  regibox_backup_id INTEGER,
  regibox_analyses TEXT
);
CREATE INDEX idx_files_backup_id ON files (regibox_backup_id) WHERE regibox_backup_id IS NOT NULL;
CREATE INDEX idx_files_cns_document_id ON files (cns_document_id) WHERE cns_document_id IS NOT NULL;
CREATE INDEX idx_files_parent_id ON files (parent_id);
CREATE INDEX idx_files_patient_id ON files (patient_id);
CREATE INDEX idx_files_regibox_reference ON files (regibox_reference) WHERE regibox_reference IS NOT NULL;
CREATE INDEX idx_files_root_date ON files (created_at, patient_id, parent_id) WHERE parent_id IS NULL;
CREATE UNIQUE INDEX idx_files_uuid ON files (uuid);
CREATE INDEX idx_regibox_files_name ON files (name) WHERE source = 'regibox';
CREATE INDEX idx_regibox_files_sha256 ON files (regibox_sha256) WHERE source = 'regibox' AND regibox_sha256 IS NOT NULL;

CREATE TABLE fixed_data (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  fixed_data_type_id INTEGER NOT NULL,
  text TEXT
);
CREATE INDEX idx_fixed_data_patient_type ON fixed_data (patient_id, fixed_data_type_id);

CREATE TABLE fixed_data_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  fixed_data_id INTEGER NOT NULL REFERENCES fixed_data (id),
  text TEXT,
  changed_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_fixed_data_history_fixed_data_id ON fixed_data_history (fixed_data_id);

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

CREATE TABLE healthnet_connections (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  server TEXT,
  username TEXT,
  password BLOB,
  association_code TEXT,
  last_ok_at DATETIME,
  last_error TEXT,
  updated_at DATETIME,
  trusted_key TEXT
);

CREATE TABLE ics_visit_marks (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  uid TEXT NOT NULL,
  start_at TEXT NOT NULL,
  mark TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (uid, start_at)
);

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
  updated_at DATETIME,
  accident_number TEXT DEFAULT NULL,
  accident_date DATE DEFAULT NULL
);
CREATE INDEX idx_imagerie_medicale_patient_id ON imagerie_medicale (patient_id);

CREATE TABLE imaging_keys (
  source TEXT NOT NULL,
  key TEXT NOT NULL,
  file_id INTEGER,
  PRIMARY KEY (source, key)
)WITHOUT ROWID;

CREATE TABLE import_identities (
  id INTEGER PRIMARY KEY,
  source TEXT NOT NULL,
  person TEXT NOT NULL,
  patient_id INTEGER NOT NULL,
  digest TEXT NOT NULL,
  UNIQUE (source, person, patient_id)
);
CREATE INDEX import_identities_patient ON import_identities (patient_id);

CREATE TABLE import_journal (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  person_id INTEGER NOT NULL,
  table_id INTEGER NOT NULL,
  row_key NOT NULL,
  before TEXT,
  after TEXT
);
CREATE INDEX import_journal_person ON import_journal (person_id);

CREATE TABLE import_journal_tables (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  columns TEXT NOT NULL,
  UNIQUE (name, columns)
);

CREATE TABLE import_people (
  id INTEGER PRIMARY KEY,
  run_id INTEGER NOT NULL,
  reference TEXT NOT NULL,
  name TEXT NOT NULL,
  patient_id INTEGER,
  outcome TEXT NOT NULL,
  details TEXT NOT NULL DEFAULT '{}',
  UNIQUE (run_id, reference)
);
CREATE INDEX import_people_patient ON import_people (patient_id);

CREATE TABLE import_references (
  identity_id INTEGER NOT NULL,
  reference TEXT NOT NULL,
  digest TEXT NOT NULL,
  written TEXT,
  first_entry INTEGER NOT NULL,
  last_entry INTEGER NOT NULL,
  PRIMARY KEY (identity_id, reference)
)WITHOUT ROWID;

CREATE TABLE import_runs (
  id INTEGER PRIMARY KEY,
  key TEXT NOT NULL UNIQUE,
  source TEXT NOT NULL,
  mode TEXT NOT NULL,
  state TEXT NOT NULL,
  has_journal INTEGER NOT NULL DEFAULT 1,
  started_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  details TEXT NOT NULL DEFAULT '{}'
);

CREATE TABLE invoice_emails (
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
CREATE INDEX idx_invoice_emails_invoice_id ON invoice_emails (invoice_id);
CREATE INDEX idx_invoice_emails_status ON invoice_emails (status);

CREATE TABLE invoice_sources (
  invoice_id INTEGER NOT NULL,
  kind TEXT NOT NULL,
  source_id INTEGER NOT NULL,
  created_at TEXT,
  PRIMARY KEY (invoice_id, kind, source_id)
);
CREATE INDEX idx_invoice_sources_source ON invoice_sources (kind, source_id);

CREATE TABLE invoice_write_requests (
  request_key TEXT PRIMARY KEY,
  invoice_id INTEGER NOT NULL,
  request_attempt INTEGER NOT NULL DEFAULT 0,
  created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);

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
  parent_id INTEGER,
  cns_releve_id INTEGER
);
CREATE INDEX idx_invoices_cns_releve ON invoices (cns_releve_id) WHERE cns_releve_id IS NOT NULL;
CREATE INDEX idx_invoices_counted ON invoices (created_at, id, deleted_at, fully_deleted_at, patient_id, total_amount, is_pid, patient_amount, patient_amount_2, other_payer_id, paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at, mail_at, rappel1_at, rappel2_at, tribunal_at, custom_invoice_number, payment_method, payment_method_2, cns_amount);
CREATE INDEX idx_invoices_custom_number ON invoices (custom_invoice_number) WHERE custom_invoice_number IS NOT NULL;
CREATE INDEX idx_invoices_open ON invoices (created_at, id, patient_id, is_pid, total_amount, patient_amount, patient_amount_2, other_payer_id, paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at, mail_at, rappel1_at, rappel2_at, tribunal_at, deleted_at, fully_deleted_at, custom_invoice_number, payment_method, payment_method_2) WHERE CASE WHEN deleted_at IS NOT NULL OR fully_deleted_at IS NOT NULL OR total_amount = 0 THEN 0 WHEN is_pid = 1 THEN paid_by_cns_at IS NULL OR paid_by_patient_at IS NULL WHEN other_payer_id IS NOT NULL THEN paid_by_cns_at IS NULL ELSE (paid_by_patient_at IS NOT NULL AND patient_amount = total_amount OR paid_by_patient_at_2 IS NOT NULL AND patient_amount + patient_amount_2 = total_amount) IS NOT 1 END;
CREATE INDEX idx_invoices_parent_id ON invoices (parent_id);
CREATE INDEX idx_invoices_patient_date ON invoices (patient_id, created_at);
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
CREATE INDEX idx_medication_details_medication_list_id ON medication_details (medication_list_id);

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
CREATE INDEX idx_medication_instructions_medication_text ON medication_instructions (medication_id, instruction_text_id);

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
CREATE INDEX idx_medications_extra_id ON medications (extra_id);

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
  deleted_at DATETIME,
  hidden_from_search INTEGER NOT NULL DEFAULT 0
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
CREATE INDEX idx_medications_list_patient_id ON medications_list (patient_id);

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

CREATE TABLE messaging_letters (
  letter_key TEXT NOT NULL,
  colleague_id INTEGER NOT NULL,
  invite_code TEXT,
  sent_at TEXT NOT NULL,
  PRIMARY KEY (letter_key, colleague_id)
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
CREATE INDEX idx_notifications_file_id ON notifications (file_id);
CREATE INDEX idx_notifications_state ON notifications (file_id, read_at, status);

CREATE TABLE ordonnance_aides_visuelles (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  data TEXT,
  date_expiration DATETIME,
  deleted_at DATETIME,
  updated_at DATETIME
);
CREATE INDEX idx_ordonnance_aides_visuelles_patient_id ON ordonnance_aides_visuelles (patient_id);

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
  date_expiration DATE DEFAULT NULL,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_compression_stocking_patient_id ON ordonnance_compression_stocking (patient_id);

CREATE TABLE ordonnance_dietetique (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_dietetique_patient_id ON ordonnance_dietetique (patient_id);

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
  updated_at DATETIME,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_orthophonie_patient_id ON ordonnance_orthophonie (patient_id);

CREATE TABLE ordonnance_psychomotricite (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_psychomotricite_patient_id ON ordonnance_psychomotricite (patient_id);

CREATE TABLE ordonnance_psychotherapie (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  disclaimer INTEGER DEFAULT 1,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_psychotherapie_patient_id ON ordonnance_psychotherapie (patient_id);

CREATE TABLE ordonnance_rapport_r1 (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  disclaimer INTEGER NOT NULL DEFAULT 0,
  remarques TEXT DEFAULT NULL,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_ordonnance_rapport_r1_patient_id ON ordonnance_rapport_r1 (patient_id);

CREATE TABLE ordonnance_sage_femme (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER,
  created_at DATE,
  actes TEXT,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME,
  remarques TEXT DEFAULT NULL
);
CREATE INDEX idx_ordonnance_sage_femme_patient_id ON ordonnance_sage_femme (patient_id);

CREATE TABLE ordonnance_soins_infirmiers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  created_at DATETIME,
  actes TEXT,
  remarques TEXT DEFAULT NULL,
  date_expiration DATE DEFAULT NULL,
  deleted_at DATETIME DEFAULT NULL,
  updated_at DATETIME DEFAULT NULL
);
CREATE INDEX idx_ordonnance_soins_infirmiers_patient_id ON ordonnance_soins_infirmiers (patient_id);

CREATE TABLE other_payers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  short_name TEXT NOT NULL,
  rappels BOOLEAN NOT NULL,
  is_cns BOOLEAN NOT NULL,
  is_for_new BOOLEAN NOT NULL,
  releve BOOLEAN NOT NULL,
  address TEXT
);

CREATE TABLE outbox (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  entry TEXT NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX idx_outbox_key ON outbox (key, id);

CREATE TABLE pai_forms (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  form_type TEXT NOT NULL,
  data_json TEXT,
  created_at DATETIME,
  updated_at DATETIME,
  deleted_at DATETIME
);
CREATE INDEX idx_pai_forms_patient_id ON pai_forms (patient_id);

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

CREATE TABLE patient_contacts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  email TEXT NOT NULL,
  created_at DATETIME,
  updated_at DATETIME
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

CREATE TABLE patient_payer_organizations (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  organization_id INTEGER NOT NULL,
  position INTEGER NOT NULL DEFAULT 0,
  created_at DATETIME,
  updated_at DATETIME,
  UNIQUE (patient_id, organization_id)
);
CREATE INDEX idx_patient_payer_organizations_organization_id ON patient_payer_organizations (organization_id);

CREATE TABLE patient_relations (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  related_patient_id INTEGER,
  related_contact_id INTEGER,
  relation_type TEXT NOT NULL,
  created_at DATETIME,
  updated_at DATETIME,
  patient_backend_patient_id INTEGER DEFAULT NULL,
  related_backend_patient_id INTEGER DEFAULT NULL,
  UNIQUE (patient_id, related_patient_id),
  UNIQUE (patient_id, related_contact_id),
  CHECK ((related_patient_id IS NULL) <> (related_contact_id IS NULL)),
  CHECK (related_patient_id IS NULL OR patient_id <> related_patient_id)
);
CREATE INDEX idx_patient_relations_patient_backend_patient_id ON patient_relations (patient_backend_patient_id);
CREATE INDEX idx_patient_relations_related_backend_patient_id ON patient_relations (related_backend_patient_id);
CREATE INDEX idx_patient_relations_related_contact_id ON patient_relations (related_contact_id);
CREATE INDEX idx_patient_relations_related_patient_id ON patient_relations (related_patient_id);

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
  phone_clean TEXT DEFAULT NULL,
  backend_patient_id_changed_at TEXT DEFAULT NULL,
  edited_at TEXT DEFAULT NULL
);
CREATE INDEX idx_patients_backend_patient_id ON patients (backend_patient_id) WHERE backend_patient_id IS NOT NULL;
CREATE INDEX idx_patients_birth_day ON patients (substr(birth_date, 1, 10));
CREATE INDEX idx_patients_matricule_day ON patients (substr(matricule, 1, 8));
CREATE INDEX idx_patients_phone ON patients (phone);
CREATE INDEX idx_patients_phone_clean ON patients (phone_clean);
CREATE INDEX idx_patients_remote_temp_id ON patients (remote_temp_id) WHERE remote_temp_id IS NOT NULL;
CREATE UNIQUE INDEX idx_patients_uuid ON patients (uuid);
CREATE UNIQUE INDEX index_matricule ON patients (matricule);

CREATE TABLE payer_organizations (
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
CREATE UNIQUE INDEX idx_payer_organizations_uuid ON payer_organizations (uuid);

CREATE TABLE perio_exams (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  patient_id INTEGER NOT NULL,
  exam_type TEXT NOT NULL DEFAULT 'full',
  data_json TEXT,
  exam_date TEXT,
  created_at DATETIME,
  updated_at DATETIME,
  deleted_at DATETIME
);
CREATE INDEX idx_perio_exams_exam_date ON perio_exams (patient_id, exam_date);
CREATE INDEX idx_perio_exams_patient_id ON perio_exams (patient_id);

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

CREATE TABLE regibox_gone_names (
  name TEXT PRIMARY KEY,
  created_at TEXT,
  reason TEXT NOT NULL,
  gone_at TEXT NOT NULL,
  has_receipt INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE regibox_receipts (
  origin TEXT NOT NULL,
  stem TEXT NOT NULL,
  pdf TEXT NOT NULL,
  xml TEXT NOT NULL,
  root_id INTEGER NOT NULL,
  provisional_base TEXT,
  gone INTEGER NOT NULL DEFAULT 0,
  pdf_size INTEGER,
  xml_size INTEGER,
  person TEXT,
  PRIMARY KEY (origin, stem, pdf, xml)
);
CREATE INDEX idx_regibox_receipts_pdf_xml ON regibox_receipts (pdf, xml);
CREATE INDEX idx_regibox_receipts_root ON regibox_receipts (root_id);
CREATE INDEX idx_regibox_receipts_xml ON regibox_receipts (xml);

CREATE TABLE same_person_answers (
  card_uuid TEXT NOT NULL,
  other_card_uuid TEXT NOT NULL,
  is_same INTEGER NOT NULL,
  answered_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (card_uuid, other_card_uuid)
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

CREATE TABLE spellcheck_words (
  word TEXT PRIMARY KEY,
  created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE task_ai_runs (
  id INTEGER PRIMARY KEY,
  task_uuid TEXT NOT NULL,
  instruction_uuid TEXT,
  executor_kind TEXT NOT NULL,
  executor_uuid TEXT,
  client TEXT,
  started_at TEXT NOT NULL,
  finished_at TEXT,
  status TEXT NOT NULL,
  tool_calls TEXT,
  summary TEXT,
  error TEXT,
  tokens_input INTEGER,
  tokens_output INTEGER,
  cost_usd REAL
);
CREATE INDEX idx_task_ai_runs_executor ON task_ai_runs (executor_uuid, started_at);
CREATE INDEX idx_task_ai_runs_task ON task_ai_runs (task_uuid, started_at DESC);

CREATE TABLE task_ai_steps (
  id INTEGER PRIMARY KEY,
  run_id INTEGER NOT NULL,
  step TEXT NOT NULL
);
CREATE INDEX idx_task_ai_steps_run ON task_ai_steps (run_id);

CREATE TABLE task_attachments (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id INTEGER NOT NULL REFERENCES tasks (id),
  comment_id INTEGER REFERENCES task_comments (id),
  file_id INTEGER NOT NULL,
  added_by_uuid TEXT,
  added_by_name TEXT,
  created_at TEXT
);
CREATE INDEX idx_task_attachments_file_id ON task_attachments (file_id);
CREATE INDEX idx_task_attachments_task_id ON task_attachments (task_id);

CREATE TABLE task_comments (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id INTEGER NOT NULL REFERENCES tasks (id),
  author_uuid TEXT,
  author_name TEXT,
  kind TEXT NOT NULL DEFAULT 'person',
  text TEXT,
  created_at TEXT NOT NULL,
  deleted_at TEXT
);
CREATE INDEX idx_task_comments_task_id ON task_comments (task_id);

CREATE TABLE task_moved_exams (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  ref TEXT NOT NULL,
  patient_id INTEGER,
  person TEXT,
  to_doctor TEXT NOT NULL,
  task_uuid TEXT NOT NULL,
  into_uuid TEXT NOT NULL,
  moved_at TEXT NOT NULL,
  lab TEXT
);
CREATE INDEX idx_task_moved_exams_ref ON task_moved_exams (ref);

CREATE TABLE task_moves (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  kind TEXT NOT NULL DEFAULT 'task',
  task_uuid TEXT,
  to_doctor TEXT,
  payload TEXT,
  started_at TEXT NOT NULL
);
CREATE INDEX idx_task_moves_task_uuid ON task_moves (task_uuid);

CREATE TABLE task_roots (
  file_id INTEGER PRIMARY KEY,
  task_id INTEGER NOT NULL
);
CREATE INDEX idx_task_roots_task_id ON task_roots (task_id);

CREATE TABLE task_tombstones (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  uuid TEXT NOT NULL,
  change_no INTEGER NOT NULL,
  reason TEXT NOT NULL,
  to_doctor TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX idx_task_tombstones_change_no ON task_tombstones (change_no);

CREATE TABLE tasks (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  uuid TEXT NOT NULL,
  board_uuid TEXT,
  column_uuid TEXT,
  title TEXT,
  description TEXT,
  patient_id INTEGER,
  file_id INTEGER,
  doc_name TEXT,
  doc_ref TEXT,
  source TEXT NOT NULL DEFAULT 'manual',
  source_ref TEXT,
  assignee_uuid TEXT,
  assignee_name TEXT,
  assigned_by_uuid TEXT,
  assigned_by_name TEXT,
  assigned_at TEXT,
  created_by_uuid TEXT,
  created_by_name TEXT,
  done_by_uuid TEXT,
  done_by_name TEXT,
  assignee_ai INTEGER NOT NULL DEFAULT 0,
  instruction_uuid TEXT,
  ai_state TEXT,
  ai_claimed_at TEXT,
  labels TEXT NOT NULL DEFAULT '[]',
  lab_summary TEXT,
  scan_filed_pages TEXT,
  due_at TEXT,
  show_at TEXT,
  repeat TEXT,
  done_at TEXT,
  consultation_id INTEGER,
  linked_from_uuid TEXT,
  comments_count INTEGER NOT NULL DEFAULT 0,
  attachments_count INTEGER NOT NULL DEFAULT 0,
  change_no INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT,
  deleted_at TEXT,
  consultation_text TEXT
);
CREATE INDEX idx_tasks_assignee_uuid ON tasks (assignee_uuid);
CREATE INDEX idx_tasks_change_no ON tasks (change_no);
CREATE INDEX idx_tasks_doc_name ON tasks (doc_name);
CREATE INDEX idx_tasks_doc_ref ON tasks (doc_ref);
CREATE INDEX idx_tasks_done_deleted ON tasks (done_at, deleted_at);
CREATE INDEX idx_tasks_file_id ON tasks (file_id);
CREATE INDEX idx_tasks_linked_from ON tasks (linked_from_uuid);
CREATE INDEX idx_tasks_open ON tasks (assignee_uuid, assignee_ai, ai_state, show_at, patient_id) WHERE done_at IS NULL AND deleted_at IS NULL;
CREATE INDEX idx_tasks_patient_id ON tasks (patient_id);
CREATE UNIQUE INDEX idx_tasks_source_ref ON tasks (source, source_ref) WHERE source_ref IS NOT NULL;
CREATE UNIQUE INDEX idx_tasks_uuid ON tasks (uuid);

CREATE TABLE tasks_state (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  change_no INTEGER NOT NULL DEFAULT 0,
  tombstones_from INTEGER NOT NULL DEFAULT 0,
  results_notification_id INTEGER NOT NULL DEFAULT 0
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
  template_category_id INTEGER,
  without_checkboxes INTEGER NOT NULL DEFAULT 0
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
  requires_accepted_version_max INTEGER,
  document_template_hash TEXT,
  verified_email_at DATETIME,
  identity_basis TEXT,
  server_received_at DATETIME,
  server_receipt_id TEXT,
  evidence_chain_hash TEXT,
  evidence_seal TEXT,
  evidence_key_version INTEGER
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
  name TEXT,
  practice_user_uuid TEXT
);
CREATE INDEX idx_users_is_admin ON users (is_admin);
CREATE TRIGGER users_practice_user_uuid AFTER INSERT ON users WHEN NEW.practice_user_uuid IS NULL BEGIN UPDATE users SET practice_user_uuid = lower(hex(randomblob(16))) WHERE id = NEW.id; END;

CREATE TABLE version_history (
  version TEXT PRIMARY KEY,
  installed_at DATETIME
);
