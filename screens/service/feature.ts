/*
 * Supplies the translatable message for the refusal code `runs_as_service`, with its French text
 * as default.
 */
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

export const service = defineFeature({
  refusals: {
    runs_as_service: text(
      'refusals.runsAsService',
      'Le cabinet reste ouvert en permanence. Reprenez-le d’abord dans cette fenêtre, sous « eConnector SaaS ».',
    ),
  },
});
