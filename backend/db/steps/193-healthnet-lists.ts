import { script } from './makers.ts';

/** The memos that wait for something are few among all those of many years. */
export const step = script(`
  CREATE INDEX idx_cns_memos_ready ON cns_memos (number) WHERE mode = 'TP' AND file_id IS NULL
    AND deleted_at IS NULL AND classed = 0 AND rebilled = 0 AND billed_patient = 0;
  CREATE INDEX idx_cns_memos_unpaid ON cns_memos (number)
    WHERE paid_at IS NULL AND deleted_at IS NULL AND classed = 0;
  CREATE INDEX idx_cns_memo_lines_contested ON cns_memo_lines (memo_id) WHERE is_indemnity = 0 AND paid < net;
`);
