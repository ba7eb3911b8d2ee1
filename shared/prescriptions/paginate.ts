import { usable, wrap } from '../documents/fit.ts';

const FIRST_PAGE_LINES = 44;
const NEXT_PAGE_LINES = 73;
const CHARACTERS_PER_LINE = 61;

/**
 * Spreads the entries of a prescription over its pages. An entry is a text that may have line breaks. It stays in one
 * piece, unless it would leave the first page empty or fits on no page.
 */
export function paginateTextLines(entries: readonly string[]): string[][] {
  const pages: string[][] = [];
  let room = 0;
  const place = (entry: string) => {
    const height = heightOf(entry);
    if (height > room) room = pages.push([]) === 1 ? FIRST_PAGE_LINES : NEXT_PAGE_LINES;
    pages.at(-1)!.push(entry);
    room -= height;
  };
  for (const entry of entries) {
    const isTooTall = heightOf(entry) > (pages.length ? NEXT_PAGE_LINES : FIRST_PAGE_LINES);
    for (const piece of isTooTall ? printedLines(entry) : [entry]) place(piece);
  }
  return pages;
}

const printedLines = (text: string) => wrap(text, 112 * usable, 9);

/** Capitals are wider than the count of characters assumes, so each line is measured too. */
const heightOf = (entry: string): number =>
  entry
    .split(/\r\n?|\n/)
    .reduce(
      (sum, line) => sum + Math.max(Math.ceil(line.length / CHARACTERS_PER_LINE), printedLines(line).length),
      0,
    );
