/*
 * Offers the export as operations, with two routes to the same code. A desktop that holds the
 * databases asks for each place while the export runs. A window of the service asks for the file
 * name first, then for the places, and sends the paths along with the request. Both routes end in
 * `exportTo`, which runs the export as cancellable work under its own key.
 */
import { z } from 'zod';
import { dossierSectionKeys } from '#shared/files/dossier.ts';
import { filled, listOf, oneOf, rowId } from '../core/calls/fields.ts';
import { getIsClient } from '../core/data/installation.ts';
import { defineFeature } from '../core/feature.ts';
import { type Call, operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { work } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import type { ExportRequest } from './export-dossier.ts';
import { archiveName, askForPlace, type ChoosePlace } from './places.ts';

const needs = 'patients.profile';

/**
 * Shared by both routes, so the desktop can pass on what it was asked unchanged.
 */
const request = {
  /** The key of its progress. Each export has its own, so that none joins another patient's. */
  workKey: z.uuid(),
  patientId: rowId,
  format: oneOf('pdf', 'docx'),
  sections: listOf(z.enum(dossierSectionKeys)),
  fixedTypes: listOf(rowId),
  consultationTypes: listOf(rowId),
};

function exportTo(
  choose: ChoosePlace,
  { workKey, ...asked }: ExportRequest & { workKey: string },
  call: Call,
) {
  // A client has no databases of its own to read from.
  if (getIsClient()) refuse('database_missing');
  return work(workKey, call.doctor, async ({ progress, signal }) => {
    // Loaded on first use, so that starting the program doesn't pull in the export code.
    const { exportPatientDossier } = await import('./export-dossier.ts');
    return exportPatientDossier(call, asked, choose, (part, step) =>
      signal.aborted ? refuse('cancelled') : progress(part, step),
    );
  });
}

/** The service can't show dialogs, so its windows ask for the places before it begins. */
const writingOperations = {
  'name-patient-dossier': operation('computer', {
    needs,
    input: { patientId: rowId },
    run: async ({ patientId }, { db }) => (await import('./export-dossier.ts')).nameDossier(db, patientId),
  }),
  'write-patient-dossier': operation('computer', {
    needs,
    seconds: 3600,
    input: {
      ...request,
      path: filled.regex(/\.(pdf|docx)$/i),
      archivePath: filled.regex(/\.zip$/i).nullable(),
    },
    paths: [['path'], ['archivePath']],
    // The places are already settled, so this only picks one by extension and ignores the
    // suggested name. A null for the zip is reported as a cancelled archive, while the document is
    // still saved.
    run: ({ path, archivePath, ...asked }, call) =>
      exportTo(async (extension) => (extension === 'zip' ? archivePath : path), asked, call),
  }),
};

/** Exports a patient's record, at the computer that holds the databases. */
export const recordExport = defineFeature({
  operations: {
    ...writingOperations,
    'export-patient-dossier': operation('desktop', {
      needs,
      input: request,
      async run(asked, call) {
        // Without the service, the dialogs can open here in the middle of the export.
        if (!isServiceClient()) return exportTo(askForPlace, asked, call);
        const { patientId, format, sections } = asked;
        const { name, hasFiles } = await call.ask(writingOperations['name-patient-dossier'], { patientId });
        const path = (await askForPlace(format, name)) ?? refuse('cancelled');
        // Asks for a second place only if there are files to pack and they were selected. Closing
        // this dialog gives up the archive, not the document.
        const archivePath =
          hasFiles && sections.includes('files') ? await askForPlace('zip', archiveName(name)) : null;
        return call.ask(writingOperations['write-patient-dossier'], { ...asked, path, archivePath });
      },
    }),
  },
});

/**
 * Merges these two codes into the shared list of refusals, so that `refuse` accepts them by type.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    dossier: 'dossier_empty' | 'dossier_files_unreadable';
  }
}
