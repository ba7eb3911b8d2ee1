import { asArray, parseJson } from '#shared/json.ts';
import {
  type AiRun,
  type AiRunStatus,
  type AiRunStep,
  aiRunStep,
  TASK_AI_RUN_STEPS_DAYS,
} from '#shared/tasks/ai-run.ts';
import { type Database, type DoctorData, insert, type Sql, sql } from '../../core/database.ts';

/** The journal of the AI's work: one run for each time that an executor has claimed a task. */

const now = () => new Date().toISOString();

interface Claim {
  taskUuid: string;
  instructionUuid: string | null;
  executorKind: 'api' | 'mcp';
  executorUuid: string;
  client: string | null;
  at: string;
}

/** Opens a run. One that still seems to work at the task has stopped without a word. */
export function claimAiRun(db: Database, { at, ...claim }: Claim): number {
  endAiRuns(db, claim.taskUuid, 'released', at);
  return insert(db, 'task_ai_runs', {
    task_uuid: claim.taskUuid,
    instruction_uuid: claim.instructionUuid,
    executor_kind: claim.executorKind,
    executor_uuid: claim.executorUuid,
    client: claim.client,
    started_at: at,
    status: 'running',
    tool_calls: JSON.stringify([{ name: 'claim_task', at, ok: true }]),
  });
}

/** The task is no longer in the AI's hands. */
export function endAiRuns(db: Database, taskUuid: string, status: AiRunStatus, at = now()): void {
  db.run`UPDATE task_ai_runs SET status = ${status}, finished_at = ${at}
    WHERE task_uuid = ${taskUuid} AND status = 'running'`;
}

export interface RunOutcome {
  /** Without it, the run keeps the status that its task gave it. */
  status?: AiRunStatus;
  error: string | null;
  summary: string | null;
  tokensInput: number;
  tokensOutput: number;
  costUsd: number | null;
}

export function finishAiRunById(db: Database, id: number, outcome: RunOutcome): void {
  db.run`UPDATE task_ai_runs SET
      status = coalesce(${outcome.status ?? null}, iif(status = 'running', 'failed', status)),
      finished_at = coalesce(finished_at, ${now()}), error = ${outcome.error}, summary = ${outcome.summary},
      tokens_input = ${outcome.tokensInput}, tokens_output = ${outcome.tokensOutput}, cost_usd = ${outcome.costUsd}
    WHERE id = ${id}`;
}

export const aiRunStatusOf = (db: Database, id: number): AiRunStatus | null =>
  db.value<AiRunStatus>`SELECT status FROM task_ai_runs WHERE id = ${id}` ?? null;

/** Adds what happened in a run, if it belongs to that task. */
export function appendAiRunStep(db: Database, taskUuid: string, id: number, step: AiRunStep): void {
  db.run`INSERT INTO task_ai_steps (run_id, step)
    SELECT id, ${JSON.stringify(step)} FROM task_ai_runs WHERE id = ${id} AND task_uuid = ${taskUuid}`;
}

export function appendToolCall(
  db: Database,
  taskUuid: string,
  id: number,
  call: { name: string; at: string; ok: boolean },
): void {
  db.run`UPDATE task_ai_runs
    SET tool_calls = json_insert(iif(json_valid(tool_calls), tool_calls, '[]'), '$[#]', json(${JSON.stringify(call)}))
    WHERE id = ${id} AND task_uuid = ${taskUuid}`;
}

export const countAiRunsSince = (db: Database, executorUuid: string, since: string): number =>
  db.value<number>`SELECT count(*) FROM task_ai_runs
    WHERE executor_uuid = ${executorUuid} AND started_at >= ${since}`!;

type Filter = { taskUuid: string } | { runId: number } | { executorUuid: string };

export function listAiRuns(
  { db, doctor }: DoctorData,
  filter: Filter,
  { limit = 20, withSteps = false } = {},
): AiRun[] {
  const condition: Sql =
    'taskUuid' in filter
      ? sql`run.task_uuid = ${filter.taskUuid}`
      : 'runId' in filter
        ? sql`run.id = ${filter.runId}`
        : sql`run.executor_uuid = ${filter.executorUuid}`;
  const rows = db.all<
    Omit<AiRun, 'doctorCode' | 'tools' | 'steps' | 'hasSteps'> & { toolCalls: string; stepCount: number }
  >`
    SELECT run.id, run.task_uuid AS taskUuid, run.executor_kind AS executorKind, run.executor_uuid AS executorUuid,
      run.client, run.started_at AS startedAt, run.finished_at AS finishedAt, run.status, run.error,
      run.tokens_input AS tokensInput, run.tokens_output AS tokensOutput, run.cost_usd AS costUsd,
      run.tool_calls AS toolCalls, (SELECT count(*) FROM task_ai_steps WHERE run_id = run.id) AS stepCount,
      coalesce(nullif(trim(file.title), ''), nullif(trim(task.title), ''), task.doc_name) AS taskTitle
    FROM task_ai_runs AS run LEFT JOIN tasks AS task ON task.uuid = run.task_uuid
      LEFT JOIN files AS file ON file.id = task.file_id
    WHERE ${condition} ORDER BY run.started_at DESC, run.id DESC LIMIT ${limit}`;
  return rows.map(({ toolCalls, stepCount, ...run }) => ({
    ...run,
    doctorCode: doctor,
    tools: asArray(parseJson(toolCalls)).flatMap((call) => (call as { name?: string })?.name ?? []),
    steps: withSteps ? readSteps(db, run.id) : [],
    hasSteps: stepCount > 0,
  }));
}

const readSteps = (db: Database, runId: number): AiRunStep[] =>
  db.all<{ step: string }>`SELECT step FROM task_ai_steps WHERE run_id = ${runId} ORDER BY id`.flatMap(
    ({ step }) => aiRunStep.safeParse(parseJson(step)).data ?? [],
  );

/** The steps quote the tasks, so they aren't kept for ever. */
export function trimOldAiRunSteps(db: Database): void {
  const before = new Date(Date.now() - TASK_AI_RUN_STEPS_DAYS * 86_400_000).toISOString();
  db.run`DELETE FROM task_ai_steps
    WHERE run_id IN (SELECT id FROM task_ai_runs WHERE started_at < ${before})`;
}
