import { z } from 'zod';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { readTaskSettings } from '../../files/files.ts';
import { liveTaskRow, type TaskRow } from '../store/rows.ts';

/** Returns the task. An AI executor reaches only what its instructions give to it, and what an AI has made. */
export function requireTask(call: Call, uuid: string): TaskRow {
  const task = liveTaskRow(call.db, uuid) ?? refuse('task_gone');
  if (call.executor && task.source !== 'ai' && !isGivenTo(call.executor, task, readTaskSettings(call)))
    refuse('permission_denied');
  return task;
}

export const isGivenTo = (executor: string, task: TaskRow, settings: PracticeTaskSettings): boolean =>
  task.assignee_ai === 1 && executorOf(settings, task.instruction_uuid) === executor;

/** The executor that works under an instruction. */
export const executorOf = (
  { instructions }: Pick<PracticeTaskSettings, 'instructions'>,
  instructionUuid: string | null,
): string => instructions.find(({ uuid }) => uuid === instructionUuid)?.executorUuid ?? MAIN_EXECUTOR;

export const instructionsOfExecutor = (settings: PracticeTaskSettings, executor: string): string[] =>
  settings.instructions
    .map(({ uuid }) => uuid)
    .filter((instruction) => executorOf(settings, instruction) === executor);

/** When the AI took the task. It has lost it if that has changed. */
export const claimedAt = z.string().max(40).optional();

/** An executor's work counts only while it holds the task. */
export function requireClaim({ executor }: Pick<Call, 'executor'>, task: TaskRow, claimedAt?: string): void {
  if (!executor || !claimedAt) return;
  const isHeld =
    !task.done_at && task.assignee_ai && task.ai_state === 'running' && task.ai_claimed_at === claimedAt;
  if (!isHeld) refuse('task_not_claimable', { reason: 'running', claimedAt: task.ai_claimed_at });
}
