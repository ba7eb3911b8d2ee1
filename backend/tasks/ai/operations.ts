/*
 * Defines the calls with which an executor works through tasks: list what waits, claim one, read
 * its documents, look up patients, and write steps into a journal that the last call reads back. A
 * claim comes before journal entries, because it returns the run id that they must name. Claiming
 * and listing both take the executor's rights from the task settings, and the two helpers at the
 * end decide whether a claim is possible and how much of a step is kept.
 */
import { z } from 'zod';
import { parseDateInput } from '#shared/dates.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { compactMatricule } from '#shared/patients/matricule.ts';
import { type AiRunStep, aiRunStep } from '#shared/tasks/ai-run.ts';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { AI_CLAIM_STALE_MS } from '#shared/tasks/task.ts';
import { type DocumentContent, readDocumentForAi } from '../../ai/ai.ts';
import { rowId, shortText, whole } from '../../core/calls/fields.ts';
import { sql } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { readTaskSettings } from '../../files/files.ts';
import { findPatientsByBirthDate, prepareSearch, searchPatientCards } from '../../patients/patients.ts';
import { authorOf } from '../people.ts';
import { appendAiRunStep, appendToolCall, claimAiRun, listAiRuns } from '../store/ai-runs.ts';
import { changeTasks, taskTime } from '../store/change-tasks.ts';
import { listShownDocuments } from '../store/documents.ts';
import { isWaitingForAi } from '../store/listings.ts';
import { filedPages, isOpen, liveTaskRow, readTask, readTasks, type TaskRow } from '../store/rows.ts';
import { readerOf } from '../task-reader.ts';
import { instructionsOfExecutor, isGivenTo, requireTask } from './access.ts';

/**
 * Shared by the operations here except the one that reads documents, which asks for
 * 'patients.profile' instead.
 */
const needs = 'user';
/**
 * Compared with the length of the step's JSON text, so it counts string units and not bytes. A
 * step of exactly this length is still kept whole.
 */
const LONGEST_STEP = 200_000;

