import type { AiProvider } from '#shared/ai/providers.ts';
import { aiTurn } from './models.ts';
import type { AiMessage, AiToolCall, AiToolOutput, AiTurnRequest, AiTurnResult } from './turn.ts';

export interface Conversation extends Omit<AiTurnRequest, 'force'> {
  provider: AiProvider;
  /** The tool that the model must call in a turn, counted from 0. If it doesn't, it is asked once more. */
  force?(turn: number): string | undefined;
  /** Answers one of the model's calls. What it throws ends the conversation. */
  run(call: AiToolCall, signal?: AbortSignal): Promise<AiToolOutput>;
  /** Receives each answer before its calls run. */
  onTurn?(answer: AiTurnResult, time: { at: string; ms: number }): void | Promise<void>;
  /** Asked after each answer and after its calls have run. */
  isOver?(answer: AiTurnResult): boolean | Promise<boolean>;
  /** What a model is told that answers without a call. By default such an answer ends the conversation. */
  nudge?: string;
}

/**
 * Talks with a model and runs its calls until the conversation is over, or the model answers without the call that it
 * was asked for. Returns the last answer, and throws like `aiTurn`.
 */
export async function converse(conversation: Conversation): Promise<AiTurnResult> {
  const { provider, messages: given, force, run, onTurn, isOver, nudge, ...request } = conversation;
  const messages: AiMessage[] = [...given];
  let wasReminded = false;
  for (let turn = 0; ; turn++) {
    const forced = force?.(turn);
    const started = Date.now();
    const answer = await aiTurn(provider, { ...request, messages, force: forced });
    await onTurn?.(answer, { at: new Date(started).toISOString(), ms: Date.now() - started });
    if (await isOver?.(answer)) return answer;

    const { text, calls, native } = answer;
    const isMissing = forced !== undefined && !calls.some(({ name }) => name === forced);
    const reminder = isMissing ? `Answer by calling ${forced}.` : nudge;
    if (isMissing ? wasReminded : !calls.length && !reminder) return answer;
    wasReminded = isMissing;
    messages.push({ role: 'assistant', text, calls, native });
    if (calls.length) {
      const outputs: AiToolOutput[] = [];
      for (const call of calls) {
        request.signal?.throwIfAborted();
        outputs.push(isMissing ? refusedCall(call, reminder!) : await run(call, request.signal));
      }
      messages.push({ role: 'tools', outputs });
      if (await isOver?.(answer)) return answer;
    } else messages.push({ role: 'user', parts: [{ type: 'text', text: reminder! }] });
  }
}

const refusedCall = ({ id, name }: AiToolCall, text: string): AiToolOutput => ({
  callId: id,
  name,
  text,
  isError: true,
  images: [],
});
