/*
 * Picks the tools for a host, runs a call and notes it in the journal of the run it belongs to.
 * `executeTool` asks `runOf` before and after the call, and passes the step on only if there is a
 * run afterwards. The output goes back to the caller whether or not the note succeeds.
 */
import {
  type AiTool,
  type AiToolCall,
  type AiToolOutput,
  callTool,
  failed,
  type ToolHost,
} from '../../ai/ai.ts';
import { aiOperations } from '../../tasks/tasks.ts';
import { heldClaimOf, readTaskId } from './claims.ts';
import { sentenceOf, type TaskRun, type ToolContext } from './context.ts';
import { createTaskTool } from './create-task.ts';
import { fileUrlOf, recordTools, runOfFile } from './record-tools.ts';
import { taskTools } from './task-tools.ts';
import { toolStepOf } from './tool-step.ts';

const all: readonly AiTool<ToolContext>[] = [...taskTools, createTaskTool, ...recordTools];

/** The tools that the runner's models or outside programs get. */
export const toolsFor = (host: ToolHost): AiTool<ToolContext>[] =>
  all.filter(({ offered }) => offered.includes(host));

/** Runs a call and keeps it in the journal of the task that it belongs to. It never throws. */
export async function executeTool(
  tools: readonly AiTool<ToolContext>[],
  call: AiToolCall,
  context: ToolContext,
): Promise<AiToolOutput> {
  const started = Date.now();
  // A call that takes a claim finds its run only afterwards, so `isCall` is false for it. For a
  // later call under the same claim both lookups give the same `runId`, and it is true.
  const runBefore = runOf(call, context);
  const output = await callTool(tools, call, context).catch((error) => ({
    callId: call.id,
    name: call.name,
    images: [],
    ...failed(sentenceOf(error)),
    isError: true,
  }));
  const run = runOf(call, context);
  if (run) {
    const step = toolStepOf(call, output, { at: new Date(started).toISOString(), ms: Date.now() - started });
    // The claim itself stands in the journal already.
    const isCall = run.runId === runBefore?.runId;
    await context.call
      .ask(aiOperations['note-ai-step'], { uuid: run.uuid, runId: run.runId, step, isCall }, run.doctor)
      .catch((error) => console.error('[ai] a step is missing in the journal:', error.code ?? error.name));
  }
  return output;
}

/**
 * The context's own run comes first, then the file's, then the claim held on the task named in the
 * arguments. An id that can't be read counts as no run, so the call simply isn't noted.
 */
function runOf({ args }: AiToolCall, context: ToolContext): TaskRun | undefined {
  if (context.run) return context.run;
  if (args.fileId !== undefined) return runOfFile(context.executor, fileUrlOf(args as { fileId: number }));
  const given = args.task_id ?? args.from_task_id;
  if (typeof given !== 'string') return undefined;
  try {
    const { doctor, uuid, taskId } = readTaskId(given);
    const claim = heldClaimOf(context, taskId);
    return claim && { doctor, uuid, runId: claim.runId };
  } catch {
    return undefined;
  }
}
