/*
 * Holds the built-in prices and the two tables that help when a model has no row of its own.
 * Nothing is computed here: the cost functions filter the rows by provider and day, compare names,
 * and turn to MODEL_ALIASES and finally GENERAL_MODELS if no row fits. The tables therefore depend
 * on each other. Each alias target and each general model has to name a row that exists, and a
 * general model's row needs to be valid on every day, since it is the last resort.
 */
import type { AiProvider } from '#shared/ai/providers.ts';

/** US dollars per million tokens. */
export interface TokenPrices {
  /**
   * Applies to what remains of the input after cache reads and writes are taken out, not to the
   * full count. For claude-opus-4-5, 10,000 input tokens of which 4,000 were read from the cache
   * cost 6,000 at 5 plus 4,000 at 0.5, together 32,000 millionths or 0.032 dollars.
   */
  input: number;
  /**
   * Covers thinking as well as the visible answer, so there is no separate price for it. With
   * gemini-2.5-flash, 200 tokens of answer and 800 of thoughts are counted as 1,000 of output and
   * cost 0.0025 dollars at 2.5.
   */
  output: number;
  /** For input read from the provider's cache, and written to it. By default they cost `input`. */
  cached?: number;
  /**
   * Writing can cost more than plain input: the rows that set this price have it at 1.25 times
   * their input price, such as 3.75 for 3. Leaving it out of such a row would therefore make its
   * requests look too cheap. The adapters for OpenAI, Google and Mistral report 0 written tokens,
   * so their rows do without it.
   */
  cacheWrite?: number;
}

/**
 * One model may have several rows if their days differ; where two fit the same day, the earlier in
 * the list is used. Order also matters between OpenAI models, because an unknown variant takes the
 * first valid row with the same ending. The long prices replace the normal ones entirely, and
 * their own gaps are filled from their own input price: gpt-5.5-pro has no cached price, so
 * 300,000 input tokens cost 60 per million throughout, cached or not, which makes 18 dollars.
 */
export interface ModelPrice extends TokenPrices {
  /**
   * Names are compared only within one provider, so the same model name offered by two providers
   * needs a row for each. A practice's own row is checked against the same list of providers.
   */
  provider: AiProvider;
  /** In lower case, without a date. */
  model: string;
  /** The first and last day on which the row applies. */
  from?: string;
  /**
   * The last day still counts, so a following row starts on the day after. One million input
   * tokens of gemini-4-carbon cost 2 dollars on 2026-11-30 and 4 on 2026-12-01. Days are taken in
   * UTC and compared as text, which works only in the form YYYY-MM-DD. A gap between two rows
   * would leave the model without a row of its own on those days: a single request would then be
   * estimated from another model.
   */
  until?: string;
  /** The prices of a request whose input is longer. */
  long?: TokenPrices & { above: number };
}

