import type { AiProblem } from '#shared/ai/providers.ts';

/** One turn of a conversation with a language model, in the form that all providers share. */
export interface AiTurnRequest {
  key: string;
  model: string;
  system: string;
  messages: readonly AiMessage[];
  tools: readonly AiToolSpec[];
  /** The tool that the model must call in this turn. Some providers can't demand it. */
  force?: string;
  signal?: AbortSignal;
  /** Receives each HTTP exchange, for the usage log. It never holds the key. */
  trace?: (exchange: AiTrace) => void;
}

export type AiMessage =
  | { role: 'user'; parts: AiPart[] }
  /** `native` is the provider's own answer, which the next turn sends back unchanged. */
  | { role: 'assistant'; text: string | null; calls: AiToolCall[]; native: unknown }
  | { role: 'tools'; outputs: AiToolOutput[] };

export type AiPart = { type: 'text'; text: string } | AiImage;

export interface AiImage {
  type: 'image';
  mimeType: string;
  /** Base64. */
  data: string;
}

export interface AiToolSpec {
  name: string;
  description: string;
  /** The JSON Schema of the arguments. */
  schema: Record<string, unknown>;
}

export interface AiToolCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
  /** The arguments as JSON text. */
  rawArgs: string;
  /** The arguments were no JSON object: answer with an error instead of running the call. */
  badArgs: boolean;
}

export interface AiToolOutput {
  callId: string;
  name: string;
  text: string;
  isError: boolean;
  images: AiImage[];
}

export interface AiTurnResult {
  text: string | null;
  calls: AiToolCall[];
  tokensIn: number;
  tokensOut: number;
  native: unknown;
}

export interface AiTrace {
  at: string;
  ms: number;
  method: string;
  path: string;
  body: unknown;
  status: number | null;
  response: string | null;
  /** Null, "aborted", "network" or the connection's error. */
  failure: string | null;
}

export interface AiModelInfo {
  id: string;
  /** Null if the provider doesn't say. */
  images: boolean | null;
  created: number | null;
}

export type ModelCheckResult =
  { ok: true } | { ok: false; problem: AiProblem | 'nokey' | 'nomodel'; message: string | null };

/** Why a provider gave no usable answer. A cancellation is none of these: it passes on as the signal's own reason. */
export class AiProviderError extends Error {
  constructor(
    readonly problem: AiProblem,
    readonly detail: string | null = null,
    readonly status: number | null = null,
    /** The part of the request that the provider refuses, if it names one. */
    readonly param: unknown = null,
  ) {
    // The detail may quote what was sent, so it stays out of the logs.
    super(`the model's provider failed: ${problem}`);
    this.name = 'AiProviderError';
  }
}
