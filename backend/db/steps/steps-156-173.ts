/*
 * Maps each step number from 156 to 173 to the database change made under that number: new tables,
 * columns and indexes, renewed templates and agreements, permissions, and some rewriting of stored
 * rows. Each entry is composed from the makers, and inOrder joins parts where a later one needs an
 * earlier one, such as an index on a column that was just added. The tables and indexes written
 * out here in SQL for permanent use have IF NOT EXISTS, so one that is already present keeps its
 * old shape. A column added only to such a CREATE TABLE text therefore never reaches an existing
 * table; it needs addColumns too.
 */
import {
  acceptance,
  addColumns,
  denyPermission,
  inOrder,
  recordTable,
  renewAgreement,
  renewTemplate,
  type Step,
  script,
  storeAgreement,
  tolerant,
} from './makers.ts';

/** The table of a record document whose form is stored as one JSON value. */
const formTable = (table: string) =>
  recordTable(
    table,
    'created_at DATETIME, data_json TEXT, deleted_at DATETIME, updated_at DATETIME DEFAULT NULL',
  );

/** Adds the online agenda's patient ids of two related cards. */
const addBackendPatients: Step = inOrder(
  addColumns('patient_relations', {
    patient_backend_patient_id: 'INTEGER DEFAULT NULL',
    related_backend_patient_id: 'INTEGER DEFAULT NULL',
  }),
  script(`
    CREATE INDEX IF NOT EXISTS idx_patient_relations_patient_backend_patient_id
      ON patient_relations (patient_backend_patient_id);
    CREATE INDEX IF NOT EXISTS idx_patient_relations_related_backend_patient_id
      ON patient_relations (related_backend_patient_id);
  `),
  addColumns('patients', { backend_patient_id_changed_at: 'TEXT DEFAULT NULL' }),
  addColumns('deleted_patients', { backend_patient_id_changed_at: 'TEXT DEFAULT NULL' }),
);

/**
 * The order of parts within a step matters. Step 171 adds source_ref before its unique index,
 * because an existing tasks table skips the CREATE and might lack the column. Steps 161 and 171
 * fill only NULL uuids, so identifiers already given out survive. Step 173 saves the differing
 * counts in a temporary table first, since updating comments_count removes the very difference
 * that selects the tasks. It then numbers the tasks before raising the counter: with change_no at
 * 41, recounted tasks get 42 and the counter becomes 42; in reverse order the tasks would get 43,
 * ahead of the counter.
 */
