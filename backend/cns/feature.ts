import { sql } from '../core/database.ts';
import { defineFeature } from '../core/feature.ts';
import { patientTables } from '../patients/patients.ts';

export const cns = defineFeature({
  extensions: [
    patientTables.add({
      table: 'cns_sends',
      category: 'other',
      title: 'Envoi CNS à vérifier',
      where: sql`state <> 'complete'`,
    }),
  ],
  changes: ['cns-sends'],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A payment or a memoire moved to another send state. */
    'cns-sends': undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    cnsSends: 'cns_send_running' | 'cns_send_settled' | 'cns_send_accepted' | 'cns_sent_already';
  }
}
