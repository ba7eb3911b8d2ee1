import { sha256Hex } from '../../core/data/sha256.ts';
import { renewTemplate, type Step } from './makers.ts';

/** The request to the court as it was shipped before: it was made against the patient, whoever owes the invoice. */
const earlier = '1d99aa0d8124ab1f80cd42dba95a74033b5c6b54ca0e7b5d7f3b77ff6f1edd7d';

/** Replaces it, unless the practice has changed it. */
export const step: Step = (db, context) => {
  const current = db.value<string>`
    SELECT html FROM template_history WHERE template_name = 'tribunal' ORDER BY updated_at DESC, id DESC LIMIT 1`;
  if (current && sha256Hex(current) === earlier)
    renewTemplate('tribunal', 'templates/tribunal.html')(db, context);
};