export const steps156To173: Record<number, Step> = {
  156: inOrder(
    recordTable(
      'ordonnance_soins_infirmiers',
      `created_at DATETIME, actes TEXT, remarques TEXT DEFAULT NULL, date_expiration DATE DEFAULT NULL,
      deleted_at DATETIME DEFAULT NULL, updated_at DATETIME DEFAULT NULL`,
    ),
    recordTable(
      'ordonnance_rapport_r1',
      `created_at DATETIME, disclaimer INTEGER NOT NULL DEFAULT 0, remarques TEXT DEFAULT NULL,
      date_expiration DATE DEFAULT NULL, deleted_at DATETIME DEFAULT NULL, updated_at DATETIME DEFAULT NULL`,
    ),
    recordTable(
      'demandes_protocoles_cns',
      `created_at DATETIME, protocole TEXT NOT NULL, data_json TEXT, deleted_at DATETIME DEFAULT NULL,
      updated_at DATETIME DEFAULT NULL`,
    ),
    formTable('demandes_anapath_general'),
    formTable('demandes_genetique'),
    formTable('demandes_adapto'),
    formTable('demandes_carte_stationnement'),
    formTable('certificates_cure_mondorf'),
    formTable('certificates_schengen'),
    ...[
      'ordonnance_sage_femme',
      'ordonnance_psychomotricite',
      'ordonnance_orthophonie',
      'ordonnance_dietetique',
      'ordonnance_psychotherapie',
      'ordonnance_compression_stocking',
    ].map((table) => addColumns(table, { remarques: 'TEXT DEFAULT NULL' })),
    tolerant(
      inOrder(
        renewTemplate('ordonnance-medicale', 'templates/ordonnance-medicale.html'),
        renewTemplate('kinésithérapie', 'templates/kinesitherapie.html'),
      ),
    ),
  ),
  157: addColumns('texts_templates', { without_checkboxes: 'INTEGER NOT NULL DEFAULT 0' }),
  158: addColumns('imagerie_medicale', {
    accident_number: 'TEXT DEFAULT NULL',
    accident_date: 'DATE DEFAULT NULL',
  }),
  159: addBackendPatients,
  160: addColumns('dent_estimations', { prothese_provisoire: 'INTEGER NOT NULL DEFAULT 0' }),
  161: inOrder(
    addColumns('dent_estimations', { uuid: 'TEXT', documents: 'TEXT' }),
    script(`
      UPDATE dent_estimations SET uuid = lower(
        hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-'
        || substr('89ab', abs(random() % 4) + 1, 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6))
      ) WHERE uuid IS NULL;
    `),
  ),
  162: inOrder(
    addColumns('files', { cns_document_id: 'TEXT DEFAULT NULL' }),
    script(`
      CREATE INDEX IF NOT EXISTS idx_files_cns_document_id ON files (cns_document_id)
        WHERE cns_document_id IS NOT NULL;
    `),
  ),
  163: inOrder(
    addColumns('medications_extra_registry', { hidden_from_search: 'INTEGER NOT NULL DEFAULT 0' }),
    script(`
      CREATE INDEX IF NOT EXISTS idx_medications_list_patient_id ON medications_list (patient_id);
      CREATE INDEX IF NOT EXISTS idx_medication_details_medication_list_id
        ON medication_details (medication_list_id);
      CREATE INDEX IF NOT EXISTS idx_medication_instructions_medication_text
        ON medication_instructions (medication_id, instruction_text_id);
      CREATE INDEX IF NOT EXISTS idx_medications_extra_id ON medications (extra_id);
    `),
  ),
  // Repeats step 159, and does nothing where that one ran.
  164: addBackendPatients,
  165: addColumns('dent_estimations', { accident_number: 'TEXT', accident_date: 'TEXT' }),
  166: inOrder(
    formTable('demandes_reprise_progressive'),
    formTable('declarations_soins_palliatifs'),
    addColumns('demandes_anapath_dermato', {
      urgent: 'INTEGER DEFAULT 0',
      non_affilie: 'INTEGER',
      copies_pour: 'TEXT',
      opposition_dsp: 'INTEGER DEFAULT 0',
    }),
  ),
  167: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS cns_ordonnances (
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
      CREATE INDEX IF NOT EXISTS idx_cns_ordonnances_patient ON cns_ordonnances (patient_id);
      CREATE INDEX IF NOT EXISTS idx_cns_ordonnances_status ON cns_ordonnances (status);

      CREATE TABLE IF NOT EXISTS cns_files (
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
        updated_at DATETIME
      );
      CREATE INDEX IF NOT EXISTS idx_cns_files_name ON cns_files (name);
      CREATE INDEX IF NOT EXISTS idx_cns_files_reference ON cns_files (reference);

      CREATE TABLE IF NOT EXISTS cns_sessions (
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
        deleted_at DATETIME
      );
      CREATE INDEX IF NOT EXISTS idx_cns_sessions_ordonnance ON cns_sessions (ordonnance_id);
      CREATE INDEX IF NOT EXISTS idx_cns_sessions_patient_date ON cns_sessions (patient_id, session_date);
      CREATE INDEX IF NOT EXISTS idx_cns_sessions_consultation ON cns_sessions (consultation_data_id);

      CREATE TABLE IF NOT EXISTS cns_memos (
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
      CREATE INDEX IF NOT EXISTS idx_cns_memos_patient ON cns_memos (patient_id);
      CREATE INDEX IF NOT EXISTS idx_cns_memos_number ON cns_memos (number);

      CREATE TABLE IF NOT EXISTS cns_memo_lines (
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
      CREATE INDEX IF NOT EXISTS idx_cns_memo_lines_memo ON cns_memo_lines (memo_id);
      CREATE INDEX IF NOT EXISTS idx_cns_memo_lines_session ON cns_memo_lines (session_id);

      CREATE TABLE IF NOT EXISTS healthnet_connections (
        id INTEGER PRIMARY KEY CHECK (id = 1),
        server TEXT,
        username TEXT,
        password BLOB,
        association_code TEXT,
        last_ok_at DATETIME,
        last_error TEXT,
        updated_at DATETIME
      );
      CREATE TABLE IF NOT EXISTS ics_visit_marks (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        uid TEXT NOT NULL,
        start_at TEXT NOT NULL,
        mark TEXT NOT NULL,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        UNIQUE (uid, start_at)
      );
    `),
    // An earlier form of these tables lacks them.
    addColumns('cns_ordonnances', { treatment_type: 'TEXT', treatment_date: 'TEXT' }),
    addColumns('cns_sessions', { complements: "TEXT NOT NULL DEFAULT '[]'", executant_code: 'TEXT' }),
    addColumns('cns_memo_lines', { complements: "TEXT NOT NULL DEFAULT '[]'", executant_code: 'TEXT' }),
    addColumns('cns_memos', { rappel1_at: 'TEXT', rappel2_at: 'TEXT', tribunal_at: 'TEXT' }),
  ),
  168: script(`
    CREATE INDEX IF NOT EXISTS idx_files_patient_id ON files (patient_id);
    CREATE INDEX IF NOT EXISTS idx_analyses_list_patient_id ON analyses_list (patient_id);
    CREATE INDEX IF NOT EXISTS idx_analyse_details_analyse_list_id ON analyse_details (analyse_list_id);
  `),
  169: script('CREATE INDEX IF NOT EXISTS idx_invoices_parent_id ON invoices (parent_id)'),
  170: inOrder(
    renewAgreement('addendum-novation', 1, 'agreements/addendum-novation-202510.html'),
    renewAgreement('zuv', 2, 'agreements/user-agreement-202510-zuv.html'),
    storeAgreement({
      type: 'full',
      version: 3,
      file: 'agreements/user-agreement-202611-full.html',
      checkboxes: acceptance(
        "J'ai pris connaissance de l'intégralité du présent Accord et je l'accepte. La présente validation vaut signature.",
      ),
      keepsSignedPrevious: true,
    }),
    storeAgreement({
      type: 'ocr',
      version: 2,
      file: 'agreements/user-agreement-ocr-202611.html',
      checkboxes: acceptance(
        "J'ai pris connaissance de l'intégralité du présent Accord et je le conclus en qualité de responsable du traitement. La présente validation vaut signature.",
      ),
    }),
  ),
  171: inOrder(
    script(`
      CREATE TABLE IF NOT EXISTS tasks (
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
        deleted_at TEXT
      );
      CREATE UNIQUE INDEX IF NOT EXISTS idx_tasks_uuid ON tasks (uuid);
      CREATE INDEX IF NOT EXISTS idx_tasks_done_deleted ON tasks (done_at, deleted_at);
      CREATE INDEX IF NOT EXISTS idx_tasks_patient_id ON tasks (patient_id);
      CREATE INDEX IF NOT EXISTS idx_tasks_file_id ON tasks (file_id);
      CREATE INDEX IF NOT EXISTS idx_tasks_assignee_uuid ON tasks (assignee_uuid);
      CREATE INDEX IF NOT EXISTS idx_tasks_change_no ON tasks (change_no);
      CREATE INDEX IF NOT EXISTS idx_tasks_doc_name ON tasks (doc_name);
      CREATE INDEX IF NOT EXISTS idx_tasks_doc_ref ON tasks (doc_ref);
      CREATE INDEX IF NOT EXISTS idx_tasks_linked_from ON tasks (linked_from_uuid);
      CREATE INDEX IF NOT EXISTS idx_tasks_open ON tasks (assignee_uuid, assignee_ai, ai_state, show_at, patient_id)
        WHERE done_at IS NULL AND deleted_at IS NULL;

      CREATE TABLE IF NOT EXISTS task_comments (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        task_id INTEGER NOT NULL REFERENCES tasks (id),
        author_uuid TEXT,
        author_name TEXT,
        kind TEXT NOT NULL DEFAULT 'person',
        text TEXT,
        created_at TEXT NOT NULL,
        deleted_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_task_comments_task_id ON task_comments (task_id);
      CREATE TABLE IF NOT EXISTS task_attachments (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        task_id INTEGER NOT NULL REFERENCES tasks (id),
        comment_id INTEGER REFERENCES task_comments (id),
        file_id INTEGER NOT NULL,
        added_by_uuid TEXT,
        added_by_name TEXT,
        created_at TEXT
      );
      CREATE INDEX IF NOT EXISTS idx_task_attachments_task_id ON task_attachments (task_id);
      CREATE INDEX IF NOT EXISTS idx_task_attachments_file_id ON task_attachments (file_id);
      CREATE TABLE IF NOT EXISTS task_moves (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        kind TEXT NOT NULL DEFAULT 'task',
        task_uuid TEXT,
        to_doctor TEXT,
        payload TEXT,
        started_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_task_moves_task_uuid ON task_moves (task_uuid);

      CREATE TABLE IF NOT EXISTS tasks_state (
        id INTEGER PRIMARY KEY CHECK (id = 1),
        change_no INTEGER NOT NULL DEFAULT 0,
        tombstones_from INTEGER NOT NULL DEFAULT 0,
        results_notification_id INTEGER NOT NULL DEFAULT 0
      );
      INSERT OR IGNORE INTO tasks_state (id) VALUES (1);
      CREATE TABLE IF NOT EXISTS task_tombstones (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        uuid TEXT NOT NULL,
        change_no INTEGER NOT NULL,
        reason TEXT NOT NULL,
        to_doctor TEXT,
        created_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_task_tombstones_change_no ON task_tombstones (change_no);

      CREATE TABLE IF NOT EXISTS regibox_gone_names (
        name TEXT PRIMARY KEY,
        created_at TEXT,
        reason TEXT NOT NULL,
        gone_at TEXT NOT NULL
      );
      CREATE TABLE IF NOT EXISTS task_moved_exams (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        ref TEXT NOT NULL,
        patient_id INTEGER,
        person TEXT,
        to_doctor TEXT NOT NULL,
        task_uuid TEXT NOT NULL,
        into_uuid TEXT NOT NULL,
        moved_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_task_moved_exams_ref ON task_moved_exams (ref);
      CREATE TABLE IF NOT EXISTS task_roots (file_id INTEGER PRIMARY KEY, task_id INTEGER NOT NULL);
      CREATE INDEX IF NOT EXISTS idx_task_roots_task_id ON task_roots (task_id);

      CREATE TABLE IF NOT EXISTS task_ai_runs (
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
      CREATE INDEX IF NOT EXISTS idx_task_ai_runs_task ON task_ai_runs (task_uuid, started_at DESC);
      CREATE INDEX IF NOT EXISTS idx_task_ai_runs_executor ON task_ai_runs (executor_uuid, started_at);
    `),
    addColumns('tasks', { source_ref: 'TEXT' }),
    addColumns('users', { practice_user_uuid: 'TEXT' }),
    addColumns('files', { regibox_person: 'TEXT' }),
    script(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_tasks_source_ref ON tasks (source, source_ref)
        WHERE source_ref IS NOT NULL;
      CREATE INDEX IF NOT EXISTS idx_notifications_file_id ON notifications (file_id);

      UPDATE users SET practice_user_uuid = lower(hex(randomblob(16))) WHERE practice_user_uuid IS NULL;
      CREATE TRIGGER IF NOT EXISTS users_practice_user_uuid AFTER INSERT ON users
        WHEN NEW.practice_user_uuid IS NULL
      BEGIN
        UPDATE users SET practice_user_uuid = lower(hex(randomblob(16))) WHERE id = NEW.id;
      END;

      -- A practice that worked without tasks switches them on itself; a new one has them from the start.
      INSERT OR REPLACE INTO settings (key, value)
        SELECT 'tasksPreexisting', '1' WHERE EXISTS (SELECT 1 FROM doctors);
    `),
    denyPermission('tasks.boards', { exceptAdministrators: true }),
    denyPermission('tasks.ai_instructions', { exceptAdministrators: true }),
    denyPermission('tasks.new_results', { exceptAdministrators: true }),
  ),
  172: inOrder(
    addColumns('files', {
      regibox_origin: 'TEXT',
      regibox_sha256: 'TEXT',
      regibox_lab: 'TEXT',
      regibox_person: 'TEXT',
      regibox_seen_at: 'TEXT',
      regibox_patient_chosen: 'INTEGER',
      regibox_backup_id: 'INTEGER',
    }),
    addColumns('task_moved_exams', { lab: 'TEXT' }),
    script(`
      CREATE INDEX IF NOT EXISTS idx_files_backup_id ON files (regibox_backup_id)
        WHERE regibox_backup_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS idx_regibox_files_name ON files (name) WHERE source = 'regibox';
      CREATE INDEX IF NOT EXISTS idx_regibox_files_sha256 ON files (regibox_sha256)
        WHERE source = 'regibox' AND regibox_sha256 IS NOT NULL;

      CREATE TABLE IF NOT EXISTS regibox_receipts (
        origin TEXT NOT NULL,
        stem TEXT NOT NULL,
        pdf TEXT NOT NULL,
        xml TEXT NOT NULL,
        root_id INTEGER NOT NULL,
        provisional_base TEXT,
        gone INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (origin, stem, pdf, xml)
      );
      CREATE INDEX IF NOT EXISTS idx_regibox_receipts_root ON regibox_receipts (root_id);
      CREATE INDEX IF NOT EXISTS idx_regibox_receipts_pdf_xml ON regibox_receipts (pdf, xml);
      CREATE INDEX IF NOT EXISTS idx_regibox_receipts_xml ON regibox_receipts (xml);
    `),
    addColumns('regibox_receipts', { pdf_size: 'INTEGER', xml_size: 'INTEGER' }),
    addColumns('regibox_gone_names', { has_receipt: 'INTEGER NOT NULL DEFAULT 0' }),
  ),
  // Recounted tasks get a new change number, so that every board fetches them again.
  173: script(`
    CREATE TEMP TABLE recounted AS
      SELECT tasks.id, sum(kind <> 'system' AND task_comments.deleted_at IS NULL) AS comments
      FROM tasks JOIN task_comments ON task_id = tasks.id
      GROUP BY tasks.id HAVING comments <> comments_count;
    UPDATE tasks SET comments_count = comments, change_no = (SELECT change_no + 1 FROM tasks_state)
      FROM recounted WHERE recounted.id = tasks.id;
    UPDATE tasks_state SET change_no = change_no + 1 WHERE EXISTS (SELECT 1 FROM recounted);
    DROP TABLE recounted;
  `),
};
