import { fold } from './text.ts';

export interface Found<Item> {
  /** Best first. */
  items: Item[];
  /** The first one is surely what was typed, so that Enter may take it. */
  isSure: boolean;
  /** How many of the first ones are surely what was typed, those with a typing error only if none is without. */
  sure: number;
}

/** Returns the best matches with at least this score. An empty query matches nothing. */
export type FuzzySearch<Item> = (query: string, threshold: number, limit?: number) => Found<Item>;

interface Options<Item> {
  /**
   * When an item is surely meant: a product if its first numbers are the typed ones, so that another strength isn't, and
   * never by a dose; an analysis if it has the typed numbers. Each typed word must begin one of the item's words. Among
   * products that match equally, the first one of the list wins.
   */
  kind?: 'product' | 'analysis';
  /** A lone word of four letters may have a typing error, too. In a long list, "kiné" would then be Zineryt. */
  forgivesShort?: boolean;
  /** Puts an item after the others that are meant as surely. */
  isSecondary?(item: Item): boolean;
}

/**
 * Indexes a list once, for a search at every key. Scores run from 0 to 1, which is the exact text. Every word of the
 * query must begin a word of the item, lie inside one, or be a typing error away from it. What is surely meant comes first,
 * and `sure` counts it.
 */
export function fuzzySearch<Item>(
  items: readonly Item[],
  textOf: (item: Item) => string,
  { kind, forgivesShort = false, isSecondary = () => false }: Options<Item> = {},
): FuzzySearch<Item> {
  // Far fewer words than items differ, so the costly comparison runs once for each distinct word.
  const ids = new Map<string, number>();
  const wordIds = items.map((item) =>
    wordsOf(textOf(item)).map((word) => ids.get(word) ?? ids.set(word, ids.size).size - 1),
  );
  const vocabulary = [...ids.keys()];
  const plain = vocabulary.map(withoutHyphen);
  const isNumber = vocabulary.map(startsWithDigit);

  /**
   * How many typing errors are in the typed words, of which `likenesses` tells how each is like the vocabulary, if they
   * surely name these words.
   */
  function errorsIn(typed: readonly string[], likenesses: readonly number[][], words: readonly number[]) {
    const numbers = words.filter((id) => isNumber[id]);
    let [numbersBefore, errors] = [0, 0];
    const isMeant = typed.every((word, index) => {
      const ofWord = likenesses[index]!;
      if (startsWithDigit(word)) {
        const number = numbersBefore++;
        return kind === 'product'
          ? vocabulary[numbers[number]!] === word
          : numbers.some((id) => vocabulary[id] === word);
      }
      // "Co-amoxicilline" isn't amoxicilline: what follows a hyphen counts only after the word before it.
      const candidates = words.filter(
        (id, place) =>
          kind === 'analysis' ||
          vocabulary[id] === plain[id] ||
          (index > 0 && likenesses[index - 1]![words[place - 1]!]! >= BEGINS),
      );
      const best = Math.max(...candidates.map((id) => ofWord[id]!));
      // The "co" of "co-bisoprolol" isn't the beginning of "comprimés".
      const isPrefix = kind === 'product' && word.length < 3 && typed[index + 1]?.startsWith('-');
      if (best >= (isPrefix ? 1 : BEGINS)) return true;
      // The "soir" of "le soir" isn't "sirop". A strength tells that "bsio 5" is bisoprolol.
      const mayBeShort = index === 0 && (typed.length > 1 || forgivesShort);
      if (kind !== 'product' || (word.length < 5 && !mayBeShort)) return false;
      return candidates.some((id) => ofWord[id] === ONE_ERROR) && errors++ === 0;
    });
    return isMeant ? errors : null;
  }

  // Somebody may have typed a dose in place of a name before. "10 séances de kinésithérapie" is none.
  const isDose = items.map((item) => isSecondary(item) && typedDose.test(fold(textOf(item))));
  /** "1-alpha" names 1-Alpha, whose own name begins like a dose. */
  const isNamedSo = ([first, second]: readonly number[], [number, next]: readonly number[][]) =>
    number![first!] === 1 && !!next && next[second!]! >= ONE_ERROR;

  return (query, threshold, limit = 30) => {
    const typed = wordsOf(query);
    const likenesses = typed.map((word, index) =>
      plain.map((other) => likeness(withoutHyphen(word), other, index === typed.length - 1)),
    );
    const isDoseTyped = kind === 'product' && beginsLikeDose.test(query);
    const best: { rank: number; index: number; errors: number | null }[] = [];
    if (typed.length)
      wordIds.forEach((words, index) => {
        const match = scoreOf(likenesses, words);
        const share = 2 * Math.min(1, typed.length / words.length);
        if (!match || (match + share) / 100 < threshold) return;
        // Among equals the shorter text wins, but a product by its place: another strength must not win by its package.
        const score = (kind === 'product' ? match : match + share) / 100;
        const last = best[limit - 1]?.rank ?? 0;
        // One letter begins a word of nearly every item, and the list is soon full of better ones.
        if (score + 2 <= last) return;
        const mayBeMeant = !isDose[index] && (!isDoseTyped || isNamedSo(words, likenesses));
        const errors = kind && mayBeMeant ? errorsIn(typed, likenesses, words) : null;
        const sureness = errors === null ? 0 : isSecondary(items[index]!) ? 1 : 2;
        const rank = sureness + score;
        if (rank <= last) return;
        best.splice(best.findLastIndex((other) => other.rank >= rank) + 1, 0, { rank, index, errors });
        best.length = Math.min(best.length, limit);
      });
    const errors = best[0]?.errors ?? null;
    const others = best.findIndex((other) => other.errors !== errors);
    const sure = errors === null ? 0 : others < 0 ? best.length : others;
    return { items: best.map(({ index }) => items[index]!), isSure: sure > 0, sure };
  };
}

