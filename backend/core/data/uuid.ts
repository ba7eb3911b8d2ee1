/**
 * Normalises a uuid to 32 lower-case hexadecimal digits. Accepts text with or without dashes, bytes, and bytes
 * serialised as JSON; returns null for anything else.
 */
export function normalizeUuidHex(value: unknown): string | null {
  if (typeof value === 'string') {
    const digits = value.replaceAll('-', '').toLowerCase();
    return /^[0-9a-f]{32}$/.test(digits) ? digits : null;
  }
  if (value instanceof Uint8Array) return Buffer.from(value).toString('hex') || null;
  if (isJsonBuffer(value)) return Buffer.from(value.data).toString('hex') || null;
  return null;
}

function isJsonBuffer(value: unknown): value is { type: 'Buffer'; data: number[] } {
  const buffer = value as { type?: unknown; data?: unknown } | null;
  return typeof buffer === 'object' && buffer?.type === 'Buffer' && Array.isArray(buffer.data);
}
