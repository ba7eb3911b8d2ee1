import { addColumns, inOrder, script } from './makers.ts';

/**
 * What HealthNet must remember to bill each session once: how far the upload of a billing file has come, and which
 * memos each file names. `indexed_at` is when the latter was written; files from earlier versions have none yet.
 */
export const step = inOrder(
  addColumns('cns_files', {
    send: 'TEXT',
    final_at: 'DATETIME',
    last_piece_at: 'DATETIME',
    indexed_at: 'DATETIME',
  }),
  script(`
    CREATE TABLE cns_file_memos (
      file_id INTEGER NOT NULL,
      number INTEGER NOT NULL,
      results TEXT
    );
    CREATE INDEX idx_cns_file_memos_number ON cns_file_memos (number);
    CREATE INDEX idx_cns_file_memos_file ON cns_file_memos (file_id);
    CREATE INDEX idx_cns_memos_file ON cns_memos (file_id) WHERE file_id IS NOT NULL;
    CREATE INDEX idx_cns_sessions_invoice ON cns_sessions (private_invoice_id) WHERE private_invoice_id IS NOT NULL;
  `),
  addColumns('cns_sessions', { is_from_visit: 'INTEGER NOT NULL DEFAULT 0' }),
  addColumns('healthnet_connections', { trusted_key: 'TEXT' }),
);
