/*
 * Creates a table with one row for each kind and subject, which the primary key enforces; the
 * partial index leaves out sends that are 'complete'.
 */
import { script } from './makers.ts';

export const step = script(`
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
  CREATE INDEX idx_cns_sends_patient_id ON cns_sends (patient_id);
  CREATE INDEX idx_cns_sends_open ON cns_sends (kind, sent_at) WHERE state <> 'complete';
`);
