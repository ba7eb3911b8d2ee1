/*
 * Computes what model requests cost from token counts and a price table. costOf is strict and
 * returns null without a fitting row, while priceOfUsage falls back on similar models and says
 * which one it used. Both normalise the name, pick the rows valid on the day through pricesOf and
 * leave the arithmetic to usageCost. A practice's own rows are read once per file and come before
 * the built-in ones.
 */
import { z } from 'zod';
import { type AiProvider, aiProviders } from '#shared/ai/providers.ts';
import type { AiUsage } from '#shared/ai/usage-log.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { readJsonIfWhole } from '../../core/files/files.ts';
import { GENERAL_MODELS, MODEL_ALIASES, MODEL_PRICES, type ModelPrice } from './model-prices.ts';

interface PricedUsage {
  usd: number;
  /** The model whose price was used. It is exact if that is the model itself. */
  estimate: { as: string; exact: boolean };
}

/**
 * The price of several requests together, in US dollars, or null for a model that the table lacks. Only of a single
 * request is it known whether the prices for long input apply.
 */
export function costOf(
  provider: AiProvider,
  model: string,
  tokensIn: number,
  tokensOut: number,
  { at = new Date(), oneRequest = false }: { at?: Date; oneRequest?: boolean } = {},
): number | null {
  const price = findModelPrice(provider, normalise(model), dayOf(at));
  return price && usageCost(price, { input: tokensIn, output: tokensOut }, oneRequest);
}

/** The price of one request. A model that the table lacks is priced like the one that comes closest to it. */
export function priceOfUsage(
  provider: AiProvider,
  model: string,
  usage: AiUsage,
  day = new Date(),
): PricedUsage {
  const { price, exact } = estimateModelPrice(provider, normalise(model), dayOf(day));
  return { usd: usageCost(price, usage, true), estimate: { as: price.model, exact } };
}

/**
 * Rounds to a millionth of a dollar, so very small requests can come out as 0: ten tokens at 0.04
 * per million do.
 */
export const roundedPrice = (usd: number): number => Math.round(usd * 1_000_000) / 1_000_000;

/**
 * The second trim removes spaces that stood between the prefix and the name.
 */
