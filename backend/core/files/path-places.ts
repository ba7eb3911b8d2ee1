import { isObject, parseJson } from '#shared/json.ts';

/**
 * The way to a path inside a value, step by step: a property's name, an array's index, "*" for each element, and "json"
 * for a text that holds JSON. So `['rows', '*', 'folder']` finds the folder of every row.
 */
export type PathPlace = readonly (string | number)[];

/** Returns the texts at the end of the steps. A value of another shape has none. */
export function walkPathStrings(value: unknown, place: PathPlace): string[] {
  const [step, ...rest] = place;
  if (step === undefined) return typeof value === 'string' ? [value] : [];
  if (step === '*')
    return Array.isArray(value) ? value.flatMap((element) => walkPathStrings(element, rest)) : [];
  if (step === 'json') return typeof value === 'string' ? walkPathStrings(parseJson(value), rest) : [];
  return has(value, step) ? walkPathStrings(value[step], rest) : [];
}

export const pathStringsAt = (value: unknown, places: readonly PathPlace[]): string[] =>
  places.flatMap((place) => walkPathStrings(value, place));

type Rewrite = (path: string) => string;

/** Replaces the texts at the end of the steps. What doesn't change stays the same object, or the same JSON text. */
export function rewritePathStrings(value: unknown, place: PathPlace, rewrite: Rewrite): unknown {
  const [step, ...rest] = place;
  if (step === undefined) return typeof value === 'string' ? rewrite(value) : value;
  if (step === '*') {
    if (!Array.isArray(value)) return value;
    const elements = value.map((element) => rewritePathStrings(element, rest, rewrite));
    return elements.every((element, index) => element === value[index]) ? value : elements;
  }
  if (step === 'json') {
    const parsed = typeof value === 'string' ? parseJson(value) : undefined;
    const next = rewritePathStrings(parsed, rest, rewrite);
    return next === parsed ? value : JSON.stringify(next);
  }
  if (!has(value, step)) return value;
  const next = rewritePathStrings(value[step], rest, rewrite);
  if (next === value[step]) return value;
  return Array.isArray(value) ? value.with(Number(step), next) : { ...value, [step]: next };
}

export const rewriteAtPlaces = <Value>(value: Value, places: readonly PathPlace[], rewrite: Rewrite): Value =>
  places.reduce<unknown>((done, place) => rewritePathStrings(done, place, rewrite), value) as Value;

function has(value: unknown, step: string | number): value is Record<string | number, unknown> {
  return typeof step === 'number'
    ? Array.isArray(value) && step >= 0 && step < value.length
    : isObject(value) && Object.hasOwn(value, step);
}