/** "2,5 ml", "½ comprimé" and "un comprimé" name no medicine, though some have that number and form. */
const beginsLikeDose = /^[^\p{L}\p{N}]*(\p{N}|(une?|eine?|deux|trois|demi|midi|soir)(?!\p{L}))/iu;

/** How a folded dose begins. "10 compresses" is none. */
const typedDose =
  /^(\p{N}[\p{N}.,/ -]*|((une?|eine?|deux|trois|demi) )+)(ml\b|mg\b|x\b|fois|mal\b|comp(?!resse)|cpr?\b|gelul|caps|kaps|tabl|gout|tropf|sachet|supp|mesur|bouff|cuill|matin|midi|soir|morgen|abend)/u;

/**
 * The folded words and numbers of a text. "25 000", "25.000" and "25000" are one number, and so are "2,5" and "2.50".
 * A word after a hyphen keeps it.
 */
export const wordsOf = (text: string): string[] =>
  fold(text)
    .replace(/(?<=\d)[ .\u00a0\u202f](?=000(?!\d))/g, '')
    .replace(/\d+[.,]\d+/g, (decimal) => String(Number(decimal.replace(',', '.'))))
    .match(/(?<=[\p{L}\d])-\p{L}+|\p{L}+|\d+(?:\.\d+)?/gu) ?? [];

const withoutHyphen = (word: string): string => word.replace('-', '');
export const startsWithDigit = (word: string): boolean => word < 'a' && !word.startsWith('-');

/** The worst word weighs most. Among equals, an item that begins like the query wins. Up to 98. */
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
  return 78 * worst + (10 * sum) / likenesses.length + 10 * start;
}

const [BEGINS, ONE_ERROR] = [0.9, 0.6];

function likeness(typed: string, word: string, isLast: boolean): number {
  if (word === typed) return 1;
  // A number that is nearly the same is another dose. Only the last one may still grow.
  if (typed < 'a') return isLast && word.startsWith(typed) ? BEGINS : 0;
  if (word.startsWith(typed)) return BEGINS;
  if (typed.length < 3) return 0;
  if (word.includes(typed)) return 0.7;
  if (typed.length >= 4 && beginsWithin(1, typed, word, 0, 0)) return ONE_ERROR;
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
