import type { FillRequest } from '#shared/ai/dictation.ts';
import type { FillAnswer } from '#shared/ai/fill.ts';
import type { AiProvider } from '#shared/ai/providers.ts';
import { AiProviderError, type AiToolCall, callTool, converse, type LogRecord, specOf } from '../../ai/ai.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { normaliseFillAnswer } from './answer.ts';
import { FILL_TOOL, fillTool } from './fill-tool.ts';
import { analysisOf, labCatalogueLines } from './lab-tests.ts';
import { fillSystemText, fillUserMessage } from './prompts.ts';
import { readRecord } from './read-record.ts';

interface FillContext {
  provider: AiProvider;
  key: string;
  model: string;
  /** The model may read the patients' records. */
  recordAccess: boolean;
  /** Of `stoppable`. */
  stopped: AbortSignal;
  /** Fires when the fill has taken too long. */
  timeout: AbortSignal;
  log: LogRecord;
}

/** The screens wait a little longer. */
export const LONGEST_FILL_MS = 120_000;
/** How often a model may read in the record before it must answer. */
const FREE_TURNS = 3;

const running = new Map<string, AbortController>();
const runKey = ({ doctor }: Pick<Call, 'doctor'>, fillId: string) => `${doctor}/${fillId}`;

export const stopFill = (call: Pick<Call, 'doctor'>, fillId: string): void =>
  running.get(runKey(call, fillId))?.abort();

/**
 * Runs a fill with a signal that fires when it is stopped, its window is gone, or a second fill with the same id has
 * begun.
 */
export async function stoppable<Answer>(
  call: Call,
  fillId: string,
  run: (stopped: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  stopFill(call, fillId);
  const stop = new AbortController();
  running.set(runKey(call, fillId), stop);
  try {
    return await run(AbortSignal.any([stop.signal, call.signal]));
  } finally {
    if (running.get(runKey(call, fillId)) === stop) running.delete(runKey(call, fillId));
  }
}

/** Lets a model fill a block. */
export async function runDictationFill(
  call: Call,
  request: FillRequest,
  { provider, key, model, recordAccess, stopped, timeout, log }: FillContext,
): Promise<FillAnswer> {
  const { slot } = request;
  let filled: AiToolCall | undefined;
  try {
    const last = await converse({
      provider,
      key,
      model,
      system: fillSystemText({ ...request, canRead: recordAccess }),
      messages: [
        { role: 'user', parts: [{ type: 'text', text: fillUserMessage(request, labCatalogueLines) }] },
      ],
      tools: [fillTool(slot), ...(recordAccess ? [specOf(readRecord)] : [])],
      force: (turn) => (recordAccess && turn < FREE_TURNS ? undefined : FILL_TOOL),
      nudge: `Answer by calling ${FILL_TOOL}.`,
      // The answer ends the fill, whatever else the model wanted to read.
      onTurn: ({ calls }) => {
        filled = calls.find(({ name }) => name === FILL_TOOL);
      },
      isOver: () => filled !== undefined,
      async run(asked) {
        const output = await callTool([readRecord], asked, { call, request });
        log.read(asked.name, asked.args, output.text, output.isError);
        return output;
      },
      signal: AbortSignal.any([stopped, timeout]),
      trace: log.trace,
    });
    if (!filled) throw new AiProviderError('answer', last.text?.slice(0, 300) ?? null);
    if (filled.badArgs) throw new AiProviderError('answer');
    const answer = normaliseFillAnswer(slot, filled.args, (code) => analysisOf(call.db, code));
    log.finish({ status: 'ok', answer });
    return answer;
  } catch (error) {
    if (stopped.aborted) {
      log.finish({ status: 'stopped' });
      return refuse('fill_stopped');
    }
    if (!(error instanceof AiProviderError) && !timeout.aborted)
      console.error('[ai dictation] fill failed:', (error as Error).message);
    const { problem, detail } =
      error instanceof AiProviderError ? error : { problem: 'network' as const, detail: null };
    const isLate = timeout.aborted && problem === 'network';
    log.finish(isLate ? { status: 'timeout' } : { status: 'error', error: detail ?? problem });
    return refuse('ai_failed', { provider, problem, detail });
  }
}
