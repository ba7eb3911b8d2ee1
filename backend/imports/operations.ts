import { z } from 'zod';
import { isDentist } from '#shared/doctors/specialities.ts';
import { count, doctorCode, filled, flag, oneOf, rowId, shortText, text } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors } from '../core/data/installation.ts';
import { type Database, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { work } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { hasDocuments, listDocumentsDisks } from '../files/files.ts';
import { offeredDemoExports } from './demo.ts';
import { findShortDisks } from './disk-space.ts';
import { answerOpenQuestions, answerPerson, choosePeople } from './review/answers.ts';
import { keepAnswers, takeOverAnswers } from './review/kept-answers.ts';
import { readPersonRecords } from './review/person-records.ts';
import { readLastRequest, readPlanRequest, readSurvey } from './review/plan-store.ts';
import { type ImportRequest, importRequest } from './review/request.ts';
import { practiceDoctorsOf, reviewImport } from './review/review-import.ts';
import { countPeople, listLookalikes, listPeople, peopleGroups } from './review/shown-people.ts';
import {
  doctorsWithImportRights,
  requireDatabases,
  requireImportRights,
  requireRightsSomewhere,
} from './rights.ts';
import { requireNoRun } from './run/report.ts';
import type { SourceOwner } from './source.ts';
import { codePageOf } from './staging/code-page.ts';
import {
  discardStagedExport,
  hasStagedExport,
  stagedExport,
  stageExport,
  withExportAlone,
} from './staging/staging.ts';
import { listStagedTables, readStagedTable } from './staging/tables.ts';
import { structureReport } from './structure-report.ts';

/** A practice may also move in before it has any doctor. */
const needs = 'first-start';

/**
 * Opens the review for somebody who holds the rights at the doctors into whose databases it leads. A colleague may have
 * replaced the one that was `seen`.
 */
async function openReview(call: Call, seen?: string): Promise<Database> {
  const { db } = stagedExport();
  const { id, request } = readPlanRequest(db) ?? refuse('import_not_reviewed');
  if (seen && seen !== id) refuse('import_not_reviewed');
  await requireImportRights(call, doctorsOf(request));
  return db;
}

/** Whether the open doctor is a dentist or, where a practice moves in, any of its doctors. */
const billByTooth = (doctor: DoctorCode | null, owners: readonly SourceOwner[]): boolean => {
  const row = doctor && heldDoctors().includes(doctor) ? getDoctorRow(databaseOf(doctor)) : null;
  if (row) return isDentist(row);
  return owners.some(({ card }) =>
    isDentist({ specialty_v2: null, specialty_v2_text: String(card.specialty_text ?? '') }),
  );
};

/** The program's own choices, without those about records that this export doesn't have. */
function offeredChoices({ db, source }: ReturnType<typeof stagedExport>) {
  const hasRows = (table: string) => !!db.value`SELECT 1 FROM ${sql.named(`own_${table}`)} LIMIT 1`;
  const offered = Object.entries(source.ownChoices).filter(
    ([name]) => source.choiceTables?.[name]?.some(hasRows) ?? true,
  );
  return Object.fromEntries(offered);
}

/** Changes what was decided about people of the export, and keeps it for later reviews. */
async function decide(call: Call, change: (db: Database) => void, seen?: string): Promise<void> {
  requireNoRun();
  change(await openReview(call, seen));
  keepAnswers(stagedExport());
  announce('imports', null);
}

const doctorsOf = ({ doctors }: ImportRequest) => doctors.map(({ doctor }) => doctor);

/** Everything here happens on the computer with the databases, where the export must be too. */
export const importOperations = {
  'choose-import-path': operation('desktop', {
    needs,
    input: { kind: oneOf('folder', 'file') },
    run: async ({ kind }) => {
      const { dialogs } = desktop();
      return kind === 'folder' ? dialogs.folder({}) : ((await dialogs.open({}))[0] ?? null);
    },
  }),

  /** Exports to try the import with, in the demo. */
  'list-sample-imports': operation('computer', { needs, run: offeredDemoExports }),

  'load-import': operation('computer', {
    needs,
    input: { path: filled, codePage: z.number().int().min(1).max(65_535).optional() },
    paths: [['path']],
    async run({ path, codePage }) {
      requireDatabases();
      requireNoRun();
      await withExportAlone(() =>
        work('import-load', null, (tools) =>
          stageExport(path.replace(/^"(.*)"$/, '$1'), { ...tools, codePage }).then(() => {}),
        ),
      );
      announce('imports', null);
    },
  }),

  /** The disks for the documents of a doctor, or of doctors who are only created. */
  'get-documents-disks': operation('computer', {
    needs,
    input: { of: doctorCode.nullable() },
    async run({ of }, call) {
      if (of) await requireImportRights(call, [of]);
      return {
        isFixed: of !== null && hasDocuments({ db: databaseOf(of) }),
        disks: await listDocumentsDisks(of),
      };
    },
  }),

  'discard-import': operation('computer', {
    needs,
    async run() {
      requireNoRun();
      await withExportAlone(async () => discardStagedExport());
      announce('imports', null);
    },
  }),

  /**
   * The export that is loaded, and what the last review of it found; null without one. The review names patients, so only
   * those get it who may see them.
   */
  'get-import': operation('computer', {
    needs,
    reads: 'imports',
    async run(_, call) {
      const allowed = await doctorsWithImportRights(call);
      if (!hasStagedExport()) return null;
      const staged = stagedExport();
      const { db, source, found, owners, problems } = staged;
      const isHidden = (doctor: DoctorCode) => heldDoctors().includes(doctor) && !allowed.includes(doctor);
      const reviewed = readPlanRequest(db);
      const plan = reviewed && !doctorsOf(reviewed.request).some(isHidden) ? reviewed : null;
      const survey = plan && readSurvey(db);
      const ownChoices = offeredChoices(staged);
      if ('toothNumbers' in ownChoices) ownChoices.toothNumbers = billByTooth(call.doctorIfAny, owners);
      return {
        source: source.key,
        path: found.chosen ?? found.path!,
        form: found.form,
        tables: listStagedTables(db),
        problems,
        codePage: codePageOf(staged),
        hasInvoices: !!source.invoices && !!db.value`SELECT 1 FROM own_activity WHERE kind = 'invoice'`,
        ownChoices,
        owners: owners.map(({ card: _, ...owner }) => owner),
        doctors: practiceDoctorsOf(owners),
        lastRequest: readLastRequest(db),
        /** By anybody, also for doctors whose review the caller may not see. */
        isReviewed: reviewed !== null,
        review: plan && {
          id: plan.id,
          takenOver: plan.takenOver,
          request: plan.request,
          survey: survey!,
          people: countPeople(db),
          shortDisks: await findShortDisks(plan.request, survey!.documentBytes),
        },
      };
    },
  }),

  /** For support: what the export has beyond the known ones, with samples. */
  'get-import-structure-report': operation('computer', {
    needs,
    async run(_, call) {
      await requireRightsSomewhere(call);
      return structureReport(stagedExport());
    },
  }),

  'read-import-table': operation('computer', {
    needs,
    input: {
      table: shortText,
      offset: count(0, 1_000_000_000),
      count: count(100),
      sortBy: shortText.nullable().default(null),
      isDescending: flag.default(false),
      filters: z.record(shortText, shortText).default({}),
    },
    async run(page, call) {
      await requireRightsSomewhere(call);
      return readStagedTable(stagedExport().db, page);
    },
  }),

  'review-import': operation('computer', {
    needs,
    input: { request: importRequest },
    paths: [['request', 'documentsFolder']],
    async run({ request }, call) {
      await requireImportRights(call, doctorsOf(request), request.mode);
      requireNoRun();
      await withExportAlone(() => reviewImport(request, takeOverAnswers));
      announce('imports', null);
    },
  }),

  'list-import-people': operation('computer', {
    needs,
    reads: 'imports',
    input: { group: oneOf(...peopleGroups), q: text(''), most: count(200) },
    async run(wanted, call) {
      return listPeople(await openReview(call), wanted);
    },
  }),

  'get-import-person-records': operation('computer', {
    needs,
    input: { id: rowId },
    async run({ id }, call) {
      await openReview(call);
      return readPersonRecords(id);
    },
  }),

  'list-import-lookalikes': operation('computer', {
    needs,
    input: { id: rowId },
    run: async ({ id }, call) => listLookalikes(await openReview(call), id),
  }),

  'answer-import-person': operation('computer', {
    needs,
    input: { id: rowId, choice: shortText.nullable() },
    run: ({ id, choice }, call) => decide(call, (db) => answerPerson(db, id, choice)),
  }),

  /** For an import of only some of the patients: one of them, or all that a search finds. */
  'choose-import-people': operation('computer', {
    needs,
    input: { review: filled.optional(), id: rowId.optional(), q: shortText.default(''), isTaken: flag },
    run: ({ review, isTaken, ...whom }, call) =>
      decide(call, (db) => choosePeople(db, whom, isTaken), review),
  }),

  'answer-open-import-questions': operation('computer', {
    needs,
    input: { review: filled.optional(), choice: oneOf('new', 'leave') },
    run: ({ review, choice }, call) => decide(call, (db) => answerOpenQuestions(db, choice), review),
  }),
};
