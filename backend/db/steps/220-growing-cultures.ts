import { script } from './makers.ts';

const partialRequests = `
  FROM files WHERE parent_id IS NULL AND source = 'regibox' AND regibox_reference <> ''
  GROUP BY regibox_reference, regibox_lab
  HAVING count(*) > 1 AND max(regibox_examination_status NOT IN ('', 'Complet'))`;

/** What grew in a partial result wasn't told from its other analyses, so its request is read again in the background. */
export const step = script(`
  UPDATE files SET regibox_analyses = NULL
    WHERE source = 'regibox' AND type = 'xml' AND regibox_reference IN (SELECT regibox_reference ${partialRequests});
  INSERT INTO outbox (kind, key, entry)
    SELECT 'lab-request', 'lab-request', json_object('reference', regibox_reference) ${partialRequests};
`);
