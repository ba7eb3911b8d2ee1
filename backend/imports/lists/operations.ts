import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { z } from 'zod';
import {
  isSourceOfList,
  type ListAnswers,
  type ListChoice,
  type ListRow,
  type ListRules,
  listFieldGroups,
  personListKinds,
} from '#shared/imports/lists/person.ts';
import { splitUpload } from '../../core/calls/bytes.ts';
import { filled, flag, listOf, oneOf, record, shortText, whole } from '../../core/calls/fields.ts';
import { requirePermission } from '../../core/calls/permission.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { type Call, operation } from '../../core/operation.ts';
import { askProcess } from '../../core/processes/process.ts';
import { askWorker, rawJsonAnswer } from '../../core/processes/worker.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { offeredDemoList } from '../demo.ts';
import { requireImportRights } from '../rights.ts';
import { findRun, listRuns } from '../run/books.ts';
import { importList, undoList } from './background.ts';
import type { listTasks } from './lists.worker.ts';
import type { ListFile } from './person-list.ts';
import type { readTasks } from './read.child.ts';
import {
  importedText,
  listsFolder,
  partsFile,
  readHead,
  readListResult,
  readStagedHead,
  requireReplaceable,
  type StagedList,
  stagedListFile,
  stageList,
} from './staged-list.ts';
import type { ListResult, ListToWrite } from './write-list.ts';

const needs = 'settings.access';
const upload = { maxBytes: 200 * 1024 ** 2 };
/** The back end may be busy with a list of a hundred thousand persons. */
const seconds = 1800;

const kind = oneOf(...personListKinds);
const files = listOf(z.object({ name: shortText, size: whole }));
const rules = record({
  known: oneOf('replace', 'skip', 'update', 'complete', 'contacts', 'emails'),
  groups: z.array(oneOf(...listFieldGroups)),
  creates: flag,
});
const choice = z.string().regex(/^(take|create|skip|all|patient:\d+)$/) as unknown as z.ZodType<
  ListChoice,
  ListChoice
>;

const reader = (signal?: AbortSignal) =>
  askProcess<typeof readTasks>('imports-read', { timeoutMs: 10 * 60_000, heapMb: 2048, signal });
const compare = askWorker<typeof listTasks>('imports-lists');

