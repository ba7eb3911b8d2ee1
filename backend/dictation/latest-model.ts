import type { AiProvider } from '#shared/ai/providers.ts';
import { asObject } from '#shared/json.ts';
import {
  type AiModelInfo,
  AiProviderError,
  checkModel,
  listModels,
  type ModelCheckResult,
  startLog,
} from '../ai/ai.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { readJsonSetting, storeSetting } from '../db/settings.ts';

/** What "latest" stands for. */
export interface ModelChoice {
  latest: boolean;
  /** The provider itself names its newest model so. */
  alias: boolean;
  /** Null if none works. */
  model: string | null;
  /** The newest model, if it doesn't work. */
  newest: string | null;
}

export interface LatestModelResolution {
  use: ModelChoice;
  /** The test of the newest model. */
  check: ModelCheckResult;
  at: number;
}

/** The names that providers let point at their newest model. */
const aliases: Partial<Record<AiProvider, string>> = {
  google: 'gemini-flash-latest',
  mistral: 'mistral-large-latest',
};
const LAST_GOOD = 'aiDictationAiLatestGood';
const MOST_TESTED = 3;

/** Finds a provider's newest model that works. It never fails: it falls back to the last one that did. */
export async function resolveLatestModel(
  { db, doctor }: DoctorData,
  provider: AiProvider,
  key: string,
): Promise<LatestModelResolution> {
  const at = Date.now();
  const log = startLog(doctor, { kind: 'latest', place: 'latest', provider, modelAsked: 'latest' });
  const lastGood = asObject(readJsonSetting(db, LAST_GOOD))[provider] as string | undefined;
  const alias = aliases[provider];
  const end = (check: ModelCheckResult, model: string | null, newest: string | null = null) => {
    if (model && model !== lastGood) {
      const good = { ...asObject(readJsonSetting(db, LAST_GOOD)), [provider]: model };
      storeSetting(db, LAST_GOOD, JSON.stringify(good));
    }
    const use = { latest: true, alias: Boolean(alias), model, newest };
    log.useModel(model);
    log.finish(
      check.ok
        ? { status: 'ok', answer: use }
        : { status: 'error', answer: use, error: check.message ?? check.problem },
    );
    return { use, check, at };
  };

  let candidates: string[];
  try {
    candidates = alias ? [alias] : newestOf(provider, await listModels(provider, key, log.trace));
  } catch (error) {
    const { problem, detail } =
      error instanceof AiProviderError ? error : { problem: 'network' as const, detail: null };
    return end({ ok: false, problem, message: detail }, lastGood ?? null);
  }
  const [newest, ...older] = candidates;
  if (!newest) return end({ ok: false, problem: 'nomodel', message: null }, lastGood ?? null);

  const check = await checkModel(provider, key, newest, log.trace);
  if (check.ok) return end(check, newest);
  if (lastGood && lastGood !== newest) return end(check, lastGood, newest);
  for (const model of older.slice(0, MOST_TESTED - 1))
    if ((await checkModel(provider, key, model, log.trace)).ok) return end(check, model, newest);
  return end(check, null, newest);
}

/** The general models, the newest first. */
function newestOf(provider: AiProvider, models: AiModelInfo[]): string[] {
  const ids = models.toSorted((a, b) => (b.created ?? 0) - (a.created ?? 0)).map(({ id }) => id);
  if (provider !== 'anthropic') return ids.filter((id) => /^gpt-\d+(\.\d+)?(-astra)?$/.test(id));
  const balanced = ids.filter((id) => id.includes('sonnet'));
  return balanced.length ? balanced : ids;
}

const DAY = 86_400_000;
const held = new WeakMap<Database, Map<AiProvider, LatestModelResolution>>();
const running = new WeakMap<Database, Map<AiProvider, Promise<LatestModelResolution>>>();

const of = <Value>(memory: WeakMap<Database, Map<AiProvider, Value>>, db: Database) => {
  const found = memory.get(db) ?? new Map<AiProvider, Value>();
  memory.set(db, found);
  return found;
};

/** The same, tried at most once a day. Callers at the same time share one attempt. */
export async function resolveLatestModelCached(
  data: DoctorData,
  provider: AiProvider,
  key: string,
  isFresh = false,
): Promise<LatestModelResolution> {
  const known = of(held, data.db);
  const attempts = of(running, data.db);
  const last = known.get(provider);
  if (!isFresh && last && Date.now() - last.at < DAY) return last;
  const attempt = attempts.get(provider) ?? resolveLatestModel(data, provider, key);
  attempts.set(provider, attempt);
  const resolution = await attempt.finally(() => attempts.delete(provider));
  const { use, check } = resolution;
  if (use.model && (check.ok || use.newest)) known.set(provider, resolution);
  else known.delete(provider);
  return resolution;
}

/** Forgets what "latest" stands for, at one provider or at all. */
export function forgetLatestModels(db: Database, provider?: AiProvider): void {
  if (provider) held.get(db)?.delete(provider);
  else held.delete(db);
}
