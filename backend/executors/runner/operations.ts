/*
 * Defines the calls by which people list, key, check, start and stop the executors of kind "api".
 * A call that names an executor first finds it in the task settings through requireHelper, so one
 * that was deleted is refused before its key or its work is touched. Keys go through keys.ts, work
 * through runner.ts and questions to a provider through ai.ts. Starting and stopping answer with
 * the executor's fresh state, so the caller need not ask again.
 */
import { z } from 'zod';
import type { ApiExecutor } from '#shared/tasks/settings.ts';
import {
  AiProviderError,
  checkModel,
  listModels,
  type ModelCheckResult,
  serviceKeyPattern,
} from '../../ai/ai.ts';
import { doctorCode, shortText } from '../../core/calls/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { readTaskSettings } from '../../files/files.ts';
import { taskOperations } from '../../tasks/operations.ts';
import { helperKey, saveHelperKey } from './keys.ts';
import {
  announceHelpers,
  apiExecutors,
  forgetSkipped,
  helperState,
  isBusy,
  runsToday,
  startTask,
  stopHelper,
  workThroughQueue,
} from './runner.ts';

/** The executors that the practice runs with keys of its own. Their keys never leave this computer but to the provider. */

const managing = { needs: 'tasks.ai_instructions', seconds: 60 } as const;
const byExecutor = { executor: shortText };
/**
 * Without a task, a run takes all that waits and a stop ends whatever the executor is doing.
 */
const task = z.object({ doctorCode, uuid: z.string().min(1).max(100) }).optional();

const requireHelper = (call: Call, uuid: string): ApiExecutor =>
  apiExecutors(readTaskSettings(call)).find((helper) => helper.uuid === uuid) ?? refuse('ai_helper_gone');

const shown = async (helper: ApiExecutor, call: Call) => ({ helper: await helperState(helper, call) });
/** Refuses unless the caller may see the task. */
const requireTask = ({ doctorCode, uuid }: NonNullable<z.output<typeof task>>, call: Call) =>
  call.ask(taskOperations['get-task'], { uuid }, doctorCode);

export const helperOperations = {
  'get-ai-helpers': operation('POST tasks/ai-helpers', {
    needs: 'user',
    others: true,
    reads: ['aiHelpers', 'tasks', 'settings'],
    // The caller's own call is passed on, because helperState uses it to limit the journal and the
    // title of the running task.
    run: async (_, call) => ({
      helpers: await Promise.all(
        apiExecutors(readTaskSettings(call)).map((helper) => helperState(helper, call)),
      ),
    }),
  }),

  'set-ai-helper-key': operation('POST tasks/ai-helper-key', {
    ...managing,
    others: true,
    input: { ...byExecutor, key: shortText },
    run({ executor, key: given }, call) {
      const helper = requireHelper(call, executor);
      const key = given.trim();
      // Checked before saving, so a malformed key never replaces one that works.
      if (!serviceKeyPattern.test(key)) refuse('ai_key_malformed');
      // The save merges into what is kept, so the reason of an earlier stop survives a new key.
      saveHelperKey(helper.uuid, key);
      announceHelpers();
      return shown(helper, call);
    },
  }),

  'list-ai-helper-models': operation('POST tasks/ai-helper-models', {
    ...managing,
    input: byExecutor,
    async run({ executor }, call) {
      const { uuid, provider } = requireHelper(call, executor);
      const key = helperKey(uuid) ?? refuse('ai_helper_no_key');
      // An error that did not come from the provider is reported as a network problem without its
      // text.
      const models = await listModels(provider, key).catch((error) => {
        const { problem, detail } =
          error instanceof AiProviderError ? error : { problem: 'network', detail: null };
        return refuse('ai_failed', { provider, problem, detail });
      });
      return { models };
    },
  }),

  /** The outcome is the answer, also if it is a failure. */
  'check-ai-helper': operation('POST tasks/ai-helper-check', {
    ...managing,
    input: { ...byExecutor, model: z.string().trim().max(200).optional() },
    async run({ executor, model: asked }, call): Promise<{ check: ModelCheckResult }> {
      const { uuid, provider, model: chosen } = requireHelper(call, executor);
      // An empty model counts as not given: "" falls back to the model in the settings.
      const [key, model] = [helperKey(uuid), asked || chosen];
      if (!key) return { check: { ok: false, problem: 'nokey', message: null } };
      if (!model) return { check: { ok: false, problem: 'nomodel', message: null } };
      return { check: await checkModel(provider, key, model) };
    },
  }),

  /** Starts with one task, or with all that wait at the doctors whose tasks the caller may see. */
  'run-ai-helper': operation('POST tasks/ai-helper-run', {
    needs: 'user',
    seconds: 60,
    others: true,
    input: { ...byExecutor, task },
    async run({ executor, task }, call) {
      const helper = requireHelper(call, executor);
      // These checks give the person a reason. The runner itself would only return false or empty
      // its queue.
      if (!helperKey(helper.uuid)) refuse('ai_helper_no_key');
      if (!helper.model) refuse('ai_no_model');
      // With a limit of 20, the call is refused once 20 runs are counted since local midnight.
      if (runsToday(helper.uuid) >= helper.limits.perDay) refuse('ai_day_full');
      if (!task) {
        // Only the doctors who answer matter here, not their counts.
        const { answers } = await call.ofPractice(taskOperations['count-open-tasks'], {});
        const doctors = answers.map(({ doctor }) => doctor);
        await workThroughQueue(helper, doctors);
      } else {
        // The right to see the task is checked before anything is said about the executor being
        // busy.
        const { title } = await requireTask(task, call);
        if (isBusy(helper)) refuse('ai_busy');
        const worked = { doctor: task.doctorCode, uuid: task.uuid };
        // A failed claim keeps a task out of the queue for two minutes. Asking for it by name
        // lifts that.
        forgetSkipped(worked);
        // Resolves at the claim, so the answer comes while the model still works.
        if (!(await startTask(helper, worked, title))) refuse('task_not_claimable');
      }
      return shown(helper, call);
    },
  }),

  'stop-ai-helper': operation('POST tasks/ai-helper-stop', {
    needs: 'user',
    others: true,
    input: { ...byExecutor, task },
    async run({ executor, task }, call) {
      const helper = requireHelper(call, executor);
      if (task) await requireTask(task, call);
      // Waits up to ten seconds for the run to end, and does nothing if the executor is at another
      // task.
      await stopHelper(helper, task && { doctor: task.doctorCode, uuid: task.uuid });
      return shown(requireHelper(call, executor), call);
    },
  }),
};
