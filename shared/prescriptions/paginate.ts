import { usable, wrap } from '../documents/fit.ts';

/** Lines of 9 pt on the first page and on the next ones, and a line's millimetres and characters. */
const cnsForm = { first: 44, next: 73, width: 112, characters: 61 };

/**
 * Spreads the entries of a prescription over its pages. An entry is a text that may have line breaks. It stays in one
 * piece, unless it would leave the first page empty or fits on no page.
 */
export function paginateTextLines(
  entries: readonly string[],
  { first, next, width, characters } = cnsForm,
): string[][] {
  const printedLines = (text: string) => wrap(text, width * usable, 9);
  // Capitals are wider than the count of characters assumes, so each line is measured too.
  const heightOf = (entry: string) =>
    entry
      .split(/\r\n?|\n/)
      .reduce(
        (sum, line) => sum + Math.max(Math.ceil(line.length / characters), printedLines(line).length),
        0,
      );

  const pages: string[][] = [];
  let room = 0;
  for (const entry of entries) {
    const isTooTall = heightOf(entry) > (pages.length ? next : first);
    for (const piece of isTooTall ? printedLines(entry) : [entry]) {
      const height = heightOf(piece);
      if (height > room) room = pages.push([]) === 1 ? first : next;
      pages.at(-1)!.push(piece);
      room -= height;
    }
  }
  return pages;
}
