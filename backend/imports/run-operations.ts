import { rmSync } from 'node:fs';
import { day, filled, record } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors, userDataFile } from '../core/data/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { work } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { hasDocuments, setFilesBaseFolder } from '../files/files.ts';
import { findShortDisks } from './disk-space.ts';
import type { ImportPlan } from './plan.ts';
import { forgetLeftOut } from './review/kept-answers.ts';
import { expirePlan, readImportPlan, readPlanRequest, readSurvey } from './review/plan-store.ts';
import { doctorsWithImportRights, requireImportRights } from './rights.ts';
import { listRuns } from './run/books.ts';
import { listImportRuns, readImportReport, requireNoRun } from './run/report.ts';
import { continueImport, type RunTools, runImport, runningImport } from './run/run.ts';
import { forgetImportJournal, undoImport } from './run/undo.ts';
import { discardStagedExport, hasStagedExport, stagedExport, withExportAlone } from './staging/staging.ts';

const needs = 'first-start';
const input = { id: filled };

/** The run, for somebody who holds the rights at all its doctors. */
async function openRun(call: Call, id: string) {
  const run = listImportRuns().find((each) => each.id === id) ?? refuse('not_found');
  await requireImportRights(call, run.doctors, run.mode);
  return run;
}

/** Runs in the background of all windows; the calling one waits for the outcome. */
async function runInBackground<Result>(
  call: Call,
  run: (tools: RunTools) => Promise<Result>,
): Promise<Result> {
  // A second call would otherwise get the outcome of the first.
  if (runningImport()) refuse('import_running');
  const colleagues = await doctorsWithImportRights(call);
  const mayWriteAt = (doctor: DoctorCode) => colleagues.includes(doctor);
  return work('import-run', null, ({ progress, signal }) => run({ progress, signal, mayWriteAt }));
}

const runPlan = (call: Call, run: (plan: ImportPlan, tools: RunTools) => Promise<string>): Promise<string> =>
  runInBackground(call, async (tools) => {
    const plan = readImportPlan();
    const id = await run(plan, tools);
    // Everybody is written: what fails now must not report the import as failed.
    for (const tidy of [() => expirePlan(plan.staged.db), () => forgetLeftOut(plan.source.key, plan.doctors)])
      try {
        tidy();
      } catch (error) {
        console.error('[imports] the plan of a finished run could not be tidied up:', error);
      }
    return id;
  });

/** Writes what the last review has planned. Returns the run's id. Somebody may have reviewed again since `seen`. */
export async function runReviewedImport(call: Call, seen?: string): Promise<string> {
  // One that was cut off is continued or undone first.
  requireNoRun();
  const { db } = stagedExport();
  const { id, request } = readPlanRequest(db) ?? refuse('import_not_reviewed');
  if (seen && seen !== id) refuse('import_not_reviewed');
  const doctors = request.doctors.map(({ doctor }) => doctor);
  await requireImportRights(call, doctors, request.mode);
  const [short] = await findShortDisks(request, readSurvey(db).documentBytes);
  if (short) refuse(short.code, short.detail);
  for (const doctor of doctors.filter((each) => heldDoctors().includes(each))) {
    const here = { doctor, db: databaseOf(doctor) };
    if (request.documentsDisk && !hasDocuments(here)) await setFilesBaseFolder(here, request.documentsDisk);
  }
  return runPlan(call, runImport);
}

export const importRunOperations = {
  'run-import': operation('computer', {
    needs,
    input: { review: filled.optional() },
    run: ({ review }, call) => withExportAlone(() => runReviewedImport(call, review)),
  }),

  'continue-import': operation('computer', {
    needs,
    input,
    async run({ id }, call) {
      await openRun(call, id);
      return withExportAlone(() => runPlan(call, (plan, tools) => continueImport(id, plan, tools)));
    },
  }),

  /** With a period, only what is dated in it is taken back. */
  'undo-import': operation('computer', {
    needs,
    input: { ...input, period: record({ from: day, until: day }).optional() },
    async run({ id, period }, call) {
      await openRun(call, id);
      return runInBackground(call, (tools) => undoImport(id, tools, period));
    },
  }),

  /** Gives up the undo, and the room that it takes. */
  'keep-import': operation('computer', {
    needs,
    input,
    async run({ id }, call) {
      await openRun(call, id);
      await forgetImportJournal(id);
    },
  }),

  'list-import-runs': operation('computer', { needs, reads: 'imports', run: listImportRuns }),

  'get-import-report': operation('computer', {
    needs,
    reads: 'imports',
    input,
    async run({ id }, call) {
      await openRun(call, id);
      return readImportReport(id);
    },
  }),
};

/** The exports that another program has sent. */
export const uploadsFolder = (): string => userDataFile('imports', 'uploads');

/** An export holds medical data: it stays only while a run that was cut off still needs it. */
export function discardLeftExport(): void {
  const isWaiting = (doctor: DoctorCode) => {
    try {
      return listRuns(databaseOf(doctor)).some(({ state }) => state === 'running');
    } catch {
      // A database that is missing or damaged for now may hold one.
      return true;
    }
  };
  if (hasStagedExport() && heldDoctors().some(isWaiting)) return;
  discardStagedExport();
  rmSync(uploadsFolder(), { recursive: true, force: true });
}
