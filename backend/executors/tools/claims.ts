/*
 * Remembers which tasks the executors have claimed or created, and decides from this whether a
 * caller may change a task. requireOwnTask is the gate: it reads the task afresh and compares it
 * with the memory, because a remembered claim may be outdated. Both memories live in the process
 * and are limited in size.
 */
import type { TaskDetail } from '#shared/tasks/task.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { Refusal } from '../../core/refusal.ts';
import { taskOperations } from '../../tasks/operations.ts';
import { type ToolContext, toolError } from './context.ts';

/** Which tasks the executors of this back end hold. After a restart, a claim ends by itself. */

interface Claim {
  claimedAt: string;
  runId: number;
}
const held = new Map<string, Claim>();
const LONGEST_MEMORY = 2000;
/** The tasks that an AI has made, which it may go on changing. */
const created = new Set<string>();

/**
 * The executor is part of the key, so one executor's claim gives no right to another.
 */
const keyOf = ({ executor }: Pick<ToolContext, 'executor'>, taskId: string) => `${executor} ${taskId}`;

export const heldClaimOf = (context: Pick<ToolContext, 'executor'>, taskId: string): Claim | undefined =>
  held.get(keyOf(context, taskId));

export function holdClaim(context: ToolContext, taskId: string, claim: Claim): void {
  // Deleting first moves a renewed claim to the end, as a Map keeps the order of insertion. Above
  // 2000 entries the first key, the one held longest, is dropped.
  held.delete(keyOf(context, taskId));
  held.set(keyOf(context, taskId), claim);
  if (held.size > LONGEST_MEMORY) held.delete(held.keys().next().value!);
}

export function rememberCreated(taskId: string): void {
  created.add(taskId);
  if (created.size > LONGEST_MEMORY) created.delete(created.values().next().value!);
}

export const taskIdOf = ({ doctorCode, uuid }: Pick<TaskDetail, 'doctorCode' | 'uuid'>): string =>
  `${doctorCode}.${uuid}`;

export function readTaskId(taskId: string, argument = 'task_id') {
  // Splits at the first dot only: "a.b.c" gives the code "a" and the uuid "b.c". Without a dot the
  // uuid stays empty and the id is refused.
  const [code = '', uuid = ''] = taskId.trim().split(/\.(.*)/s);
  const doctor = DoctorCode.parse(code);
  if (!doctor || !uuid)
    toolError(`${argument} must be a task_id exactly as list_ai_tasks or create_task gave it.`);
  return { doctor, uuid, taskId: `${doctor}.${uuid}` };
}

/** A task that the caller may change. */
export interface OwnTask {
  taskId: string;
  doctor: DoctorCode;
  task: TaskDetail;
  /** When it was claimed; absent for a task that the AI has made. */
  claimedAt?: string;
}

const NOT_YOURS =
  'This task is not yours: only tasks you have claimed with claim_task, or created with create_task, can be changed.';

export async function requireOwnTask(
  context: ToolContext,
  given: string,
  { argument = 'task_id', allowsDone = false } = {},
): Promise<OwnTask> {
  const { doctor, uuid, taskId } = readTaskId(given, argument);
  const task = await context.call.ask(taskOperations['get-task'], { uuid }, doctor).catch((error) => {
    if (error instanceof Refusal && error.code === 'permission_denied') toolError(NOT_YOURS);
    throw error;
  });
  const claim = heldClaimOf(context, taskId);
  const own = { taskId, doctor, task };
  if (task.doneAt)
    return allowsDone && (claim || created.has(taskId)) ? own : toolError('This task is already done.');
  if (task.assigneeAi && task.aiState === 'running') {
    // The times must agree: if the task was claimed again since, the remembered claim no longer
    // counts.
    if (claim && claim.claimedAt === task.aiClaimedAt) return { ...own, claimedAt: claim.claimedAt };
    toolError(
      `Another program (or this one before Vuzo restarted) claimed this task at ${task.aiClaimedAt ?? 'an earlier time'}: leave it. If nobody finishes it, list_ai_tasks offers it again 15 minutes after that claim.`,
    );
  }
  // Stands after the check for 'running', so a created task is left alone while someone else works
  // on it, but before the one for 'queued', so it can still be changed without a claim.
  if (created.has(taskId)) return own;
  if (task.assigneeAi && task.aiState === 'queued') toolError('Claim this task with claim_task first.');
  return toolError(NOT_YOURS);
}