/** From the providers' published lists. A practice adds others in `modelPrices.json`; see the README. */
// biome-ignore format: a table
export const MODEL_PRICES: readonly ModelPrice[] = [
  { provider: 'openai', model: 'gpt-4o', input: 2.5, output: 10 },
  { provider: 'openai', model: 'gpt-4o-mini', input: 0.15, output: 0.6 },
  { provider: 'openai', model: 'gpt-4.1', input: 2, output: 8 },
  { provider: 'openai', model: 'gpt-4.1-mini', input: 0.4, output: 1.6 },
  { provider: 'openai', model: 'gpt-4.1-nano', input: 0.1, output: 0.4 },
  { provider: 'openai', model: 'o3', input: 2, output: 8 },
  { provider: 'openai', model: 'o3-mini', input: 1.1, output: 4.4 },
  { provider: 'openai', model: 'o4-mini', input: 1.1, output: 4.4 },
  { provider: 'anthropic', model: 'claude-3-7-sonnet', input: 3, output: 15 },
  { provider: 'anthropic', model: 'claude-3-5-haiku', input: 0.8, output: 4 },
  { provider: 'google', model: 'gemini-2.0-flash', input: 0.1, output: 0.4 },
  { provider: 'google', model: 'gemini-2.0-flash-lite', input: 0.075, output: 0.3 },
  { provider: 'mistral', model: 'mistral-small', input: 0.1, output: 0.3 },
  { provider: 'mistral', model: 'mistral-medium', input: 0.4, output: 2 },
  { provider: 'mistral', model: 'mistral-large-2411', input: 2, output: 6 },
  { provider: 'mistral', model: 'ministral-8b', input: 0.1, output: 0.1 },
  { provider: 'mistral', model: 'ministral-3b', input: 0.04, output: 0.04 },
  { provider: 'anthropic', model: 'claude-fable-5-1', input: 10, output: 50, cached: 0.25, cacheWrite: 12.5 },
  { provider: 'anthropic', model: 'claude-mythos-5-1', input: 10, output: 50, cached: 0.25, cacheWrite: 12.5 },
  { provider: 'anthropic', model: 'claude-fable-5', input: 10, output: 50, cached: 1, cacheWrite: 12.5 },
  { provider: 'anthropic', model: 'claude-mythos-5', input: 10, output: 50, cached: 1, cacheWrite: 12.5 },
  { provider: 'anthropic', model: 'claude-opus-5-5', input: 4, output: 20, cached: 0.2, cacheWrite: 5 },
  { provider: 'anthropic', model: 'claude-opus-5', input: 5, output: 25, cached: 0.5, cacheWrite: 6.25 },
  { provider: 'anthropic', model: 'claude-opus-4-8', input: 5, output: 25, cached: 0.5, cacheWrite: 6.25 },
  { provider: 'anthropic', model: 'claude-opus-4-7', input: 5, output: 25, cached: 0.5, cacheWrite: 6.25 },
  { provider: 'anthropic', model: 'claude-opus-4-6', input: 5, output: 25, cached: 0.5, cacheWrite: 6.25 },
  { provider: 'anthropic', model: 'claude-opus-4-5', input: 5, output: 25, cached: 0.5, cacheWrite: 6.25 },
  { provider: 'anthropic', model: 'claude-opus-4-1', input: 15, output: 75, cached: 1.5, cacheWrite: 18.75 },
  { provider: 'anthropic', model: 'claude-opus-4', input: 15, output: 75, cached: 1.5, cacheWrite: 18.75 },
  { provider: 'anthropic', model: 'claude-sonnet-5-5', input: 2, output: 10, cached: 0.1, cacheWrite: 2.5 },
  { provider: 'anthropic', model: 'claude-sonnet-5', input: 2, output: 10, cached: 0.2, cacheWrite: 2.5 },
  { provider: 'anthropic', model: 'claude-sonnet-4-6', input: 3, output: 15, cached: 0.3, cacheWrite: 3.75 },
  { provider: 'anthropic', model: 'claude-sonnet-4-5', input: 3, output: 15, cached: 0.3, cacheWrite: 3.75 },
  { provider: 'anthropic', model: 'claude-sonnet-4', input: 3, output: 15, cached: 0.3, cacheWrite: 3.75 },
  { provider: 'anthropic', model: 'claude-haiku-5-5', input: 0.1, output: 0.5, cached: 0.01, cacheWrite: 0.125, long: { above: 100_000, input: 0.5, output: 2.5, cached: 0.05, cacheWrite: 0.625 } },
  { provider: 'anthropic', model: 'claude-haiku-4-5', input: 1, output: 5, cached: 0.1, cacheWrite: 1.25 },
  { provider: 'openai', model: 'chat-latest', input: 5, output: 30, cached: 0.5 },
  { provider: 'openai', model: 'gpt-6.2-sol', input: 2, output: 10, cached: 0.1, long: { above: 272_000, input: 4, output: 15, cached: 0.2 } },
  { provider: 'openai', model: 'gpt-6.1-sol', input: 2, output: 10, cached: 0.1, long: { above: 272_000, input: 4, output: 15, cached: 0.2 } },
  { provider: 'openai', model: 'gpt-6.1-terra', input: 1, output: 5, cached: 0.05, long: { above: 272_000, input: 2, output: 7.5, cached: 0.1 } },
  { provider: 'openai', model: 'gpt-6-astra', input: 10, output: 50, cached: 1, long: { above: 272_000, input: 20, output: 75, cached: 2 } },
  { provider: 'openai', model: 'gpt-6-sol', input: 2, output: 10, cached: 0.2, long: { above: 272_000, input: 4, output: 15, cached: 0.4 } },
  { provider: 'openai', model: 'gpt-6-luna', input: 0.1, output: 0.5, cached: 0.01, long: { above: 272_000, input: 0.2, output: 0.75, cached: 0.02 } },
  { provider: 'openai', model: 'gpt-5.6-sol', input: 4, output: 20, cached: 0.4, long: { above: 272_000, input: 8, output: 30, cached: 0.8 } },
  { provider: 'openai', model: 'gpt-5.6-terra', input: 2, output: 12, cached: 0.2, long: { above: 272_000, input: 4, output: 18, cached: 0.4 } },
  { provider: 'openai', model: 'gpt-5.6-luna', input: 0.2, output: 1.2, cached: 0.02, long: { above: 272_000, input: 0.4, output: 1.8, cached: 0.04 } },
  { provider: 'openai', model: 'gpt-5.5', input: 5, output: 30, cached: 0.5, long: { above: 272_000, input: 10, output: 45, cached: 1 } },
  { provider: 'openai', model: 'gpt-5.5-pro', input: 30, output: 180, long: { above: 272_000, input: 60, output: 270 } },
  { provider: 'openai', model: 'gpt-5.4', input: 2.5, output: 15, cached: 0.25, long: { above: 272_000, input: 5, output: 22.5, cached: 0.5 } },
  { provider: 'openai', model: 'gpt-5.4-pro', input: 30, output: 180, long: { above: 272_000, input: 60, output: 270 } },
  { provider: 'openai', model: 'gpt-5.4-mini', input: 0.75, output: 4.5, cached: 0.075 },
  { provider: 'openai', model: 'gpt-5.4-nano', input: 0.2, output: 1.25, cached: 0.02 },
  { provider: 'openai', model: 'gpt-5.2', input: 1.75, output: 14, cached: 0.175 },
  { provider: 'openai', model: 'gpt-5.2-pro', input: 21, output: 168 },
  { provider: 'openai', model: 'gpt-5.1', input: 1.25, output: 10, cached: 0.125 },
  { provider: 'openai', model: 'gpt-5', input: 1.25, output: 10, cached: 0.125 },
  { provider: 'openai', model: 'gpt-5-mini', input: 0.25, output: 2, cached: 0.025 },
  { provider: 'openai', model: 'gpt-5-nano', input: 0.05, output: 0.4, cached: 0.005 },
  { provider: 'openai', model: 'gpt-5-pro', input: 15, output: 120 },
  { provider: 'google', model: 'gemini-3.1-pro-preview', input: 2, output: 12, cached: 0.2, long: { above: 200_000, input: 4, output: 18, cached: 0.4 } },
  { provider: 'google', model: 'gemini-3.8-flash', input: 0.75, output: 3.75, cached: 0.075, until: '2026-12-31' },
  { provider: 'google', model: 'gemini-3.8-flash', input: 1.5, output: 7.5, cached: 0.15, from: '2027-01-01' },
  { provider: 'google', model: 'gemini-3.6-flash', input: 0.75, output: 3.75, cached: 0.075, until: '2026-12-31' },
  { provider: 'google', model: 'gemini-3.6-flash', input: 1.5, output: 7.5, cached: 0.15, from: '2027-01-01' },
  { provider: 'google', model: 'gemini-3-flash-preview', input: 0.5, output: 3, cached: 0.05 },
  { provider: 'google', model: 'gemini-3.5-flash-lite', input: 0.3, output: 2.5, cached: 0.03 },
  { provider: 'google', model: 'gemini-3.1-flash-lite', input: 0.25, output: 1.5, cached: 0.025 },
  { provider: 'google', model: 'gemini-4-carbon', input: 2, output: 10, cached: 0.1, until: '2026-11-30' },
  { provider: 'google', model: 'gemini-4-carbon', input: 4, output: 20, cached: 0.2, from: '2026-12-01' },
  { provider: 'google', model: 'gemini-4-argon', input: 2, output: 10, cached: 0.1, until: '2026-11-30' },
  { provider: 'google', model: 'gemini-4-argon', input: 4, output: 20, cached: 0.2, from: '2026-12-01' },
  { provider: 'google', model: 'gemini-4-neon', input: 3, output: 15, cached: 0.15 },
  { provider: 'google', model: 'gemini-4-hydrogen', input: 1.5, output: 7.5, cached: 0.075 },
  { provider: 'google', model: 'gemini-2.5-pro', input: 1.25, output: 10, cached: 0.125, long: { above: 200_000, input: 2.5, output: 15, cached: 0.25 } },
  { provider: 'google', model: 'gemini-2.5-flash', input: 0.3, output: 2.5, cached: 0.03 },
  { provider: 'google', model: 'gemini-2.5-flash-lite', input: 0.1, output: 0.4, cached: 0.01 },
  { provider: 'mistral', model: 'mistral-large-4-0', input: 0.68, output: 2.09 },
  { provider: 'mistral', model: 'mistral-small-2603', input: 0.15, output: 0.6 },
];

/** As these is priced what resembles no other row, such as a newest model that the table doesn't know yet. */
export const GENERAL_MODELS: Readonly<Record<AiProvider, string>> = {
  openai: 'gpt-6.2-sol',
  anthropic: 'claude-sonnet-5-5',
  google: 'gemini-3.1-pro-preview',
  mistral: 'mistral-large-4-0',
};

/** Names that the providers let point at their newest model, and others that have no row of their own. */
export const MODEL_ALIASES: Readonly<Record<AiProvider, Readonly<Record<string, string>>>> = {
  openai: {},
  anthropic: {
    // Their own prices are missing.
    'claude-fable-5-2': 'claude-fable-5-1',
    'claude-mythos-5-2': 'claude-mythos-5-1',
  },
  google: {
    'gemini-pro-latest': 'gemini-3.1-pro-preview',
    'gemini-3-pro-preview': 'gemini-3.1-pro-preview',
    'gemini-flash-latest': 'gemini-3-flash-preview',
    'gemini-flash-lite-latest': 'gemini-3.5-flash-lite',
  },
  mistral: {
    'mistral-small-latest': 'mistral-small-2603',
    'mistral-large-latest': 'mistral-large-4-0',
    'mistral-large': 'mistral-large-4-0',
  },
};
