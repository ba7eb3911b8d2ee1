import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';

export const exchange = defineFeature({
  extensions: [
    // The tables below the features.
    ...leaveOut('apart', 'settings'),
    ...leaveOut(
      'practice',
      'exchange_former_installs',
      'exchange_ids',
      'exchange_install',
      'exchange_log',
      'migrations',
      'version_history',
    ),
    ...leaveOut('traffic', 'created_once', 'outbox'),
    ...leaveOut('unused', 'spellcheck_words'),
  ],
});