/** Stores the uploaded files for as long as they are being read. */
async function withFiles<Result>(
  call: Call,
  given: readonly { name: string; size: number }[],
  read: (stored: ListFile[]) => Promise<Result>,
): Promise<Result> {
  const folder = join(listsFolder(), randomUUID());
  const stored: ListFile[] = [];
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const contents = await splitUpload(
      call.upload,
      given.map(({ size }) => size),
    );
    for (const [index, { name }] of given.entries()) {
      const path = join(folder, `${index}${/^\.\w+$/.exec(extname(name)) ?? ''}`);
      await writeFile(path, contents[index]!, { mode: 0o600 });
      stored.push({ name, path });
    }
    return await read(stored);
  } catch (error) {
    // The user knows the file by its own name.
    const known =
      error instanceof Refusal && stored.find(({ path }) => basename(path) === error.detail?.file);
    throw known
      ? new Refusal((error as Refusal).code, { ...(error as Refusal).detail, file: known.name })
      : error;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The list under review, or the one whose result is still open. An undo closes that, on whichever page it was asked for. */
function readOpenList(doctor: DoctorCode) {
  const list = readStagedHead(doctor);
  const run = list?.isImported && readListResult(doctor)?.id;
  return run && findRun(databaseOf(doctor), run)?.state === 'undone' ? null : list;
}

/** Another window may have loaded another one. */
function openList(doctor: DoctorCode, id: string) {
  const list = readOpenList(doctor);
  return list?.id === id ? list : refuse('changed_meanwhile');
}

/** What the running imports will have done, by their lists. */
const importing = new Map<string, Promise<ListResult>>();

async function importOpenList(
  { seenAt, ...answers }: ListAnswers & Pick<StagedList, 'id'> & Pick<ListToWrite, 'seenAt'>,
  { doctor, db }: DoctorData,
): Promise<ListResult> {
  const list = openList(doctor, answers.id);
  const parts = await compare.decide(db.file, stagedListFile(doctor), answers);
  // It may have been given up meanwhile.
  openList(doctor, answers.id);
  const result = await importList(doctor, { kind: list.kind, rules: answers.rules, parts, seenAt });
  // Another window may have loaded the next list meanwhile.
  if (readStagedHead(doctor)?.id === list.id)
    writeFileAtomic(stagedListFile(doctor), importedText(list, result));
  announce('imports', null);
  return result;
}

interface ListReview extends Omit<StagedList, 'persons'> {
  rules: ListRules;
  rows: ListRow[];
  /** When the cards were read. */
  seenAt: string;
  result?: never;
}
interface ImportedList {
  id: string;
  result: ListResult;
  rows?: never;
}

export const personListOperations = {
  /** What the columns of a spreadsheet hold, for the user to check. */
  'read-list-columns': operation('POST patient-lists/columns', {
    needs,
    upload,
    seconds,
    input: { kind, files },
    run: (input, call) =>
      withFiles(call, input.files, ([file]) => reader(call.signal).columns(input.kind, file!)),
  }),

  /** A list to try the import with, in the demo. */
  'get-sample-list': operation('GET patient-lists/sample', {
    needs,
    run(_, call) {
      requirePermission(call, 'patients.profile');
      return offeredDemoList(call.db);
    },
  }),

  /** Reads a list and keeps it for the review, in place of an earlier one. Returns the number of persons. */
  'read-person-list': operation('POST patient-lists', {
    needs,
    upload,
    seconds,
    // An export may have a file for each patient.
    largeInput: true,
    input: {
      kind,
      files,
      columns: z.record(shortText, whole).default({}),
      flags: z.record(shortText, flag).default({}),
      codePage: whole.optional(),
      /** Of a folder that is too large for one upload. The list is there with the last part. */
      part: z.object({ id: filled, index: whole, isLast: flag }).optional(),
      /** The list under review that the user gives up for this one. */
      replaces: filled.optional(),
    },
    async run({ kind, files: given, part, replaces, ...options }, call) {
      requirePermission(call, 'patients.profile');
      const { doctor } = call;
      const id = part?.id ?? randomUUID();
      const earlier = part?.index ? partsFile(doctor) : undefined;
      if (earlier && readHead(earlier)?.id !== id) refuse('changed_meanwhile');
      const read = (target: string) =>
        withFiles(call, given, (stored) =>
          reader(call.signal).read({ id, kind }, stored, options, target, earlier),
        );
      if (part && !part.isLast) {
        requireReplaceable(doctor, replaces);
        return read(partsFile(doctor));
      }
      const found = await stageList(doctor, replaces, read);
      if (earlier) await rm(earlier, { force: true });
      announce('imports', null);
      return found;
    },
  }),

  /** The same for a folder with an XML file for each patient, on the computer with the databases. */
  'read-person-folder': operation('computer', {
    needs,
    seconds,
    input: { folder: filled, replaces: filled.optional() },
    paths: [['folder']],
    async run({ folder, replaces }, call) {
      await requireImportRights(call, [call.doctor]);
      await mkdir(listsFolder(), { recursive: true, mode: 0o700 });
      const list = { id: randomUUID(), kind: 'gecamed' } as const;
      const read = askProcess<typeof readTasks>('imports-read', {
        silenceMs: 60_000,
        heapMb: 2048,
        signal: call.signal,
      });
      const found = await stageList(call.doctor, replaces, (file) =>
        read.readFolder(list, folder.trim(), file),
      );
      announce('imports', null);
      return found;
    },
  }),

  /**
   * The list that was read last, compared with the doctor's cards; null without one. Once it is imported, its result stands
   * here until somebody closes it.
   */
  'review-person-list': operation('GET patient-lists', {
    needs,
    reads: 'imports',
    seconds,
    input: { rules: rules.optional() },
    async run(input, call): Promise<ListReview | ImportedList | null> {
      requirePermission(call, 'patients.profile');
      const list = readOpenList(call.doctor);
      if (!list) return null;
      const result = readListResult(call.doctor);
      if (result) return { id: list.id, result };
      const isStillThere = () => {
        const now = readStagedHead(call.doctor);
        return now?.id === list.id && !now.isImported;
      };
      return compare.review(call.db.file, stagedListFile(call.doctor), input.rules).then(
        (review) => rawJsonAnswer<ListReview>(review),
        // It may be imported or given up meanwhile, which the windows are told.
        (error) => (isStillThere() ? Promise.reject(error) : null),
      );
    },
  }),

  /** Tells whether a list is under review, without comparing it. */
  'is-list-reviewed': operation('GET patient-lists/reviewed', {
    needs,
    reads: 'imports',
    run(_, call): boolean {
      requirePermission(call, 'patients.profile');
      const list = readStagedHead(call.doctor);
      return !!list && !list.isImported;
    },
  }),

  'import-person-list': operation('POST patient-lists/import', {
    needs,
    seconds,
    largeInput: true,
    input: {
      id: filled,
      rules,
      choices: z.record(z.string(), choice),
      emails: z.record(z.string(), shortText),
      /** Of the review. What somebody has typed in a card since is never replaced. */
      seenAt: shortText.optional(),
    },
    async run(input, call) {
      requirePermission(call, 'patients.profile');
      const { id } = openList(call.doctor, input.id);
      // The first answer got lost, perhaps before the import had ended, or a colleague was faster.
      const known = readListResult(call.doctor) ?? importing.get(id);
      if (known) return known;
      const result = importOpenList(input, call).finally(() => importing.delete(id));
      importing.set(id, result);
      return result;
    },
  }),

  /** Gives the list up, or closes its result. With an id, a list that another window has loaded meanwhile stays. */
  'discard-person-list': operation('DELETE patient-lists', {
    needs,
    input: { id: filled.optional() },
    async run({ id }, { doctor }) {
      if (!id || readStagedHead(doctor)?.id === id) await rm(stagedListFile(doctor), { force: true });
      announce('imports', null);
    },
  }),

  /** The lists that were imported here, for a workstation, where the page with all imports can't be. */
  'list-imported-lists': operation('GET patient-lists/runs', {
    needs,
    reads: 'imports',
    run: (_, { db }) =>
      listRuns(db)
        .filter(({ source }) => isSourceOfList(source))
        .map(({ key, source, startedAt, state, hasJournal }) => ({
          id: key,
          source,
          startedAt,
          state: state === 'undoing' ? ('interrupted' as const) : state,
          canUndo: state !== 'undone' && hasJournal === 1,
        })),
  }),

  'undo-person-list': operation('POST patient-lists/undo', {
    needs,
    seconds,
    input: { id: filled },
    async run({ id }, call) {
      requirePermission(call, 'patients.profile');
      const run = findRun(call.db, id);
      if (!run || !isSourceOfList(run.source)) refuse('not_found');
      await undoList(call.doctor, id);
    },
  }),
};
