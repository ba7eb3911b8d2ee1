import { script } from './makers.ts';

/** What each request with an idempotency key created, for its repetitions. */
export const step = script(`
  CREATE TABLE created_once (
    request_key TEXT NOT NULL,
    operation TEXT NOT NULL,
    input_digest TEXT NOT NULL,
    answer TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (request_key, operation)
  );
  CREATE INDEX idx_created_once_created_at ON created_once (created_at);
`);
