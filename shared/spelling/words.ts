/** A word of a text, and the offsets between which it stands. */
export interface Word {
  word: string;
  start: number;
  end: number;
}

/** Addresses are taken whole, so that their parts aren't read as words. */
const pieces = /[\w.+-]+@[\w.-]+|(?:https?:\/\/|www\.)\S+|[\p{L}\p{M}\p{N}_]+(?:['’-][\p{L}\p{M}\p{N}_]+)*/gu;
const writtenOut = /^[\p{L}\p{M}'’-]*[\p{Ll}\p{Lo}][\p{L}\p{M}'’-]*$/u;

const LONGEST_WORD = 60;

/** The words of a text whose spelling can be judged. Codes, doses, addresses and abbreviations in capitals can't. */
export const wordsOf = (text: string): Word[] =>
  [...text.matchAll(pieces)].flatMap(({ 0: word, index }) =>
    word.length > 1 && word.length <= LONGEST_WORD && writtenOut.test(word)
      ? [{ word, start: index, end: index + word.length }]
      : [],
  );

/** A word as a dictionary keeps it, or "" for what is none. */
export function normalizeWord(text: string): string {
  const word = text.trim().normalize().replaceAll('’', "'");
  return word.length <= LONGEST_WORD && !/\s/.test(word) ? word : '';
}

/** What French shortens before a vowel: the "d'" of "d'Augmentin". */
export const elisionOf = (word: string): string =>
  /^(?:[cdjlmnst]|(?:jus|lors|puis|quoi)?qu)['’]/i.exec(word)?.[0] ?? '';

/** How a word is looked up in a list of names: as a whole, and without its elision. */
export function lookUpForms(word: string): string[] {
  const whole = normalizeWord(word).toLowerCase();
  return [whole, whole.slice(elisionOf(whole).length)];
}
