import type { AiUsage } from '#shared/ai/usage-log.ts';
import { isObject, parseJson } from '#shared/json.ts';
import type {
  AiModelInfo,
  AiProviderError,
  AiToolCall,
  AiToolOutput,
  AiTurnRequest,
  AiTurnResult,
} from './turn.ts';

type Json = Record<string, unknown>;

/** What differs between the providers. */
export interface Provider {
  headers(key: string): Record<string, string>;
  encode(request: AiTurnRequest): { path: string; body: Json };
  /** Learns from a refusal what a model doesn't take. True if the request is worth encoding and sending again. */
  learn?(model: string, refusal: AiProviderError): boolean;
  /** Throws an `AiProviderError` for an answer that is incomplete or has another form. */
  decode(answer: Json): Pick<AiTurnResult, 'text' | 'calls' | 'native'>;
  /** Null if the answer reports no usage. */
  usage(answer: Json): AiUsage | null;
  /** The model that an answer names. */
  model(answer: Json): unknown;
  /** The path of the first page of its models, and what a page holds. */
  models: {
    path: string;
    read(page: Json): { models: AiModelInfo[]; next: string | null };
  };
  /** Whether a model takes images; null where only the provider's list tells. */
  takesImages(model: string): boolean | null;
  imagesInToolResults: boolean;
}

export const count = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0;

/** Reads the arguments of a call, which some providers give as an object and others as JSON text. */
export function toolCallOf(id: string, name: unknown, given: unknown): AiToolCall {
  const call = { id, name: typeof name === 'string' ? name : '' };
  if (isObject(given)) return { ...call, args: given, rawArgs: JSON.stringify(given), badArgs: false };
  const rawArgs = typeof given === 'string' ? given : '';
  const args = rawArgs.trim() ? parseJson(rawArgs) : {};
  return isObject(args)
    ? { ...call, args, rawArgs, badArgs: false }
    : { ...call, args: {}, rawArgs, badArgs: true };
}

/** Images of tools that can't stand in their answers follow in a message of their own. */
export const TOOL_IMAGES = 'The pictures that belong to the tool answers above:';

export const imagesOf = (outputs: readonly AiToolOutput[]) => outputs.flatMap(({ images }) => images);

export const dataUrl = ({ mimeType, data }: { mimeType: string; data: string }): string =>
  `data:${mimeType};base64,${data}`;
