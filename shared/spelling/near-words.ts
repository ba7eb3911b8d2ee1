import { fold } from '../text.ts';

/** The candidates that differ from a word by at most two typing mistakes, nearest first. */
export function nearWords(word: string, candidates: Iterable<string>, most: number): string[] {
  const typed = word.toLowerCase();
  const allowed = allowedMistakes(typed);
  const found: { candidate: string; mistakes: number }[] = [];
  for (const candidate of candidates) {
    if (Math.abs(candidate.length - typed.length) > allowed) continue;
    const mistakes = countMistakes(typed, candidate.toLowerCase(), allowed);
    if (mistakes <= allowed) found.push({ candidate, mistakes });
  }
  return found
    .sort((a, b) => a.mistakes - b.mistakes)
    .slice(0, most)
    .map(({ candidate }) => candidate);
}

/**
 * The same words, those with the fewest mistakes first. Among equals, those that only differ in their vowels or doubled
 * letters, since most mistakes are of that kind.
 */
export function likeliestFirst(word: string, suggestions: readonly string[]): string[] {
  const typed = asTyped(word);
  const rank = (suggestion: string) =>
    countMistakes(typed, asTyped(suggestion), 3) +
    (consonantsOf(suggestion) === consonantsOf(word) ? 0 : 0.5) +
    (hasCapital(suggestion) === hasCapital(word) ? 0 : 0.25);
  return suggestions.toSorted((a, b) => rank(a) - rank(b));
}

/** Few keyboards have an "œ", so it is no mistake to write "oe". */
const asTyped = (word: string): string => word.toLowerCase().replaceAll('œ', 'oe').replaceAll('æ', 'ae');

const hasCapital = (word: string): boolean => /\p{Lu}/u.test(word);

const consonantsOf = (word: string): string => fold(word).replace(/[aeiouy'’ -]|(.)(?=\1)/g, '');

/** In a short word, two mistakes can turn it into any other. */
export const allowedMistakes = (word: string): number => (word.length < 5 ? 1 : 2);

/** The missing, additional, wrong and swapped letters. Stops counting above `most`. */
export function countMistakes(a: string, b: string, most: number): number {
  let [beforeLast, last]: [number[], number[]] = [[], Array.from({ length: b.length + 1 }, (_, at) => at)];
  for (let i = 1; i <= a.length; i++) {
    const row = [i];
    for (let j = 1; j <= b.length; j++) {
      const isSame = a[i - 1] === b[j - 1];
      let mistakes = Math.min(last[j]! + 1, row[j - 1]! + 1, last[j - 1]! + Number(!isSame));
      if (i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1])
        mistakes = Math.min(mistakes, beforeLast[j - 2]! + 1);
      row.push(mistakes);
    }
    if (Math.min(...row) > most) return most + 1;
    [beforeLast, last] = [last, row];
  }
  return last[b.length]!;
}
