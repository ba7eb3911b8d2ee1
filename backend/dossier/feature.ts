import { z } from 'zod';
import { dossierSectionKeys } from '#shared/files/dossier.ts';
import { defineFeature } from '../core/feature.ts';
import { listOf, oneOf, rowId } from '../core/fields.ts';
import { getIsClient } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { work } from '../core/work.ts';

/** Exports a patient's record. It needs the databases and the save dialog on one computer. */
export const dossier = defineFeature({
  operations: {
    'export-patient-dossier': operation('desktop', {
      needs: 'patients.profile',
      input: {
        /** The key of its progress. Each export has its own, so that none joins another patient's. */
        workKey: z.uuid(),
        patientId: rowId,
        format: oneOf('pdf', 'docx'),
        sections: listOf(z.enum(dossierSectionKeys)),
        fixedTypes: listOf(rowId),
        consultationTypes: listOf(rowId),
      },
      run({ workKey, ...request }, call) {
        if (getIsClient()) refuse('database_missing');
        return work(workKey, call.doctor, async ({ progress, signal }) => {
          const { exportPatientDossier } = await import('./export-dossier.ts');
          return exportPatientDossier(call, request, (part, step) =>
            signal.aborted ? refuse('cancelled') : progress(part, step),
          );
        });
      },
    }),
  },
});

declare module '../core/refusal.ts' {
  interface Refusals {
    dossier: 'dossier_empty' | 'dossier_files_unreadable';
  }
}
