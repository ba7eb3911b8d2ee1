import { decodeReasonName, type TranslatedText } from '#shared/agenda/reasons.ts';
import { asArray, asObject } from '#shared/json.ts';

/**
 * Reads the fields of a record of the online agenda, which names them in camelCase or in snake_case. Give camelCase
 * names; the first one that is present counts. A value of another type reads as null.
 */
export class Fields {
  readonly #record: Record<string, unknown>;

  constructor(record: unknown) {
    this.#record = asObject(record);
  }

  value(...names: string[]): unknown {
    for (const name of names) {
      const value = this.#record[name] ?? this.#record[snakeCase(name)];
      if (value !== undefined && value !== null) return value;
    }
    return null;
  }

  text(...names: string[]): string | null {
    const value = this.value(...names);
    return typeof value === 'string' && value.trim() ? value : null;
  }

  number(...names: string[]): number | null {
    const value = this.value(...names);
    const read = typeof value === 'string' && value.trim() ? Number(value) : value;
    return typeof read === 'number' && Number.isFinite(read) ? read : null;
  }

  id(...names: string[]): number | null {
    const read = this.number(...names);
    return read !== null && Number.isInteger(read) && read > 0 ? read : null;
  }

  flag(...names: string[]): boolean {
    const value = this.value(...names);
    return value === true || value === 1;
  }

  /** An ISO 8601 instant in UTC. */
  instant(...names: string[]): string | null {
    const date = new Date(this.text(...names) ?? '');
    return Number.isNaN(date.getTime()) ? null : date.toISOString();
  }

  /** "YYYY-MM-DD", which may come with a time. */
  day(...names: string[]): string | null {
    return this.text(...names)?.slice(0, 10) ?? null;
  }

  /** Colours end up in styles and printed pages, so anything but a plain colour is dropped. */
  color(...names: string[]): string | null {
    const value = this.text(...names);
    return value && /^(#[\da-f]{3,8}|[a-z]{1,20})$/i.test(value) ? value : null;
  }

  /** A text by language, which may come as an object, as its JSON, or as plain text. */
  translated(...names: string[]): TranslatedText {
    const value = this.value(...names);
    if (typeof value === 'string') return value.trim() ? decodeReasonName(value) : {};
    return Object.fromEntries(Object.entries(asObject(value)).filter(([, text]) => typeof text === 'string'));
  }

  of(name: string): Fields {
    return new Fields(this.value(name));
  }

  list(name: string): unknown[] {
    return asArray(this.value(name));
  }
}

const names = new Map<string, string>();
function snakeCase(name: string): string {
  const known = names.get(name);
  if (known) return known;
  const snake = name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
  names.set(name, snake);
  return snake;
}

/** Reads each entry of a list, and leaves out those that the reader can't use. */
export const readList = <Record>(answer: unknown, read: (entry: unknown) => Record | null): Record[] =>
  asArray(answer).flatMap((entry) => read(entry) ?? []);
