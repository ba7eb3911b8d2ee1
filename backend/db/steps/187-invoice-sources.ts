import { script } from './makers.ts';

/** What each invoice was made from, to find the invoice of a pre-invoice that is gone. */
export const step = script(`
  CREATE TABLE invoice_sources (
    invoice_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    source_id INTEGER NOT NULL,
    created_at TEXT,
    PRIMARY KEY (invoice_id, kind, source_id)
  );
  CREATE INDEX idx_invoice_sources_source ON invoice_sources (kind, source_id);
`);
