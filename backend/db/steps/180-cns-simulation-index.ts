/*
 * Indexes a value inside the JSON payload, for queries that use the same expression.
 */
import { script } from './makers.ts';

export const step = script(`
  CREATE INDEX idx_cns_sends_simulation ON cns_sends (payload ->> '$.validation.idReponseSimulation');
`);
