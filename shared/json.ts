/** Returns the text's JSON value, or undefined if the text is missing or isn't JSON. */
export function parseJson(text: string | null | undefined): unknown {
  // Many columns are empty, and a parser's exception is slow.
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    // Not logged: the parser's message quotes the text.
    return undefined;
  }
}

/** True for an object, and false for null and arrays. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Returns an empty object for anything but an object. */
export const asObject = (value: unknown): Record<string, unknown> => (isObject(value) ? value : {});

/** Returns an empty array for anything but an array. */
export const asArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Compact JSON with sorted keys, so that equal values have equal hashes. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const object = value as Record<string, unknown>;
  let members = '';
  for (const key of Object.keys(object).sort()) {
    if (object[key] !== undefined)
      members += `${members && ','}${JSON.stringify(key)}:${canonicalJson(object[key])}`;
  }
  return `{${members}}`;
}
