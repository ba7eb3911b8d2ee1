import { script } from './makers.ts';

/** The lines of which the CNS has said nothing yet are few among all those of many years. */
export const step = script(`
  CREATE INDEX idx_cns_memo_lines_unanswered ON cns_memo_lines (memo_id) WHERE is_indemnity = 0 AND paid IS NULL;
`);
