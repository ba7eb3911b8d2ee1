/*
 * Carries one HTTP call to a provider and turns its failures into an `AiProviderError` with a
 * problem that callers can act on. A lost connection, an HTTP error, an answer that isn't an
 * object and an error inside a success are told apart in that order. The request is traced once,
 * before its answer is judged, and the key is replaced in traced responses and in error details.
 */
import type { AiProblem, AiProvider } from '#shared/ai/providers.ts';
import { asObject, isObject, parseJson } from '#shared/json.ts';
import { Refusal } from '../../core/refusal.ts';
import { callService } from '../../network/services.ts';
import { AiProviderError, type AiTrace } from './turn.ts';

export interface Exchange {
  provider: AiProvider;
  key: string;
  headers: Record<string, string>;
  /** Below the provider's address, with a slash in front. */
  path: string;
  body?: unknown;
  signal?: AbortSignal;
  trace?: (exchange: AiTrace) => void;
}

/**
 * Sends one request to a provider and returns its answer, which is a JSON object. Everything else is an
 * `AiProviderError`, except a cancellation.
 */
export async function exchange(request: Exchange): Promise<Record<string, unknown>> {
  const { provider, key, path, body, signal } = request;
  const started = Date.now();
  const trace = (status: number | null, response: string | null, failure: string | null) =>
    request.trace?.({
      at: new Date(started).toISOString(),
      ms: Date.now() - started,
      method: body === undefined ? 'GET' : 'POST',
      path,
      body: body ?? null,
      status,
      response: response && withoutKey(response, key),
      failure,
    });

  const response = await callService(provider, {
    path: path.slice(1),
    headers: request.headers,
    json: body,
    timeoutMs: LONGEST_ANSWER_MS,
    signal,
    ifLost: 'read',
  }).catch((error) => {
    const failure = withoutKey(reasonOf(error), key);
    // Traced before the abort is rethrown, so that a cancelled request leaves a trace too. The
    // signal's own reason is thrown, which lets callers tell a stop from a lost connection.
    trace(null, null, signal?.aborted ? 'aborted' : failure);
    signal?.throwIfAborted();
    throw new AiProviderError('network', failure);
  });
  const text = new TextDecoder().decode(response.body);
  trace(response.status, text, null);
  const answer = parseJson(text);
  if (!response.ok) {
    // A blank body with status 503 gives the detail `HTTP 503`.
    const detail = withoutKey(errorTextOf(text) ?? `HTTP ${response.status}`, key);
    const { param } = asObject(asObject(answer).error);
    const problem = classifyProviderFailure(response.status, detail);
    throw new AiProviderError(problem, detail, response.status, param);
  }
  if (!isObject(answer)) throw new AiProviderError('answer', null, response.status);
  // Some failures come as a success.
  if (isObject(answer.error) || answer.status === 'failed') {
    const message = asObject(answer.error).message;
    throw new AiProviderError('provider', message ? withoutKey(String(message), key) : null, response.status);
  }
  return answer;
}

/** The callers' own limits are shorter. */
const LONGEST_ANSWER_MS = 15 * 60_000;

/**
 * The code of a `Refusal` stands in where its detail has no reason.
 */
const reasonOf = (error: unknown): string =>
  error instanceof Refusal ? String(error.detail.reason ?? error.code) : String((error as Error).message);

/** Providers quote the key that they refuse. */
export const withoutKey = (text: string, key: string): string => text.replaceAll(key, '…');

/** The provider's own words in a failed answer. */
export function errorTextOf(response: string | null): string | null {
  // Null only for a blank response. Text that isn't JSON is returned trimmed, and of a list the
  // first entry is read.
  if (!response?.trim()) return null;
  const answer = parseJson(response);
  if (answer === undefined) return response.trim();
  const { error, message, detail } = asObject(Array.isArray(answer) ? answer[0] : answer);
  // The innermost text wins: `{"error":{"message":"slow down"}}` gives `slow down`, and an `error`
  // that is itself a string comes next. JSON without such a text is returned whole.
  const found = [asObject(error).message, error, message, detail].find(
    (each): each is string => typeof each === 'string' && each.trim() !== '',
  );
  return found ?? response.trim();
}

/**
 * The order decides. A missing model is looked for before status 429, so 429 with `model not
 * found` is `model`, and 429 with `slow down` is `limit`.
 */
export function classifyProviderFailure(status: number, detail: string): AiProblem {
  const text = detail.toLowerCase();
  const says = (...words: string[]) => words.some((word) => text.includes(word));
  if (status === 401 || status === 403) return 'key';
  if (status === 400 && /api[ _-]?key|x-api-key|unauthori[sz]ed|authenticat/.test(text)) return 'key';
  if (status === 404) return 'model';
  if (text.includes('model') && says(...missingModel)) return 'model';
  if (status === 429) return 'limit';
  // Needs a word of both groups: `tools are not supported for this model` has `tool` and
  // `support`. It gets this far because it doesn't contain `is not supported`, which would make it
  // `model`.
  if (says('tool', 'function') && says('support', 'enabled', 'allowed', 'not available')) return 'tools';
  return 'provider';
}

const missingModel = [
  'not found',
  'does not exist',
  'unknown',
  'invalid model',
  'no such',
  'not exist',
  'is not supported',
];
