import { timingSafeEqual } from 'node:crypto';

/** Compares in a time that doesn't tell how much of it was right. */
export function sameSecret(given: string | undefined, wanted: string): boolean {
  const [left, right] = [Buffer.from(given ?? ''), Buffer.from(wanted)];
  return left.length === right.length && timingSafeEqual(left, right);
}
