import type { IncomingHttpHeaders } from 'node:http';
import { canonicalJson, isObject } from '#shared/json.ts';
import type { Question, Said } from '../mind.ts';

type Json = Record<string, unknown>;

/** A provider's way to put things. */
export interface Form {
  keyOf(headers: IncomingHttpHeaders): string | undefined;
  /** Throws `Wrong` for a request that the provider would refuse. Null for an unknown path. */
  read(path: string, body: Json): Question | null;
  write(said: Said, question: Question): Json;
  list(models: string[], query: URLSearchParams): Json;
  refuseKey(key: string): { status: number; body: Json };
  refuseModel(model: string): { status: number; body: Json };
  error(message: string, param?: string): Json;
}

/** The request has a fault, which the message names. */
export class Wrong extends Error {
  readonly param: string | undefined;

  constructor(message: string, param?: string) {
    super(message);
    this.param = param;
  }
}

export function must(isRight: unknown, message: string, param?: string): asserts isRight {
  if (!isRight) throw new Wrong(message, param);
}

/** Earlier answers: they must come back unchanged. */
export class Memory {
  readonly #said = new Set<string>();

  remember<Item>(item: Item): Item {
    this.#said.add(canonicalJson(item));
    return item;
  }

  check(item: unknown): void {
    must(this.#said.has(canonicalJson(item)), 'An earlier answer was changed');
  }
}

/** Refuses a conversation in which a call has no output, or an output no call. */
export function checkOutputs(calls: string[], outputs: string[]): void {
  for (const id of calls) must(outputs.includes(id), `No tool output found for function call ${id}`);
  for (const id of outputs) must(calls.includes(id), `No tool call found for function call output ${id}`);
}

/** One provider writes them in capitals. */
const typeOf = ({ type }: Json): string => String(type).toLowerCase();
const types = ['object', 'array', 'string', 'number', 'integer', 'boolean'];

/** Refuses a tool whose arguments aren't described as an object, or use a word that the provider doesn't know. */
export function checkTool(name: unknown, schema: unknown, known?: string[]): Json {
  must(typeof name === 'string' && /^[\w-]{1,64}$/.test(name), `Invalid tool name ${name}`);
  must(isObject(schema) && typeOf(schema) === 'object', `Invalid schema for function ${name}`);
  checkSchema(schema, name, known);
  return schema;
}

function checkSchema(schema: unknown, at: string, known?: string[]): void {
  must(isObject(schema), `Invalid schema at ${at}`);
  const { enum: choices, items, properties, required = [], anyOf } = schema;
  const type = typeOf(schema);
  for (const word of Object.keys(schema))
    must(!known || known.includes(word), `Unknown name "${word}" at ${at}: cannot find field`);
  must(anyOf || types.includes(type), `Invalid type ${type} at ${at}`);
  must(!choices || (Array.isArray(choices) && choices.length > 0), `Empty enum at ${at}`);
  if (type === 'array') checkSchema(items, `${at}.items`, known);
  if (type !== 'object') return;
  must(isObject(properties), `No properties at ${at}`);
  must(!known || Object.keys(properties).length, `properties: should be non-empty for OBJECT type at ${at}`);
  for (const name of required as string[])
    must(name in properties, `${name} is required but missing at ${at}`);
  for (const [name, member] of Object.entries(properties)) checkSchema(member, `${at}.${name}`, known);
}

/** A rough count, as good as any for the usage log. */
export const tokensOf = (value: unknown): number => Math.ceil(JSON.stringify(value).length / 4);

let lastId = 0;
export const newId = (kind: string): string => `${kind}_${(++lastId).toString(36).padStart(9, '0')}`;
