/*
 * Collects what a run of a model does and writes it to the usage log as one entry. `startLog`
 * makes a `LogRecord`, `trace` and `read` gather exchanges and tool calls in memory, and `finish`
 * adds the sums, the price and the status. Speech sessions and key checks need no record and go
 * straight to `writeLogRecord`, which appends the whole entry to one file and a summary to the
 * index. What the screen applied follows as a line of its own, in the file of the day that the
 * shared map `days` remembers for the entry.
 */
import type { AiProvider } from '#shared/ai/providers.ts';
import type {
  AiLogApplied,
  AiLogEntry,
  AiLogKind,
  AiLogPatient,
  AiLogRound,
  AiLogStatus,
  AiUsage,
} from '#shared/ai/usage-log.ts';
import { localDay } from '#shared/dates.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { errorTextOf } from '../models/exchange.ts';
import { modelOfAnswer, usageOfAnswer } from '../models/models.ts';
import type { AiTrace } from '../models/turn.ts';
import { priceOfUsage, roundedPrice } from '../prices/cost.ts';
import { appendLogLines } from './log-files.ts';

interface Meta {
  kind: AiLogKind;
  patient?: AiLogPatient | null;
  place: string;
  provider: AiProvider;
  modelAsked: string;
  modelUsed?: string | null;
  sent?: AiLogEntry['sent'];
}

/** Begins an entry of the usage log. Nothing is written before `finish`. */
export const startLog = (doctor: DoctorCode, meta: Meta, id = newLogId(meta.kind)): LogRecord =>
  new LogRecord(doctor, id, meta);

/**
 * Counted in characters. Only the stored text is cut to this length.
 */
const LONGEST_RESPONSE = 400_000;

export class LogRecord {
  readonly #doctor: DoctorCode;
  readonly #id: string;
  readonly #meta: Meta;
  /**
   * Also decides the day of the entry: a run from 23:59 to 00:01 belongs to the day on which it
   * began.
   */
  readonly #started = Date.now();
  readonly #rounds: AiLogRound[] = [];
  readonly #reads: NonNullable<AiLogEntry['reads']> = [];
  #modelUsed: string | null;

  constructor(doctor: DoctorCode, id: string, meta: Meta) {
    this.#doctor = doctor;
    this.#id = id;
    this.#meta = meta;
    this.#modelUsed = meta.modelUsed ?? null;
  }

