import { fold } from './text.ts';

/** Returns the best matches with at least this score, best first. An empty query matches nothing. */
export type FuzzySearch<Item> = (query: string, threshold: number, limit?: number) => Item[];

/**
 * Indexes a list once, for a search at every key. Scores run from 0 to 1, which is the exact text. Every word of the
 * query must begin a word of the item, lie inside one, or be a typing error away from it.
 */
export function fuzzySearch<Item>(items: readonly Item[], textOf: (item: Item) => string): FuzzySearch<Item> {
  // Far fewer words than items differ, so the costly comparison runs once for each distinct word.
  const ids = new Map<string, number>();
  const wordIds = items.map((item) =>
    wordsOf(textOf(item)).map((word) => ids.get(word) ?? ids.set(word, ids.size).size - 1),
  );
  const vocabulary = [...ids.keys()];

  return (query, threshold, limit = 30) => {
    const likenesses = wordsOf(query).map((typed) => vocabulary.map((word) => likeness(typed, word)));
    if (!likenesses.length) return [];
    const best: { score: number; index: number }[] = [];
    wordIds.forEach((words, index) => {
      const score = scoreOf(likenesses, words);
      if (!score || score < threshold || score <= (best[limit - 1]?.score ?? 0)) return;
      best.splice(best.findLastIndex((other) => other.score >= score) + 1, 0, { score, index });
      best.length = Math.min(best.length, limit);
    });
    return best.map(({ index }) => items[index]!);
  };
}

const wordsOf = (text: string): string[] => fold(text).match(/\p{L}+|\d+/gu) ?? [];

/** The worst word weighs most. Among equals, an item that begins like the query wins, then the shorter one. */
function scoreOf(likenesses: readonly number[][], words: readonly number[]): number {
  let [worst, sum] = [1, 0];
  for (const ofWord of likenesses) {
    let best = 0;
    for (const id of words) best = Math.max(best, ofWord[id]!);
    if (!best) return 0;
    worst = Math.min(worst, best);
    sum += best;
  }
  const start = likenesses[0]![words[0]!]!;
  const share = Math.min(1, likenesses.length / words.length);
  return (78 * worst + (10 * sum) / likenesses.length + 10 * start + 2 * share) / 100;
}

function likeness(typed: string, word: string): number {
  if (word.startsWith(typed)) return word.length === typed.length ? 1 : 0.9;
  // A number that is nearly the same is another dose.
  if (typed.length < 3 || typed < 'a') return 0;
  if (word.includes(typed)) return 0.7;
  if (typed.length >= 4 && beginsWithin(1, typed, word, 0, 0)) return 0.6;
  return typed.length >= 7 && beginsWithin(2, typed, word, 0, 0) ? 0.4 : 0;
}

/** Whether the word begins as typed, but for so many wrong, missing, extra or swapped letters. */
function beginsWithin(errors: number, typed: string, word: string, from: number, wordFrom: number): boolean {
  let [t, w] = [from, wordFrom];
  while (t < typed.length && typed[t] === word[w]) [t, w] = [t + 1, w + 1];
  if (t === typed.length) return true;
  return (
    errors > 0 &&
    (beginsWithin(errors - 1, typed, word, t + 1, w + 1) ||
      beginsWithin(errors - 1, typed, word, t + 1, w) ||
      beginsWithin(errors - 1, typed, word, t, w + 1) ||
      (typed[t] === word[w + 1] &&
        typed[t + 1] === word[w] &&
        beginsWithin(errors - 1, typed, word, t + 2, w + 2)))
  );
}
