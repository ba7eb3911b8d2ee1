import { script } from './makers.ts';

/** What has become of drafts lately, so that a restart of the back end forgets none of it. */
export const step = script(`
  CREATE TABLE draft_marks (id INTEGER PRIMARY KEY, draft TEXT NOT NULL, mark TEXT NOT NULL);
  CREATE UNIQUE INDEX idx_draft_marks ON draft_marks (draft, mark);
`);
