/** Tolerant readers for the values of a stored layout, which older versions wrote in several ways. */

import { asArray } from '../../json.ts';

/** The entries of a list that are among `known`, in the list's order, each once. */
export const knownKeys = <Key extends string>(value: unknown, known: readonly Key[]): Key[] =>
  [...new Set(asArray(value))].filter((key): key is Key => known.includes(key as Key));

/** A finite number, also when it is written as text. */
export function parseLayoutNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

export function positiveLayoutNumber(value: unknown): number | undefined {
  const number = parseLayoutNumber(value);
  return number !== undefined && number > 0 ? number : undefined;
}

export const positivePixelNumber = (value: unknown): number | undefined =>
  Math.round(positiveLayoutNumber(value) ?? 0) || undefined;
