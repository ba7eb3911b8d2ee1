import { normalizePhoneList } from '#shared/phones.ts';
import { sql } from '../../core/database.ts';
import {
  acceptance,
  addColumns,
  denyPermission,
  inOrder,
  recordTable,
  type Step,
  script,
  storeAgreement,
  tolerant,
} from './makers.ts';

export const steps92To130: Record<number, Step> = {
  92: script(`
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
  `),
  93: addColumns('demandes_anapath_dermato', { updated_at: 'DATETIME' }),
  94: script(`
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
      updated_at DATETIME
    );
    CREATE UNIQUE INDEX idx_email_accounts_email_provider ON email_accounts (email, provider);
  `),
  96: script(`
    CREATE TABLE IF NOT EXISTS file_labels (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      icon TEXT NOT NULL,
      color TEXT NOT NULL,
      sort_order INTEGER NOT NULL DEFAULT 0,
      deleted_at DATETIME
    );
    INSERT OR IGNORE INTO file_labels (id, name, icon, color, sort_order) VALUES
      (1, 'Analyses', 'IconTestPipe', '#ff8787', 10),
      (2, 'Medical imaging', 'IconRadioactive', '#94d82d', 20),
      (3, 'Medical reports', 'IconMail', '#3b82f6', 30);
  `),
  97: inOrder(
    recordTable(
      'pai_forms',
      'form_type TEXT NOT NULL, data_json TEXT, created_at DATETIME, updated_at DATETIME, deleted_at DATETIME',
    ),
    recordTable(
      'ordonnance_aides_visuelles',
      'created_at DATETIME, data TEXT, date_expiration DATETIME, deleted_at DATETIME',
    ),
    recordTable('demandes_cyto_gyneco', 'created_at DATETIME, data_json TEXT, deleted_at DATETIME'),
  ),
  98: inOrder(
    addColumns('ordonnance_aides_visuelles', { updated_at: 'DATETIME' }),
    addColumns('demandes_cyto_gyneco', { updated_at: 'DATETIME' }),
  ),
  100: inOrder(
    script(`INSERT OR IGNORE INTO settings (key, value) VALUES ('isFlashDriveBackupsEnabled', 1)`),
    addColumns('certificates_scolare', { is_incap_creche: 'INTEGER', is_incap_maison_relais: 'INTEGER' }),
  ),
  103: script(`
    CREATE TABLE IF NOT EXISTS patient_relations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      related_patient_id INTEGER NOT NULL,
      relation_type TEXT NOT NULL,
      created_at DATETIME,
      updated_at DATETIME,
      UNIQUE (patient_id, related_patient_id),
      CHECK (patient_id <> related_patient_id)
    );
    CREATE INDEX IF NOT EXISTS idx_patient_relations_related_patient_id ON patient_relations (related_patient_id);
  `),
  104: script(`
    WITH published (nomenclature, cns_index) AS (
      VALUES (90, '5,2346'), (92, '6,7483'), (30, '8,0848'), (50, '46,4264'), (55, '4,3810'),
        (31, '5,6483'), (13, '14,2392'), (39, '54,3974'), (37, '161,9676'), (53, '162,9199')
    )
    UPDATE cns_indexes SET cns_index = published.cns_index, changed_at = '2026-06-01 00:00:00'
    FROM published WHERE published.nomenclature = cns_indexes.nomenclature;
  `),
  // A relation may also lead to a contact who is no patient.
  106: script(`
    CREATE TABLE IF NOT EXISTS patient_contacts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      email TEXT NOT NULL,
      created_at DATETIME,
      updated_at DATETIME
    );
    CREATE TEMP TABLE earlier_relations AS SELECT * FROM patient_relations;
    DROP TABLE patient_relations;
    CREATE TABLE patient_relations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER NOT NULL,
      related_patient_id INTEGER,
      related_contact_id INTEGER,
      relation_type TEXT NOT NULL,
      created_at DATETIME,
      updated_at DATETIME,
      UNIQUE (patient_id, related_patient_id),
      UNIQUE (patient_id, related_contact_id),
      CHECK ((related_patient_id IS NULL) <> (related_contact_id IS NULL)),
      CHECK (related_patient_id IS NULL OR patient_id <> related_patient_id)
    );
    INSERT INTO patient_relations (id, patient_id, related_patient_id, relation_type, created_at, updated_at)
      SELECT id, patient_id, related_patient_id, relation_type, created_at, updated_at FROM earlier_relations;
    DROP TABLE earlier_relations;
    CREATE INDEX IF NOT EXISTS idx_patient_relations_related_patient_id ON patient_relations (related_patient_id);
    CREATE INDEX IF NOT EXISTS idx_patient_relations_related_contact_id ON patient_relations (related_contact_id);
  `),
  107: recordTable('demandes_ritalin_initiale', 'created_at DATETIME, data_json TEXT, deleted_at DATETIME'),
  108: addColumns('demandes_ritalin_initiale', { updated_at: 'DATETIME' }),
  // A doctor with many types of his own may already use these ids for his notes.
  110: inOrder(addNoteKind(9, 'Notes'), addNoteKind(10, 'Divers')),
  111: script(`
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
    CREATE INDEX idx_perio_exams_patient_id ON perio_exams (patient_id);
    CREATE INDEX idx_perio_exams_exam_date ON perio_exams (patient_id, exam_date);
  `),
  112: script(`
    CREATE TABLE ordonnance_dietetique (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER,
      created_at DATE,
      actes TEXT,
      date_expiration DATE DEFAULT NULL,
      deleted_at DATETIME DEFAULT NULL
    );
    CREATE INDEX idx_ordonnance_dietetique_patient_id ON ordonnance_dietetique (patient_id);
  `),
  113: script(`
    CREATE TABLE ordonnance_psychotherapie (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      patient_id INTEGER,
      created_at DATE,
      actes TEXT,
      disclaimer INTEGER DEFAULT 1,
      date_expiration DATE DEFAULT NULL,
      deleted_at DATETIME DEFAULT NULL
    );
    CREATE INDEX idx_ordonnance_psychotherapie_patient_id ON ordonnance_psychotherapie (patient_id);
  `),
  114: inOrder(
    addColumns('ordonnance_dietetique', { updated_at: 'DATETIME' }),
    addColumns('ordonnance_psychotherapie', { updated_at: 'DATETIME' }),
  ),
  115: cacheChat(),
  116: denyPermission('chat.access'),
  117: addColumns('user_agreement', {
    document_template_hash: 'TEXT',
    verified_email_at: 'DATETIME',
    identity_basis: 'TEXT',
    server_received_at: 'DATETIME',
    server_receipt_id: 'TEXT',
    evidence_chain_hash: 'TEXT',
    evidence_seal: 'TEXT',
    evidence_key_version: 'INTEGER',
  }),
  121: tolerant(offerAgendaAgreements(202608), 'migration 121: agenda documents are not readable'),
  122: inOrder(...['patients', 'deleted_patients'].map(cleanPhones)),
  124: inOrder(
    script(`
      CREATE TABLE exchange_install (id INTEGER PRIMARY KEY CHECK (id = 1), install_id TEXT NOT NULL);
      INSERT INTO exchange_install (id, install_id) VALUES (1, lower(hex(randomblob(8))));
      CREATE TABLE exchange_ids (
        table_name TEXT NOT NULL,
        foreign_id TEXT NOT NULL,
        local_id INTEGER NOT NULL,
        content_hash TEXT,
        created_at DATETIME NOT NULL,
        PRIMARY KEY (table_name, foreign_id)
      );
      CREATE INDEX exchange_ids_local ON exchange_ids (table_name, local_id);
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
    `),
    denyPermission('data.exchange'),
  ),
  126: script('CREATE INDEX IF NOT EXISTS idx_files_parent_id ON files (parent_id)'),
  127: offerAgendaAgreements(202609),
  // Nothing reads the signed XML of a stored CNS answer, which outweighs the rest of the row.
  129: tolerant(
    script(`
      UPDATE invoices SET econnector_response = json_remove(econnector_response, '$.signedXml')
      WHERE CASE WHEN json_valid(econnector_response)
        THEN json_type(econnector_response, '$.signedXml') IS NOT NULL END;
    `),
    'migration 129: signed answers stay in the invoices',
    'migration-129-signed-xml',
  ),
};

