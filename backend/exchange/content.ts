import { canonicalJson, isObject, parseJson } from '#shared/json.ts';
import { sha256Hex } from '../core/data/sha256.ts';

/** The digest of a row's values by column. It tells whether the row still is what it was, on any computer. */
export const contentHash = (values: Readonly<Record<string, unknown>>): string =>
  sha256Hex(canonicalJson(encodeValues(values)));

function encodeValues(values: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const encoded: Record<string, unknown> = {};
  for (const column in values) encoded[column] = encodeValue(values[column]);
  return encoded;
}

/** A column's value as JSON. Bytes travel as base64. */
export const encodeValue = (value: unknown): unknown =>
  value instanceof Uint8Array ? { $bytes: Buffer.from(value).toString('base64') } : (value ?? null);

/** Returns undefined for what no column can hold. */
export function decodeValue(value: unknown): string | number | Buffer | null | undefined {
  if (value === null || typeof value === 'string' || typeof value === 'number') return value;
  return isObject(value) && typeof value.$bytes === 'string'
    ? Buffer.from(value.$bytes, 'base64')
    : undefined;
}

/** JSON without one of its members, or null if nothing is left. What has no such member stays as it is. */
export function withoutMember<Value>(stored: Value, member: string): Value | string | null {
  const value = typeof stored === 'string' ? parseJson(stored) : null;
  if (!isObject(value) || !(member in value)) return stored;
  const { [member]: _, ...rest } = value;
  return Object.keys(rest).length ? JSON.stringify(rest) : null;
}