  /** Adds an exchange. Hand it to the model's client as its `trace`. */
  readonly trace = ({ body, response, ...exchange }: AiTrace): void => {
    // As an arrow property, `trace` keeps its `this` when it is handed on as a bare function.
    const { provider } = this.#meta;
    // Usage and model are read from the uncut response, since the cut could remove the part that
    // names them. A response of 500,000 characters is stored with its first 400,000 and
    // `truncated` set.
    this.#rounds.push({
      ...exchange,
      request: body,
      response: response?.slice(0, LONGEST_RESPONSE) ?? null,
      truncated: (response?.length ?? 0) > LONGEST_RESPONSE,
      usage: usageOfAnswer(provider, response),
      model: modelOfAnswer(provider, response),
    });
  };

  /** Adds a call of the model that was answered. */
  read(name: string, args: unknown, result: string, isError: boolean): void {
    this.#reads.push({ name, args, result, isError });
  }

  /**
   * Replaces the model given at the start. `finish` logs it as `used`, and prices by it only where
   * no response named a model.
   */
  useModel(model: string | null): void {
    this.#modelUsed = model;
  }

  /**
   * Returns before the line is on disk: the write is queued, and `flushUsageLog` waits for it.
   */
  finish({
    status,
    answer,
    error = null,
  }: {
    status: AiLogStatus;
    answer?: unknown;
    error?: string | null;
  }): void {
    const { kind, patient = null, place, provider, modelAsked, sent = null } = this.#meta;
    const rounds = this.#rounds;
    const last = rounds.at(-1);
    // The provider's own message wins over the caller's `error`, but only if the run failed and
    // its last exchange was answered with 400 or more. Without any exchange the status counts as 0
    // and the caller's text stays.
    const refused = status === 'error' && (last?.status ?? 0) >= 400 ? errorTextOf(last!.response) : null;
    // The last exchange that named its model counts, so a later response without a name doesn't
    // erase it.
    const reported = rounds.findLast(({ model }) => model)?.model ?? null;
    writeLogRecord(this.#doctor, {
      id: this.#id,
      kind,
      at: new Date(this.#started).toISOString(),
      ms: Date.now() - this.#started,
      patient,
      place,
      provider,
      model: { asked: modelAsked, used: this.#modelUsed, reported },
      sent,
      rounds,
      ...(this.#reads.length && { reads: this.#reads }),
      ...(answer !== undefined && { answer }),
      usage: sumOf(rounds.flatMap(({ usage }) => usage ?? [])),
      ...priceOf(provider, rounds, reported ?? this.#modelUsed ?? modelAsked),
      status,
      error: refused ?? error,
    });
  }
}

/**
 * Null means that no exchange reported its usage, which differs from a usage of zero. The check of
 * the length is needed: `reduce` without a start value throws on an empty list.
 */
const sumOf = (usages: AiUsage[]): AiUsage | null =>
  usages.length
    ? usages.reduce((sum, each) => ({
        input: sum.input + each.input,
        output: sum.output + each.output,
        cacheRead: sum.cacheRead + each.cacheRead,
        cacheWrite: sum.cacheWrite + each.cacheWrite,
      }))
    : null;

/**
 * Prices each exchange at its own time and by its own model; `modelOfRun` stands in where the
 * response named none. Exchanges without usage add nothing.
 */
function priceOf(provider: AiProvider, rounds: AiLogRound[], modelOfRun: string) {
  const prices = rounds.flatMap(({ at, model, usage }) =>
    usage ? priceOfUsage(provider, model ?? modelOfRun, usage, new Date(at)) : [],
  );
  // One inexact estimate makes the whole sum inexact, and `priceAs` then names the model of that
  // estimate, not of the last one.
  const estimated = prices.find(({ estimate }) => !estimate.exact);
  return {
    price: roundedPrice(prices.reduce((sum, { usd }) => sum + usd, 0)),
    priceExact: !estimated,
    priceAs: (estimated ?? prices.at(-1))?.estimate.as ?? null,
  };
}

/**
 * Spread first in the entries below, so that the fields after it can replace these: a session sets
 * its own `price` and `priceAs`.
 */
const noModel = {
  place: null,
  provider: 'speechmatics',
  sent: null,
  rounds: [],
  usage: null,
  price: 0,
  priceExact: true,
  priceAs: null,
} as const;

/** Logs that a key of the speech service was tried. */
export const logSpeechmaticsCheck = (
  doctor: DoctorCode,
  { at, ms, error }: { at: number; ms: number; error: string | null },
): void =>
  writeLogRecord(doctor, {
    ...noModel,
    id: newLogId('check'),
    kind: 'check',
    at: new Date(at).toISOString(),
    ms,
    patient: null,
    place: 'key',
    model: { asked: '', used: null, reported: null },
    status: error ? 'error' : 'ok',
    error,
  });

/** US dollars for an hour of speech. */
const speechPrices = { 'oak-1': 0.46, enhanced: 0.8 };

export interface LoggedSession {
  id: string;
  startedAt: string;
  ms: number;
  patients: AiLogPatient[];
  model: keyof typeof speechPrices;
  language: string;
  /** "open" while it goes on. Its last entry replaces the first one. */
  end: string;
  transcript: string;
  error: string | null;
}

/**
 * May be called again for the same session with the same `id`. `startedAt` must then stay the same
 * too, because it picks the day's file, and the lines of one id are merged only within a day. Half
 * an hour of "enhanced" costs 0.8 × 1,800,000 / 3,600,000 = 0.4 dollars.
 */
export const logSpeechmaticsSession = (doctor: DoctorCode, session: LoggedSession): void => {
  const { id, startedAt, ms, patients, model, language, end, transcript, error } = session;
  writeLogRecord(doctor, {
    ...noModel,
    id,
    kind: 'speechmatics',
    at: startedAt,
    ms,
    patient: patients[0] ?? null,
    patients,
    model: { asked: model, used: model, reported: null },
    session: { language, end, transcript },
    price: roundedPrice((speechPrices[model] * ms) / 3_600_000),
    priceAs: model,
    status: error ? 'error' : 'ok',
    error,
  });
};

/** Logs what the screen wrote of an answer, beside the entry. */
export function logApplied(doctor: DoctorCode, id: string, applied: AiLogApplied): void {
  const line = { type: 'applied', id, at: new Date().toISOString(), applied };
  // An id that the map no longer holds, as after a restart, falls back to today.
  void appendLogLines(doctor, days.get(id) ?? localDay(), { entries: line });
}

/**
 * Tells apart ids made within the same millisecond; the time in the id tells apart those of
 * different starts.
 */
let lastId = 0;
export const newLogId = (kind: string): string =>
  `${kind}-${Date.now().toString(36)}-${(++lastId).toString(36)}`;

/** The days of the newest entries: what is added to one belongs into the same file, after midnight too. */
const days = new Map<string, string>();
const MOST_DAYS = 2000;

function writeLogRecord(doctor: DoctorCode, entry: AiLogEntry): void {
  const day = localDay(new Date(entry.at));
  days.set(entry.id, day);
  // A Map iterates in the order of insertion, so the first key is the oldest id. One out for each
  // one in keeps the size at the limit.
  if (days.size > MOST_DAYS) days.delete(days.keys().next().value!);
  const { id, kind, at, ms, patient, place, provider, model, usage, price, priceExact, priceAs, status } =
    entry;
  // The index holds no texts, so that a day's list loads quickly. It must keep `id`, `ms`,
  // `usage`, `price` and `priceExact`, from which the reader merges and adds up.
  const summary = {
    id,
    kind,
    at,
    ms,
    patient,
    place,
    provider,
    model,
    usage,
    price,
    priceExact,
    priceAs,
    status,
  };
  // The entry goes first: if its write fails, the index gets no summary that leads to nothing.
  // `type` tells it from the "applied" lines in the same file.
  void appendLogLines(doctor, day, { entries: { type: 'entry', ...entry }, index: summary });
}
