/** One step of a line diff: the index of a line in the old text, in the new text, or in both. */
export type LinePair =
  { before: number; after: number } | { before: number; after: null } | { before: null; after: number };

/** Above this many cells, the changed middle is reported as replaced instead of being compared. */
const CELL_BUDGET = 1_000_000;

/**
 * Diffs two lists of lines by their longest common subsequence. Every line appears once, in text order. Where the
 * lists differ, the removed lines come before the added ones.
 */
export function alignLines(before: readonly string[], after: readonly string[]): LinePair[] {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;

  const oldMiddle = before.slice(head, before.length - tail);
  const newMiddle = after.slice(head, after.length - tail);
  const common = commonLengths(oldMiddle, newMiddle);
  const pairs: LinePair[] = Array.from({ length: head }, (_, index) => ({ before: index, after: index }));
  let [x, y] = [0, 0];
  while (x < oldMiddle.length || y < newMiddle.length) {
    if (oldMiddle[x] === newMiddle[y]) pairs.push({ before: head + x++, after: head + y++ });
    else if (y === newMiddle.length || (x < oldMiddle.length && common(x + 1, y) >= common(x, y + 1))) {
      pairs.push({ before: head + x++, after: null });
    } else pairs.push({ before: null, after: head + y++ });
  }
  for (let left = tail; left > 0; left--)
    pairs.push({ before: before.length - left, after: after.length - left });
  return pairs;
}

/** Returns how many lines the two lists have in common from a pair of positions on. */
function commonLengths(left: readonly string[], right: readonly string[]): (x: number, y: number) => number {
  if (left.length * right.length > CELL_BUDGET) return () => 0;
  const width = right.length + 1;
  const table = new Uint32Array((left.length + 1) * width);
  const at = (x: number, y: number) => table[x * width + y]!;
  for (let x = left.length - 1; x >= 0; x--) {
    for (let y = right.length - 1; y >= 0; y--) {
      table[x * width + y] =
        left[x] === right[y] ? at(x + 1, y + 1) + 1 : Math.max(at(x + 1, y), at(x, y + 1));
    }
  }
  return at;
}
