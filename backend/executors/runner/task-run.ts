/*
 * Takes one task for an executor, lets its model work on it with the runner's tools, and settles
 * how the run ends. claim() has to succeed before work(), because the private methods rely on the
 * claim's time and run id. work() turns the end of the conversation, or whatever it throws, into
 * an Outcome; #finish then requeues the task, hands it back or leaves it, and closes the run.
 * Whether the task is still held is read from the database, since the model's own tool calls can
 * change that. stop() and the time limit share one abort signal, whose reason tells them apart.
 */
import { providerProblem } from '#shared/ai/problems.ts';
import { PROVIDER_LABEL } from '#shared/ai/providers.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { TASK_AI_RUN_STOPPED } from '#shared/tasks/ai-run.ts';
import type { ApiExecutor } from '#shared/tasks/settings.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import {
  type AiImage,
  AiProviderError,
  type AiToolCall,
  type AiToolOutput,
  converse,
  costOf,
  imagesInToolResults,
  modelTakesImages,
  specOf,
  usageOfAnswer,
} from '../../ai/ai.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { taskOperations } from '../../tasks/operations.ts';
import {
  aiRunStatusOf,
  appendAiRunStep,
  attachmentOperations,
  finishAiRunById,
  type RunOutcome,
} from '../../tasks/tasks.ts';
import { aiHelperInstructions, aiHelperTaskMessage, stopComments } from '../prompts.ts';
import { heldClaimOf } from '../tools/claims.ts';
import type { ToolContext } from '../tools/context.ts';
import { executeTool, toolsFor } from '../tools/tools.ts';

const tools = toolsFor('runner');
const LONGEST_SUMMARY = 1500;
const LONGEST_DETAIL = 500;

export interface WorkedTask {
  doctor: DoctorCode;
  uuid: string;
}

/**
 * The error is 'steps', 'minutes' or 'answer', or it starts with 'provider:', followed by the
 * problem, a colon and a detail. #finish looks for that prefix when it decides whether the task
 * may be queued again.
 */
export type Outcome = { kind: 'finished' | 'released' | 'stopped' } | { kind: 'failed'; error: string };

/** A limit of the executor, or a model that gives up. */
class Stopped extends Error {
  constructor(readonly code: 'steps' | 'minutes' | 'answer') {
    super(code);
  }
}

/** One task in the hands of an executor that runs here: the claim, the conversation with its model, and the end. */
export class TaskRun {
  readonly startedAt = new Date().toISOString();
  /**
   * An abort signal keeps its first reason. If the time runs out and the application closes
   * afterwards, the reason stays 'minutes' and the run is treated as out of time.
   */
  readonly #abort = new AbortController();
  #context: ToolContext;
  /**
   * Undefined until claim() succeeds. claimedAt goes with the changes to the task, and runId
   * addresses the run in the journal.
   */
  #claim: { claimedAt: string; runId: number } | undefined;
  #usage = { input: 0, output: 0 };
  #lastText: string | null = null;
  #steps = 0;
  /**
   * Set by the first write tool that succeeds and never reset: from then on, a provider failure no
   * longer puts the task back in the queue.
   */
  #hasChanged = false;

  constructor(
    readonly executor: ApiExecutor,
    readonly key: string,
    readonly task: WorkedTask,
    public title: string,
    readonly call: Call,
  ) {
    const client = `${PROVIDER_LABEL[executor.provider]} ${executor.model}`;
    this.#context = { executor: executor.uuid, client, call };
  }

  /** A person wants it to end, or the application closes. */
  stop(why: 'person' | 'closing'): void {
    this.#abort.abort(why);
  }

