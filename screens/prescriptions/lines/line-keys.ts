import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { isSameMedicine } from '../composer/selection.ts';

export interface KeyedLines {
  lines: readonly MedicationBlock[];
  keys: readonly number[];
}

/** Gives each line the key that it had before, so that the cursor stays in it when somebody else's change moves it. */
export function keyed(lines: readonly MedicationBlock[], before: KeyedLines): KeyedLines {
  const isSame = (place: number, from: number) => isSameMedicine(lines[place]!, before.lines[from]!);
  const isInPlace = (place: number, from: number) => place === from;
  const found: (number | undefined)[] = [];
  // What is left then is the line that was changed here.
  for (const isIt of [(...at: [number, number]) => isInPlace(...at) && isSame(...at), isSame, isInPlace])
    for (const place of lines.keys())
      found[place] ??= before.keys.find((key, from) => isIt(place, from) && !found.includes(key));
  let last = Math.max(-1, ...before.keys);
  return { lines, keys: found.map((key) => key ?? ++last) };
}
