import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { flag, listOf, oneOf, shortText } from '../core/calls/fields.ts';
import { announce } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readPlanRequest } from './review/plan-store.ts';
import { wholeExport } from './review/request.ts';
import { reviewImport } from './review/review-import.ts';
import { requireImportRights } from './rights.ts';
import { readImportReport, requireNoRun } from './run/report.ts';
import { discardLeftExport, runReviewedImport, uploadsFolder } from './run-operations.ts';
import { hasStagedExport, stagedExport, stageExport, withExportAlone } from './staging/staging.ts';

/** No export of a practice comes near it. */
const LARGEST_EXPORT = 20 * 1024 ** 3;

interface Choices {
  type: 'importWithUpdatePatient' | 'importWithIgnorePatient';
  physicianIds: readonly string[];
  physicianSource: string;
  importForeign: boolean;
}

/**
 * Another program sends a whole export to the practice server. It runs like any other import, and can be undone. Nobody is
 * there to be asked, so whoever isn't recognised for certain stays behind, and the report names him.
 */
const uploadedExport = (route: 'POST files/gecamed' | 'POST files/gecamed/pgdump', fileName: string) =>
  operation(route, {
    needs: 'settings.access',
    seconds: 3600,
    upload: { maxBytes: LARGEST_EXPORT },
    input: {
      type: oneOf('importWithUpdatePatient', 'importWithIgnorePatient').default('importWithIgnorePatient'),
      physicianIds: listOf(shortText)
        .transform((ids) => ids.filter((id) => id.trim()).slice(0, 5))
        .default([]),
      physicianSource: oneOf('patient', 'incident', 'lastIncident').default('patient'),
      importForeign: flag.default(true),
      /** Deleting what is here first takes a review. */
      cleanupCategories: listOf(shortText, 0).default([]),
    },
    async run(choices, call) {
      await requireImportRights(call, [call.doctor]);
      requireNoRun();
      return withExportAlone(async () => {
        // It would take the place of an export about which somebody may have answered hundreds of questions.
        if (hasStagedExport() && readPlanRequest(stagedExport().db)) refuse('import_running');
        // A run that is cut off goes on with it later.
        const file = join(uploadsFolder(), fileName);
        try {
          await mkdir(uploadsFolder(), { recursive: true });
          await pipeline(call.upload, createWriteStream(file, { mode: 0o600 }));
          return await importFile(file, choices, call);
        } finally {
          discardLeftExport();
          announce('imports', null);
        }
      });
    },
  });

async function importFile(file: string, choices: Choices, call: Call) {
  const { source } = await stageExport(file);
  const defaults = Object.entries(source.ownChoices).map(([name, choice]) => [
    name,
    typeof choice === 'boolean' ? choice : choice[0],
  ]);
  const own = {
    ...Object.fromEntries(defaults),
    ownerRule: choices.physicianSource,
    foreignRecords: choices.importForeign,
  };
  const cards = choices.type === 'importWithUpdatePatient' ? 'update' : 'keep';
  const doctors = [{ doctor: call.doctor, ownerIds: [...choices.physicianIds], isArchived: false }];
  await reviewImport(wholeExport(doctors, own, cards));
  return readImportReport(await runReviewedImport(call));
}

export const uploadOperations = {
  'upload-gecamed-export': uploadedExport('POST files/gecamed', '_full_gecamed_tmp.zip'),
  'upload-gecamed-dump': uploadedExport('POST files/gecamed/pgdump', '_gecamed_pgdump_tmp'),
};