function addNoteKind(id: number, name: string): Step {
  return (db) => db.run`
    INSERT INTO consultation_data_types (id, name, is_active, position)
    SELECT CASE WHEN ${id} NOT IN (SELECT id FROM consultation_data_types) THEN ${id} END,
      ${name}, 1, coalesce(max(position), 0) + 1
    FROM consultation_data_types`;
}

/** A database may hold an earlier form of the cache, with messages that came twice. */
function cacheChat(): Step {
  const messageColumns = {
    backend_message_id: 'INTEGER',
    backend_conversation_id: 'INTEGER',
    backend_patient_id: 'INTEGER',
    sender_role: 'TEXT',
    is_broadcast: 'INTEGER DEFAULT 0',
    broadcast_id: 'INTEGER',
    reply_to_message_id: 'INTEGER',
    media_group_id: 'TEXT',
    local_user_id: 'INTEGER',
    reactions_json: 'TEXT',
    body: 'TEXT',
    lang: 'TEXT',
    body_translated: 'TEXT',
    translated_lang: 'TEXT',
    file_json: 'TEXT',
    edited_at: 'DATETIME',
    deleted_at: 'DATETIME',
    created_at: 'DATETIME',
  };
  const broadcastColumns = {
    sender_role: 'TEXT',
    content: 'TEXT',
    total_recipients: 'INTEGER',
    created_at: 'DATETIME',
    edited_at: 'DATETIME',
    deleted_at: 'DATETIME',
  };
  return inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS chat_messages_cache (id INTEGER PRIMARY KEY AUTOINCREMENT);
      CREATE TABLE IF NOT EXISTS chat_broadcasts_cache (broadcast_id INTEGER PRIMARY KEY);
      CREATE TABLE IF NOT EXISTS chat_sync_state (key TEXT PRIMARY KEY, value TEXT);
    `),
    addColumns('chat_messages_cache', messageColumns),
    addColumns('chat_broadcasts_cache', broadcastColumns),
    script(`
      DELETE FROM chat_messages_cache WHERE backend_message_id IS NOT NULL AND id NOT IN (
        SELECT max(id) FROM chat_messages_cache GROUP BY backend_message_id
      );
      CREATE INDEX IF NOT EXISTS idx_chat_cache_patient
        ON chat_messages_cache (backend_patient_id, backend_message_id);
      CREATE UNIQUE INDEX IF NOT EXISTS idx_chat_cache_backend_message ON chat_messages_cache (backend_message_id);
    `),
  );
}

function offerAgendaAgreements(version: number): Step {
  return inOrder(
    storeAgreement({
      type: 'agenda',
      version,
      file: `agreements/agenda-conditions-${version}.html`,
      checkboxes: acceptance(
        "J'ai pris connaissance de l'intégralité des présentes conditions et je les accepte. La présente validation vaut signature.",
      ),
    }),
    storeAgreement({
      type: 'agenda-dpa',
      version,
      file: `agreements/agenda-dpa-${version}.html`,
      checkboxes: acceptance(
        "J'ai pris connaissance de l'intégralité du présent accord, annexes comprises, et je le conclus en qualité de responsable du traitement. La présente validation vaut signature.",
      ),
    }),
  );
}

/** A card may hold several numbers; the search finds each of them whole. Removed cards may share an id. */
function cleanPhones(table: string): Step {
  return tolerant((db) => {
    const cards = db.all<{ row: number; phone: string | null; phone_clean: string | null }>`
      SELECT rowid AS row, phone, phone_clean FROM ${sql.named(table)}`;
    for (const { row, phone, phone_clean } of cards) {
      const clean = normalizePhoneList(phone);
      if (clean !== phone_clean)
        db.run`UPDATE ${sql.named(table)} SET phone_clean = ${clean} WHERE rowid = ${row}`;
    }
  }, `migration 122: phone_clean of ${table} not recomputed`);
}
