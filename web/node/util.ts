/*
 * Passes on the util package's functions and the browser's text coders, and adds a recursive
 * comparison of its own.
 */
import { format, inherits, inspect, promisify } from 'util';

export { format, inherits, inspect, promisify };
export const { TextDecoder, TextEncoder } = globalThis;
export const isDeepStrictEqual = (one: unknown, other: unknown): boolean => {
  // Differs from === in that NaN equals itself, while 0 and -0 are unequal.
  if (Object.is(one, other)) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false;
  if (Object.getPrototypeOf(one) !== Object.getPrototypeOf(other)) return false;
  // The time of a date isn't among its keys, so two dates would otherwise look equal.
  if (one instanceof Date) return one.getTime() === (other as Date).getTime();
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => isDeepStrictEqual(one[key as never], other[key as never]))
  );
};
export const parseArgs = () => ({ values: {} });
