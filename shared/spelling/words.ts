/** A word of a text, and the offsets between which it stands. */
export interface Word {
  word: string;
  start: number;
  end: number;
}

/** Addresses are taken whole, so that their parts aren't read as words. */
const pieces = /[\w.+-]+@[\w.-]+|(?:https?:\/\/|www\.)\S+|[\p{L}\p{M}\p{N}_]+(?:['’-][\p{L}\p{M}\p{N}_]+)*/gu;
const writtenOut = /^[\p{L}\p{M}'’-]*[\p{Ll}\p{Lo}][\p{L}\p{M}'’-]*$/u;

/** The words of a text whose spelling can be judged. Codes, doses, addresses and abbreviations in capitals can't. */
export const wordsOf = (text: string): Word[] =>
  [...text.matchAll(pieces)].flatMap(({ 0: word, index }) =>
    word.length > 1 && writtenOut.test(word) ? [{ word, start: index, end: index + word.length }] : [],
  );

const LONGEST_WORD = 60;

/** A word as a dictionary keeps it, or "" for what is none. */
export function normalizeWord(text: string): string {
  const word = text.trim().normalize().replaceAll('’', "'");
  return word.length <= LONGEST_WORD && !/\s/.test(word) ? word : '';
}