export const aiOperations = {
  /** The tasks that wait for the executor who asks, the oldest first, and how many there are. */
  'list-waiting-ai-tasks': operation('POST tasks/ai-queue', {
    needs,
    executors: true,
    input: { limit: whole.default(200).transform((limit) => Math.min(Math.max(limit, 1), 200)) },
    // The limit arrives already clamped: 500 becomes 200, and a call without one gets 200.
    run({ limit }, call) {
      const now = taskTime();
      // A call without an executor is answered as if the main one had asked, whereas claiming a
      // task refuses such a call.
      const instructions = instructionsOfExecutor(readTaskSettings(call), call.executor ?? MAIN_EXECUTOR);
      // One condition serves both the list and the count, so they can't disagree. A task without
      // show_at compares as the empty string, which sorts before every time, and so isn't held
      // back.
      const isWaiting = sql`${isOpen} AND ${isWaitingForAi(now)} AND coalesce(tasks.show_at, '') <= ${now}
        AND tasks.instruction_uuid IN ${sql.list(instructions)}`;
      // The count ignores the limit: with 250 tasks waiting and a limit of 200, the caller gets
      // 200 tasks and learns of 250.
      return {
        tasks: readTasks(
          readerOf(call),
          sql`WHERE ${isWaiting} ORDER BY tasks.created_at, tasks.id LIMIT ${limit}`,
        ),
        waiting: call.db.value<number>`SELECT count(*) FROM tasks WHERE ${isWaiting}`!,
      };
    },
  }),

  /** Takes a task for the executor who asks. Nobody else gets it for a quarter of an hour. */
  'claim-task': operation('POST tasks/claim', {
    needs,
    executors: true,
    input: { uuid: shortText, client: z.string().trim().max(200).nullish() },
    run({ uuid, client }, call) {
      const executorUuid = call.executor ?? refuse('permission_denied');
      const settings = readTaskSettings(call);
      const task = liveTaskRow(call.db, uuid) ?? refuse('task_gone');
      const reason = whyNotClaimable(task, isGivenTo(executorUuid, task, settings));
      // The time of the present claim goes along, so that the caller can tell since when the task
      // has been taken.
      if (reason) refuse('task_not_claimable', { reason, claimedAt: task.ai_claimed_at });
      const at = taskTime();
      return changeTasks(call, authorOf(call), (changes) => {
        changes.requireSettled(task);
        // Writing the claim time starts the period after which whyNotClaimable treats the run as
        // stale. Without it, the running task would count as stale at once.
        changes.update(task, { ai_state: 'running', ai_claimed_at: at });
        // The run gets the same moment as the task's claim. An executor that the settings don't
        // list is recorded as 'mcp', and a client name that is blank after trimming as null.
        const runId = claimAiRun(call.db, {
          taskUuid: uuid,
          instructionUuid: task.instruction_uuid,
          executorKind: settings.executors.find((each) => each.uuid === executorUuid)?.kind ?? 'mcp',
          executorUuid,
          client: client || null,
          at,
        });
        return { task: readTask(readerOf(call), uuid)!, runId };
      });
    },
  }),

  /**
   * The document of a task as a model reads it, with the pictures of the given pages, and the other results of the same
   * request.
   */
  'read-task-document': operation('POST tasks/ai-document', {
    needs: 'patients.profile',
    executors: true,
    seconds: 90,
    input: { uuid: shortText, pages: z.array(z.number().int().min(1)).max(10).default([]) },
    async run({ uuid, pages }, call): Promise<null | (DocumentContent & { further: DocumentContent[] })> {
      const task = requireTask(call, uuid);
      if (task.file_id === null) return null;
      // Page pictures and the skipping of filed pages apply to this main document only; the
      // further ones below are read without either.
      const content = await readDocumentForAi(call, task.file_id, {
        prefersValues: true,
        pictures: pages,
        skip: filedPages(task),
      });
      const further: DocumentContent[] = [];
      // The first shown document is left out, because the content read above stands for it. The
      // others are read one after another, which keeps their order.
      for (const { id } of listShownDocuments(call.db, task).slice(1))
        further.push(await readDocumentForAi(call, id, { prefersValues: true }));
      return { ...content, further };
    },
  }),

  /** The patients whom an AI looks for, by matricule, name or birth date. */
  'find-patients-for-ai': operation('POST tasks/ai-patients', {
    needs,
    executors: true,
    input: { query: shortText },
    async run({ query }, { db }) {
      await prepareSearch(db);
      const number = compactMatricule(query);
      const day = parseDateInput(query);
      // A query that parses as a date is searched by birth date alone; everything else goes to the
      // card search.
      const found = day ? findPatientsByBirthDate(db, day) : searchPatientCards(db, query, 20);
      // A full 13-digit number must match exactly, so similar cards drop out. For a name or a date
      // the filter lets every card through. The cut to 20 matters for birth dates, whose search
      // takes no limit.
      return found
        .filter(({ matricule }) => !/^\d{13}$/.test(number) || String(matricule) === number)
        .slice(0, 20)
        .map((card) => ({
          id: card.id,
          name: [card.surname, card.name].filter(Boolean).join(' '),
          maidenName: card.maiden_name || null,
          birthDate: shownIdentity(card).birth_date,
          matricule: String(card.matricule),
        }));
    },
  }),

  /** Adds to the journal what an executor has done. */
  'note-ai-step': operation('POST tasks/ai-run', {
    needs,
    executors: true,
    largeInput: true,
    input: { uuid: shortText, runId: rowId, step: aiRunStep, isCall: z.boolean().default(false) },
    run({ uuid, runId, step, isCall }, call) {
      if (!call.executor) refuse('permission_denied');
      // The call is recorded from the step as it came, before shortening. The flag has no effect
      // on steps of another kind.
      if (isCall && step.kind === 'tool')
        appendToolCall(call.db, uuid, runId, { name: step.name, at: step.at, ok: step.ok });
      const kept = shortened(step);
      if (kept) appendAiRunStep(call.db, uuid, runId, kept);
    },
  }),

  /** The runs of a task with all their steps, or one run; without the steps, the newest runs of an executor. */
  'list-ai-runs': operation('POST tasks/ai-runs', {
    needs,
    reads: 'tasks',
    input: { uuid: shortText.optional(), runId: rowId.optional(), executor: shortText.optional() },
    run({ uuid, runId, executor }, call) {
      // An executor takes precedence over the other two fields, and a run id over a task. With
      // none of the three, the call is refused.
      if (executor) return { runs: listAiRuns(call, { executorUuid: executor }, { limit: 10 }) };
      const filter = runId
        ? { runId }
        : uuid
          ? { taskUuid: uuid }
          : refuse('invalid_input', { field: 'uuid' });
      const runs = listAiRuns(call, filter, { limit: 10, withSteps: true });
      // The steps quote records.
      return { runs: readerOf(call).mayReadRecords ? runs : runs.map((run) => ({ ...run, steps: [] })) };
    },
  }),
};

type Reason = 'done' | 'scheduled' | 'running' | 'executor' | 'not_ai';

/**
 * Null means that the task can be claimed. The first reason that applies wins, so a finished task
 * of another executor reports 'done' and not 'executor'.
 */
function whyNotClaimable(task: TaskRow, isOwn: boolean): Reason | null {
  if (task.done_at) return 'done';
  if (!task.assignee_ai) return 'not_ai';
  if (task.show_at && task.show_at > taskTime()) return 'scheduled';
  if (!isOwn) return 'executor';
  // A missing claim time becomes the empty string and counts as stale. With a limit of 15 minutes,
  // a run claimed at 10:00 still blocks at 10:14 and can be taken over at 10:16.
  const isStale = (task.ai_claimed_at ?? '') < taskTime(new Date(Date.now() - AI_CLAIM_STALE_MS));
  return task.ai_state === 'queued' || (task.ai_state === 'running' && isStale) ? null : 'running';
}

/** A step that is too long loses its texts, so that the journal still names the tool. */
function shortened(step: AiRunStep): AiRunStep | null {
  if (JSON.stringify(step).length <= LONGEST_STEP) return step;
  // Name, time and outcome of a tool step survive. An overlong step of another kind gives null,
  // and the caller then appends nothing.
  return step.kind === 'tool' ? { ...step, args: {}, result: '', read: null, images: [] } : null;
}