  /** Takes the task. Returns what the model is told about it, or null if somebody else has it. */
  async claim(onClaimed: () => void): Promise<AiToolOutput | null> {
    const taskId = `${this.task.doctor}.${this.task.uuid}`;
    const call = callOf('claim_task', { task_id: taskId });
    // onClaimed goes into a copy of the context for this call, so the model's later tool calls
    // don't carry it.
    const claimed = await executeTool(tools, call, { ...this.#context, onClaimed });
    // The claim comes from the memory in claims.ts, not from the tool's answer. Both are needed to
    // go on: an answer without an error and a remembered claim.
    this.#claim = heldClaimOf(this.#context, taskId);
    if (claimed.isError || !this.#claim) return null;
    // The run id is known only after the claim, so the context is completed here, before the
    // model's first tool call gets it.
    this.#context = { ...this.#context, run: { ...this.task, runId: this.#claim.runId } };
    const { title } = asObject(parseJson(claimed.text));
    if (typeof title === 'string') this.title = title;
    return claimed;
  }

  /** Lets the model work until the task has left its hands, or a limit is reached. */
  async work(claimed: AiToolOutput): Promise<Outcome> {
    const { minutes } = this.executor.limits;
    // The limit is in minutes: 10 become 600,000 ms.
    const timer = setTimeout(() => this.#abort.abort('minutes'), minutes * 60_000);
    let outcome: Outcome;
    try {
      this.#noteStart(claimed);
      await this.#converse(claimed);
      // A conversation can end while the task is still held, when the model answers without
      // finishing it or passing it on. That is the failure 'answer'; otherwise the journal tells
      // what became of the task.
      outcome = this.#isHeld() ? { kind: 'failed', error: 'answer' } : this.#journalOutcome();
    } catch (error) {
      outcome = this.#outcomeOf(error);
    } finally {
      // Cleared before #finish, so the limit covers the model's work and can't abort the signal
      // while the end is being settled.
      clearTimeout(timer);
    }
    return this.#finish(outcome);
  }

  async #converse(claimed: AiToolOutput): Promise<void> {
    const { executor, key } = this;
    const { provider, model } = executor;
    // If this question fails, the model counts as one that takes no images, and the run goes on
    // with text alone.
    const takesImages = await modelTakesImages(provider, key, model).catch(() => false);
    // A model may accept pictures in the first message while its provider takes none in tool
    // results. Then the claimed document's pictures are sent, and later ones are replaced by a
    // sentence.
    const answersWithImages = takesImages && imagesInToolResults(provider);
    const first = takesImages ? claimed : withoutImages(claimed);
    await converse({
      ...{ provider, key, model, system: aiHelperInstructions, signal: this.#abort.signal },
      messages: [
        { role: 'user', parts: [{ type: 'text', text: aiHelperTaskMessage(first.text) }, ...first.images] },
      ],
      tools: tools.map(specOf),
      run: async (call) => {
        // Counts tool calls, not turns. With a limit of 20, calls 1 to 20 are carried out and the
        // 21st throws before its tool is started.
        if (++this.#steps > executor.limits.steps) throw new Stopped('steps');
        const output = await executeTool(tools, call, this.#context);
        // Every hint other than 'read' counts as a write. A write that failed doesn't count as a
        // change.
        const isWrite = tools.some(({ name, hints }) => name === call.name && hints !== 'read');
        if (isWrite && !output.isError) this.#hasChanged = true;
        return answersWithImages ? output : withoutImages(output);
      },
      isOver: () => !this.#isHeld(),
      // Also an answer that can't be used has its price.
      trace: ({ response }) => {
        const { input = 0, output = 0 } = usageOfAnswer(provider, response) ?? {};
        this.#usage.input += input;
        this.#usage.output += output;
      },
      onTurn: ({ text, calls, tokensIn, tokensOut }, { at, ms }) => {
        // A turn may hold tool calls without text. The last text before it is then kept, because
        // it becomes the run's summary.
        this.#lastText = text ?? this.#lastText;
        const names = calls.map(({ name }) => name);
        this.#note({ kind: 'turn', at, ms, text: cut(text), tokensIn, tokensOut, tools: names });
      },
    });
  }

  #outcomeOf(error: unknown): Outcome {
    // The signal is checked before the error: an aborted conversation also ends in an error, which
    // would otherwise pass for an unexpected one.
    const { aborted, reason } = this.#abort.signal;
    if (aborted) return reason === 'minutes' ? { kind: 'failed', error: 'minutes' } : { kind: 'stopped' };
    if (error instanceof Stopped) return { kind: 'failed', error: error.code };
    if (error instanceof AiProviderError) {
      const detail = (error.detail ?? '').slice(0, LONGEST_DETAIL);
      return { kind: 'failed', error: `provider:${error.problem}:${detail}` };
    }
    console.error('[ai helpers] work failed:', (error as Error).name);
    // Same form as above, with the problem 'provider' and no detail, so #finish treats an
    // unexpected error like a failure of the provider.
    return { kind: 'failed', error: 'provider:provider:' };
  }

  /** Gives the task back unless it is in other hands already, and closes the run in the journal. */
  async #finish(reached: Outcome): Promise<Outcome> {
    // The state of the task outranks the way the conversation ended. If the time runs out just
    // after a tool has finished the task, 'minutes' is dropped, the journal's 'finished' is used
    // and nothing is handed back.
    const isOver = reached.kind === 'finished' || reached.kind === 'released' || !this.#isHeld();
    const outcome = isOver ? this.#journalOutcome() : reached;
    const error =
      outcome.kind === 'failed' ? outcome.error : outcome.kind === 'stopped' ? TASK_AI_RUN_STOPPED : null;
    try {
      // The AI goes on with it when the application is open again.
      if (this.#abort.signal.reason === 'closing') await this.#change({ kind: 'ai-state', state: 'queued' });
      else if (outcome.kind === 'stopped') await this.#change({ kind: 'assignee', assignee: null });
      // Nothing has happened to the task yet, so it can simply be tried again.
      else if (error?.startsWith('provider:') && !this.#hasChanged)
        await this.#change({ kind: 'ai-state', state: 'queued' });
      else if (error) await this.#handBack(error);
    } catch (failure) {
      console.error('[ai helpers] task not given back:', (failure as { code?: string }).code ?? failure);
    }
    const { provider, model } = this.executor;
    const { input, output } = this.#usage;
    const costUsd = costOf(provider, model, input, output);
    const summary = cut(this.#lastText);
    // Stays undefined for a finished or released task: this run then has no status of its own to
    // report.
    const status: RunOutcome['status'] =
      outcome.kind === 'failed' ? 'failed' : outcome.kind === 'stopped' ? 'released' : undefined;
    const runId = this.#claim!.runId;
    finishAiRunById(this.#db, runId, {
      status,
      error,
      summary,
      tokensInput: input,
      tokensOutput: output,
      costUsd,
    });
    // The end step shows the status that the journal holds after closing, which may differ from
    // the one passed in. 'failed' is the last resort if neither is known.
    const kept = aiRunStatusOf(this.#db, runId) ?? status ?? 'failed';
    const at = new Date().toISOString();
    this.#note({
      kind: 'end',
      at,
      status: kept,
      error,
      summary,
      tokensIn: input,
      tokensOut: output,
      costUsd,
    });
    // Comes after the journal entries, so whoever reads the task again on this event finds the
    // run's end there.
    announce('tasks', this.task.doctor, { uuid: this.task.uuid });
    return outcome;
  }

  async #handBack(error: string): Promise<void> {
    const { steps, minutes } = this.executor.limits;
    const { language } = this.call;
    const problem = providerProblem(error, language);
    // A provider's problem is worded first. Of the other errors, 'steps' and 'minutes' name the
    // executor's limit, and whatever is left gets the comment for 'answer'.
    const text = problem
      ? stopComments.provider[language](problem)
      : error === 'steps'
        ? stopComments.steps[language](steps)
        : error === 'minutes'
          ? stopComments.minutes[language](minutes)
          : stopComments.answer[language]();
    // The comment comes first: afterwards the task is no longer the AI's.
    await this.call.ask(
      attachmentOperations['comment-task'],
      { uuid: this.task.uuid, text, claimedAt: this.#claim!.claimedAt },
      this.task.doctor,
    );
    await this.#change({ kind: 'assignee', assignee: null });
  }

  #change(change: TaskChangeInput): Promise<unknown> {
    const { uuid, doctor } = this.task;
    const { claimedAt } = this.#claim!;
    return this.call.ask(taskOperations['update-task'], { uuid, changes: [change], claimedAt }, doctor);
  }

  get #db() {
    return databaseOf(this.task.doctor);
  }

  /**
   * The claim time has to match as well: a task that was released and claimed again is also
   * 'running', but no longer in this run's hands.
   */
  #isHeld(): boolean {
    return (
      this.#db
        .value`SELECT 1 FROM tasks WHERE uuid = ${this.task.uuid} AND deleted_at IS NULL AND done_at IS NULL
        AND assignee_ai = 1 AND ai_state = 'running' AND ai_claimed_at = ${this.#claim!.claimedAt}` === 1
    );
  }

  /**
   * Every status but 'released', even a missing one, reads as finished. So it is meaningful only
   * once the task is no longer held.
   */
  #journalOutcome = (): Outcome => ({
    kind: aiRunStatusOf(this.#db, this.#claim!.runId) === 'released' ? 'released' : 'finished',
  });

  #noteStart(claimed: AiToolOutput): void {
    const { instruction, title, patient, document } = asObject(parseJson(claimed.text));
    // The names that exist are cut to 200 characters each and joined: a title and a document
    // without a patient give "title · document". With no name at all, the step gets null.
    const names = [title, asObject(patient).name, asObject(document).name];
    const { provider, model } = this.executor;
    this.#note({
      ...{ kind: 'start', at: this.startedAt, model: `${PROVIDER_LABEL[provider]} · ${model}` },
      instruction: cut((asObject(instruction).text as string | undefined) ?? null, 2000),
      task: names.flatMap((name) => (name ? String(name).slice(0, 200) : [])).join(' · ') || null,
    });
  }

  #note(step: Parameters<typeof appendAiRunStep>[3]): void {
    appendAiRunStep(this.#db, this.task.uuid, this.#claim!.runId, step);
  }
}

const cut = (text: string | null, longest = LONGEST_SUMMARY) => text?.slice(0, longest) ?? null;

const callOf = (name: string, args: Record<string, unknown>): AiToolCall => ({
  ...{ id: name, name, args, rawArgs: JSON.stringify(args), badArgs: false },
});

/**
 * The added sentence lets the model know that pictures exist which it can't see. An output without
 * images is returned as it is.
 */
const withoutImages = (output: AiToolOutput): AiToolOutput & { images: AiImage[] } =>
  output.images.length
    ? { ...output, images: [], text: `${output.text}\n(The pictures of this answer are not given to you.)` }
    : output;
