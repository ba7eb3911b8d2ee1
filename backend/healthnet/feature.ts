/*
 * Plugs the exchange with the CNS into the back end. Hooks on consultations keep sessions in step
 * with the visits they belong to, a job runs the exchange on a timer, and the extensions place
 * memos and sessions among the practice's fee notes, invoice lines and patient documents. The
 * module declarations at the end widen the core's interfaces by merging, so they exist for the
 * type checker alone.
 */
import type { HealthNetProblem } from '#shared/healthnet/problems.ts';
import { feeNotes, lineSourceKinds } from '../billing/billing.ts';
import { onHook } from '../core/data/hooks.ts';
import { defineFeature } from '../core/feature.ts';
import { patientTables } from '../patients/patients.ts';
import { patientDocuments } from '../record/record.ts';
import { seedDemo } from './demo/demo.ts';
import { runScheduledHealthNetExchange, stopExchanges } from './exchange/run.ts';
import { exchangedCourses } from './exchange-tables.ts';
import { memosAsFeeNotes } from './memos/fee-notes.ts';
import { healthNetOperations } from './operations.ts';
import { healthNetDocuments } from './print/patient-documents.ts';
import { sessionSource, takeSessionsBack } from './sessions/invoiced-sessions.ts';
import {
  attachConsultationToSession,
  moveConsultationSession,
  releaseConsultationSession,
} from './sessions/visits.ts';

export const healthnet = defineFeature({
  operations: healthNetOperations,
  changes: ['healthnet'],
  jobs: [{ name: 'healthnet-exchange', when: '*/5 * * * *', run: runScheduledHealthNetExchange }],
  stop: stopExchanges,
  demo: { step: 'healthnet', weight: 1, seed: seedDemo },
  hooks: [
    onHook('consultation-added', (db, visit) =>
      attachConsultationToSession({ db, doctor: visit.doctor }, visit),
    ),
    onHook('consultation-moved', (db, { doctor, ...visit }) =>
      moveConsultationSession({ db, doctor }, visit),
    ),
    onHook('invoices-restoring', takeSessionsBack),
    onHook('consultation-removed', (db, { doctor, consultationId }) => {
      // The braces drop the result of the release, whereas the hooks for added and moved
      // consultations hand theirs back to the caller.
      releaseConsultationSession({ db, doctor }, consultationId);
    }),
  ],
  extensions: [
    lineSourceKinds.add(sessionSource),
    feeNotes.add(memosAsFeeNotes),
    ...healthNetDocuments.map(patientDocuments.add),
    patientTables.add({ table: 'cns_ordonnances', category: 'other', title: 'Ordonnance paramédicale' }),
    patientTables.add({ table: 'cns_sessions', category: 'other', title: 'Séance' }),
    patientTables.add({ table: 'cns_memos', category: 'other', title: 'Mémoire paramédical' }),
    ...exchangedCourses,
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
    /**
     * A template over the union: the problem `locked` gives the code `healthnet:locked`, the same
     * text `refuseHealthNet` builds, so a new problem is accepted here without an edit.
     */
    healthnet: `healthnet:${HealthNetProblem}`;
  }
}
