/*
 * Joins the eHealth operations, the demo's seeding, the table registrations and the clean-up of
 * secrets into one feature. Secrets are dropped on two paths: a session change forgets those left
 * over, and a closed window forgets its own.
 */
import { onChange } from '../core/events.ts';
import { defineFeature } from '../core/feature.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';
import { patientTables } from '../patients/patients.ts';
import { authorOperations } from './author.ts';
import { seedSummaries } from './demo.ts';
import { esanteSignInOperations } from './operations.ts';
import { forgetLeftSecrets, forgetSecretsOfWindow, pinOperations } from './pins.ts';
import { recordOperations } from './record-operations.ts';
import { summaryOperations } from './summary/operations.ts';
import { uploadOperations } from './upload-operations.ts';

/**
 * The operations are spread into one object, so a name used in two groups would silently keep the
 * later one.
 */
export const esante = defineFeature({
  operations: {
    ...esanteSignInOperations,
    ...authorOperations,
    ...pinOperations,
    ...uploadOperations,
    ...recordOperations,
    ...summaryOperations,
  },
  changes: ['summaries'],
  demo: { step: 'esante', weight: 1, seed: seedSummaries },
  extensions: [
    patientTables.add({ table: 'adult_patient_summary', category: 'other', title: 'Résumé patient' }),
    exchangeTables.add({ table: 'adult_patient_summary', category: 'documents' }),
    ...leaveOut('traffic', 'esante_uploads'),
  ],
  // The listener hears every kind of change and acts on "session" alone.
  start: () => void onChange(({ kind }) => kind === 'session' && forgetLeftSecrets()),
  windowClosed: forgetSecretsOfWindow,
});

/**
 * Adds to the types only; the name must match the entry in changes above.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** A patient summary was written, deleted or sent. */
    summaries: { patientId: number };
  }
}

/**
 * A code added here needs no entry in failureText's table, which is partial and falls back to the
 * detail's text or the code.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    esante:
      | 'esante_access_forbidden'
      | 'esante_card_unknown'
      | 'esante_card_unusable'
      | 'esante_failed'
      | 'esante_health_id_missing'
      | 'esante_matricule_missing'
      | 'esante_middleware_missing'
      | 'esante_name_missing'
      | 'esante_no_card'
      | 'esante_patient_differs'
      | 'esante_patient_incomplete'
      | 'esante_patient_not_found'
      | 'esante_patient_unsure'
      | 'esante_pin_locked'
      | 'esante_pin_needed'
      | 'esante_pin_wrong';
  }
}
