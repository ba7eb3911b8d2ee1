/*
 * Gives the four providers one common surface: it picks the `Provider` entry by name, lets it
 * encode a request, sends that through `exchange` and lets the entry decode the answer. Turns and
 * model lists go over the network, while usage and model name are read from a raw answer that the
 * caller already has. No state is kept here; what a refusal teaches is left to the entry's
 * `learn`.
 */
import type { AiProvider } from '#shared/ai/providers.ts';
import type { AiUsage } from '#shared/ai/usage-log.ts';
import { isObject, parseJson } from '#shared/json.ts';
import { exchange } from './exchange.ts';
import type { Provider } from './provider.ts';
import { anthropic } from './providers/anthropic.ts';
import { google } from './providers/google.ts';
import { mistral } from './providers/mistral.ts';
import { openai } from './providers/openai.ts';
import {
  type AiModelInfo,
  AiProviderError,
  type AiTrace,
  type AiTurnRequest,
  type AiTurnResult,
} from './turn.ts';

const providers: Record<AiProvider, Provider> = { openai, anthropic, google, mistral };

/** Asks a model for the next turn of a conversation. */
export async function aiTurn(provider: AiProvider, request: AiTurnRequest): Promise<AiTurnResult> {
  const { headers, encode, learn, decode, usage } = providers[provider];
  const { key, model, signal, trace } = request;
  // Encodes anew at each call, so that a second attempt contains what `learn` has changed.
  const send = () => exchange({ provider, key, headers: headers(key), ...encode(request), signal, trace });
  const answer = await send().catch((error) => {
    // Sent again once at most, since an error of the second attempt isn't caught here.
    if (error instanceof AiProviderError && learn?.(model, error)) return send();
    throw error;
  });
  const { text, ...decoded } = decode(answer);
  const { input = 0, output = 0 } = usage(answer) ?? {};
  // Blank text becomes null, but other text keeps its spaces. Without reported usage both counts
  // are 0.
  return { ...decoded, text: text?.trim() ? text : null, tokensIn: input, tokensOut: output };
}

/** The models that a key may use for conversations with tools, by name. */
export async function listModels(
  provider: AiProvider,
  key: string,
  trace?: (exchange: AiTrace) => void,
): Promise<AiModelInfo[]> {
  const { headers, models } = providers[provider];
  // One limit for all pages together. When it expires, `exchange` throws the signal's reason,
  // which is turned into a `network` problem below.
  const signal = AbortSignal.timeout(20_000);
  const found = new Map<string, AiModelInfo>();
  let path: string | null = models.path;
  for (let page = 0; path && page < MAX_PAGES; page++) {
    const request = { provider, key, headers: headers(key), path, signal, trace };
    const answer = await exchange(request).catch((error) => {
      throw signal.aborted ? new AiProviderError('network') : error;
    });
    const read = models.read(answer);
    // The first entry wins where an id comes twice, and blank ids are left out.
    for (const model of read.models) if (model.id.trim() && !found.has(model.id)) found.set(model.id, model);
    path = read.next;
  }
  return [...found.values()].sort((a, b) => a.id.localeCompare(b.id));
}

/**
 * Ends the loop even if a provider keeps naming a next page; models beyond the tenth page aren't
 * listed.
 */
const MAX_PAGES = 10;

/** Whether a model accepts images in what the user says. */
export async function modelTakesImages(provider: AiProvider, key: string, model: string): Promise<boolean> {
  const known = providers[provider].takesImages(model);
  // Only null leads to the list, as false is an answer too. A model that isn't in the list counts
  // as taking no images.
  if (known !== null) return known;
  return (await listModels(provider, key)).find(({ id }) => id === model)?.images ?? false;
}

/** Whether a provider is given the images that tools return. */
export const imagesInToolResults = (provider: AiProvider): boolean => providers[provider].imagesInToolResults;

/** Reads the token counts of a raw answer. */
export function usageOfAnswer(provider: AiProvider, rawText: string | null): AiUsage | null {
  const answer = parseJson(rawText);
  return isObject(answer) ? providers[provider].usage(answer) : null;
}

/** Reads the model that a raw answer names. */
export function modelOfAnswer(provider: AiProvider, rawText: string | null): string | null {
  const answer = parseJson(rawText);
  const model = isObject(answer) ? providers[provider].model(answer) : null;
  return typeof model === 'string' && model.trim() ? model.trim().slice(0, 200) : null;
}
