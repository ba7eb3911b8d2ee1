/*
 * Tells whether a provider, key and model work by asking for one tool call through `converse`. The
 * predicate `isReady` both ends the conversation and decides the result, and what is thrown
 * becomes a result with a problem.
 */
import type { AiProvider } from '#shared/ai/providers.ts';
import { converse } from './converse.ts';
import { withoutKey } from './exchange.ts';
import { AiProviderError, type AiTrace, type AiTurnResult, type ModelCheckResult } from './turn.ts';

/** Tries a key and a model with a small call. It never throws. */
export async function checkModel(
  provider: AiProvider,
  key: string,
  model: string,
  trace?: (exchange: AiTrace) => void,
): Promise<ModelCheckResult> {
  try {
    const answer = await converse({
      provider,
      key,
      model,
      system: 'This is a connection check of Vuzo.',
      messages: [{ role: 'user', parts: [{ type: 'text', text: 'Call the tool ok with the word ready.' }] }],
      tools: [ok],
      force: () => ok.name,
      isOver: isReady,
      // Not reached: a call of `ok` ends the conversation before calls run, and other calls are
      // refused because `ok` is forced in each turn.
      run: () => Promise.reject(new Error('a check runs no call')),
      signal: AbortSignal.timeout(30_000),
      trace,
    });
    // The model is reminded once, so two answers without `ok` give the problem `tools`.
    if (isReady(answer)) return { ok: true };
    return { ok: false, problem: 'tools', message: answer.text && withoutKey(answer.text, key) };
  } catch (error) {
    if (error instanceof AiProviderError) return { ok: false, problem: error.problem, message: error.detail };
    // The 30 second limit ends here too, as its abort isn't an `AiProviderError`.
    return { ok: false, problem: 'network', message: null };
  }
}

const isReady = ({ calls }: AiTurnResult): boolean => calls.some(({ name }) => name === ok.name);

const ok = {
  name: 'ok',
  description: 'Confirms that the connection works.',
  schema: {
    type: 'object',
    properties: { word: { type: 'string', description: 'The word to confirm with.' } },
    required: ['word'],
  },
};
