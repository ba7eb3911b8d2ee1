import { script } from './makers.ts';

/** The signing service fills neither of these placeholders, so a pending text that held one could never be signed. */
export const step = script(`
  UPDATE user_agreement
  SET text = replace(replace(text, '{{PRODUCT_NAME}}', 'Vuzo'), ', version {{REFERENCE_CONTRACT_VERSION}}', '')
  WHERE accepted_at IS NULL AND document_config IS NOT NULL;
`);
