/** The letters that may follow a code, and what each does to its price. */
export const suffixMultipliers: Readonly<Record<string, number>> = {
  E: 1.1,
  N: 2,
  D: 2,
  F: 2,
  B: 1.5,
  R: 0.5,
  P: 0.3,
  V: 1.25,
  A: 0.45,
  L: 1.15,
  C: 1,
  K: 1,
  Z: 1,
  X: 1,
  M: 1,
};

/** Parses typed letters ("en") into a line's four slots. Returns undefined for an unknown letter or too many. */
export function readSuffixes(typed: string): string[] | undefined {
  const letters = [...typed.trim().toUpperCase()];
  if (letters.length > 4 || letters.some((letter) => !Object.hasOwn(suffixMultipliers, letter))) return;
  return suffixSlots(letters);
}

export const suffixSlots = (letters: string[]): string[] =>
  Array.from({ length: 4 }, (_, slot) => letters[slot] ?? '');
