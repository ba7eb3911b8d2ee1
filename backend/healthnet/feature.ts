import type { HealthNetProblem } from '#shared/healthnet/problems.ts';
import { defineFeature } from '../core/feature.ts';
import { patientTables } from '../patients/patients.ts';
import { healthNetOperations } from './operations.ts';

export const healthnet = defineFeature({
  operations: healthNetOperations,
  changes: ['healthnet'],
  extensions: [
    patientTables.add({ table: 'cns_ordonnances', category: 'other', title: 'Ordonnance paramédicale' }),
    patientTables.add({ table: 'cns_sessions', category: 'other', title: 'Séance' }),
    patientTables.add({ table: 'cns_memos', category: 'other', title: 'Mémoire paramédical' }),
  ],
});

declare module '../core/events.ts' {
  interface Changes {
    /** Anything of the exchange with the CNS: prescriptions, sessions, memos, files, the connection. */
    healthnet: { patientId: number };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    healthnet: `healthnet:${HealthNetProblem}`;
  }
}