const normalise = (model: string): string =>
  model
    .trim()
    .toLowerCase()
    .replace(/^models\//, '')
    .trim();
const dayOf = (at: Date): string => at.toISOString().slice(0, 10);

/**
 * A missing bound takes the asked day itself and so never excludes the row. Both bounds are
 * inclusive, and YYYY-MM-DD strings sort like dates. Own rows stand first, so they win where two
 * rows fit equally well.
 */
const pricesOf = (provider: AiProvider, day: string): ModelPrice[] =>
  [...ownPrices(), ...MODEL_PRICES].filter(
    ({ provider: of, from = day, until = day }) => of === provider && from <= day && day <= until,
  );

/** A date or "-latest" behind a model's name. */
const version = /^-(latest|\d{4}-\d{2}-\d{2}|\d{8}|\d{4})$/;
const date = /-(\d{4}-\d{2}-\d{2}|\d{8}|\d{4})$/;

/**
 * Accepts the name itself or the name plus a date or "-latest". For gpt-5-mini-2025-08-07 the row
 * gpt-5 leaves "-mini-2025-08-07" and fails, while gpt-5-mini leaves only the date. The longest
 * fitting row wins, and the earlier one on a tie.
 */
function findModelPrice(provider: AiProvider, name: string, day: string): ModelPrice | null {
  return pricesOf(provider, day)
    .filter(
      ({ model }) => name === model || (name.startsWith(model) && version.test(name.slice(model.length))),
    )
    .reduce<ModelPrice | null>(
      (best, each) => (best && best.model.length >= each.model.length ? best : each),
      null,
    );
}

function estimateModelPrice(
  provider: AiProvider,
  name: string,
  day: string,
): { price: ModelPrice; exact: boolean } {
  const prices = pricesOf(provider, day);
  const rowOf = (model: string) => prices.find((row) => row.model === model);
  const own = rowOf(name);
  if (own) return { price: own, exact: true };
  // Candidates from close to distant: the name without its date, the name and its alias, the
  // successors and theirs, then the general model. claude-fable-6 leads to claude-fable-5-2, which
  // has no row, and from there by alias to claude-fable-5-1.
  const similar = [
    ...(date.test(name) ? [name.replace(date, '')] : []),
    ...[name, ...successorModels(provider, name)].flatMap((model) => [
      model,
      MODEL_ALIASES[provider][model] ?? '',
    ]),
    GENERAL_MODELS[provider],
  ];
  // Something is found because each general model has a row without date bounds. Removing such a
  // row would break this.
  return { price: similar.map(rowOf).find(Boolean)!, exact: false };
}

/** The newer models under whose prices one without a row is put. */
export function successorModels(provider: AiProvider, name: string): string[] {
  if (provider === 'openai') {
    const [, number, variant] = name.match(/^gpt-(\d+(?:\.\d+)?)(?:-([a-z]+))?/) ?? [];
    if (!number) return [];
    if (!variant) return [`gpt-${number}`];
    // Keeps the table's order, so for gpt-7-mini the first row ending in "-mini", gpt-4o-mini,
    // sets the price.
    const ofVariant = MODEL_PRICES.filter(
      ({ provider: of, model }) => of === 'openai' && model.endsWith(`-${variant}`),
    );
    return [`gpt-${number}-${variant}`, `gpt-${number}`, ...ofVariant.map(({ model }) => model)];
  }
  const family = Object.entries(families[provider]).find(([word]) => name.includes(word));
  return family ? [family[1]] : [];
}

/**
 * The first word contained in the name decides, so flash-lite must stand before flash.
 */
const families: Record<Exclude<AiProvider, 'openai'>, Record<string, string>> = {
  anthropic: {
    sonnet: 'claude-sonnet-5-5',
    opus: 'claude-opus-5-5',
    haiku: 'claude-haiku-5-5',
    fable: 'claude-fable-5-2',
    mythos: 'claude-mythos-5-2',
  },
  google: {
    'flash-lite': 'gemini-3.5-flash-lite',
    flash: 'gemini-3.8-flash',
    pro: 'gemini-3.1-pro-preview',
  },
  mistral: { large: 'mistral-large-4-0', medium: 'mistral-medium', small: 'mistral-small-2603' },
};

function usageCost(
  price: ModelPrice,
  { input, output, cacheRead = 0, cacheWrite = 0 }: Partial<AiUsage> & Pick<AiUsage, 'input' | 'output'>,
  mayBeLong: boolean,
): number {
  // The long rate covers the whole request, not just the tokens above the limit, and the limit
  // itself still counts as short: 100,000 tokens of claude-haiku-5-5 cost 0.1 per million, 100,001
  // cost 0.5.
  const rate = mayBeLong && price.long && input > price.long.above ? price.long : price;
  const read = Math.max(0, cacheRead);
  const written = Math.max(0, cacheWrite);
  // The input count includes cached tokens, so they are taken out before the normal rate applies.
  // The lower bound of 0 keeps inconsistent counts from making the input negative.
  const usd =
    Math.max(0, input - read - written) * rate.input +
    read * (rate.cached ?? rate.input) +
    written * (rate.cacheWrite ?? rate.input) +
    output * rate.output;
  return roundedPrice(usd / 1_000_000);
}

const amount = z.number().min(0);
const rates = { input: amount, output: amount, cached: amount.optional(), cacheWrite: amount.optional() };
const day = z.iso.date().optional();
const row = z.object({
  provider: z.enum(aiProviders),
  model: z.string().toLowerCase(),
  ...rates,
  from: day,
  until: day,
  long: z.object({ above: amount, ...rates }).optional(),
});

/**
 * Kept with its path, so that another data file is read afresh.
 */
let own: { file: string; rows: ModelPrice[] } | undefined;

/** The rows that a practice added. They are read once per start. */
function ownPrices(): readonly ModelPrice[] {
  const file = userDataFile('modelPrices.json');
  if (own?.file === file) return own.rows;
  // The array is checked as a whole: one malformed row discards them all. The empty result is kept
  // too, so the warning comes once per file.
  const { data, success } = z.array(row).safeParse(readJsonIfWhole(file) ?? []);
  if (!success) console.warn('[ai] modelPrices.json has another form than the README describes');
  own = { file, rows: data ?? [] };
  return own.rows;
}
