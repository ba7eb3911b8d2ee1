import type { AiProvider } from './providers.ts';

export type AiLogKind = 'fill' | 'check' | 'models' | 'latest' | 'speechmatics';
export type AiLogStatus = 'ok' | 'error' | 'stopped' | 'timeout';

/** The tokens of one answer, or of several. `input` includes those from and for the provider's cache. */
export interface AiUsage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

export interface AiLogPatient {
  id: number;
  name: string;
}

/** One line of the usage log. */
export interface AiLogSummary {
  id: string;
  kind: AiLogKind;
  at: string;
  ms: number;
  patient: AiLogPatient | null;
  /** The block's name, for a fill. Otherwise "key", "model", "models" or "latest". */
  place: string | null;
  provider: AiProvider | 'speechmatics';
  model: { asked: string; used: string | null; reported: string | null };
  usage: AiUsage | null;
  /** US dollars. */
  price: number;
  priceExact: boolean;
  priceAs: string | null;
  status: AiLogStatus;
}

export interface AiLogEntry extends AiLogSummary {
  error: string | null;
  /** The patients of a speech session. */
  patients?: AiLogPatient[];
  sent: {
    instructions: { general: string; place: string };
    transcript: string;
    block: string;
    slot: string;
    recordAccess: boolean;
  } | null;
  rounds: readonly AiLogRound[];
  reads?: { name: string; args: unknown; result: string; isError: boolean }[];
  session?: { language: string; end: string; transcript: string };
  /** A fill's answer, the names of models, or what "latest" stands for. */
  answer?: unknown;
  applied?: AiLogApplied;
}

/** One exchange with the provider. */
export interface AiLogRound {
  at: string;
  ms: number;
  method: string;
  path: string;
  request: unknown;
  status: number | null;
  response: string | null;
  truncated: boolean;
  failure: string | null;
  usage: AiUsage | null;
  model: string | null;
}

/** What the screen wrote of an answer. */
export interface AiLogApplied {
  changed: boolean;
  text: string;
  detail?: unknown;
}

export interface AiLogPage {
  day: string;
  /** The days that have entries, newest first. */
  days: string[];
  entries: AiLogSummary[];
  total: number;
  totals: { day: AiLogTotal; month: AiLogTotal };
  keepDays: number;
}

export interface AiLogTotal {
  requests: number;
  input: number;
  output: number;
  price: number;
  approx: boolean;
}
