import { addColumns, inOrder, script } from './makers.ts';

/** What each lab result tells. It is read in the background for those that may stand in for each other. */
export const step = inOrder(
  addColumns('files', { regibox_analyses: 'TEXT' }),
  script(`
    INSERT INTO outbox (kind, key, entry)
      SELECT 'lab-request', 'lab-request', json_object('reference', regibox_reference) FROM files
        WHERE parent_id IS NULL AND source = 'regibox' AND regibox_reference <> ''
        GROUP BY regibox_reference, regibox_lab HAVING count(*) > 1;
  `),
);
