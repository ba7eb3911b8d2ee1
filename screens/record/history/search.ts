import type { Origin } from '#shared/records/aggregate.ts';
import { fold } from '#shared/text.ts';
import type { HistoryItem, HistoryLine } from './history-kind.ts';

const searchTexts = new WeakMap<HistoryItem, string>();

/** Every word must occur somewhere in the row, whatever its accents and case. */
export function matchesWords(item: HistoryItem, words: readonly string[]): boolean {
  if (!searchTexts.has(item)) searchTexts.set(item, fold(textsOf(item, item.lines()).join('\n')));
  return words.every((word) => searchTexts.get(item)!.includes(word));
}

const textsOf = ({ origin, author, title, marks = [] }: HistoryItem, lines: readonly HistoryLine[]) => [
  (author ?? origin)?.doctorName,
  title,
  ...marks,
  ...lines.flatMap(({ label, text, detail }) => [label, text, detail]),
];

/** Returns the ranges of a text at which any of the words occurs, in order and without overlaps. */
export function matchRanges(text: string, words: readonly string[]): [start: number, end: number][] {
  // Folding can change a character's length, so each folded position remembers its source.
  const pieces = text.split('').map(fold);
  const source = pieces.flatMap((piece, index) => Array.from(piece, () => index));
  const folded = pieces.join('');
  const ranges: [number, number][] = [];
  for (let at = 0; at < folded.length; at++) {
    const length = Math.max(0, ...words.map((word) => (folded.startsWith(word, at) ? word.length : 0)));
    if (!length) continue;
    const [start, end] = [source[at]!, source[at + length - 1]! + 1];
    const last = ranges.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else ranges.push([start, end]);
  }
  return ranges;
}

/** Lets the search read what was found in the extracted texts of documents. `found` has an excerpt by the row's key. */
export const withDocumentTexts = (
  items: readonly HistoryItem[],
  found: ReadonlyMap<string, string>,
  label: string,
): HistoryItem[] =>
  items.map((item) => {
    const text = item.document?.kind === 'files' && found.get(documentKey(item.origin, item.document.id));
    return text ? { ...item, lines: () => [...item.lines(), { label, text, isHidden: true }] } : item;
  });

export const documentKey = (origin: Pick<Origin, 'doctorCode'> | null, fileId: number | string): string =>
  `${origin?.doctorCode ?? ''}:${fileId}`;

/** Explains a match that lies only in text which the row doesn't show. */
export function hiddenMatchSnippet(item: HistoryItem, words: readonly string[]): HistoryLine | null {
  const lines = item.lines();
  const shown = fold(
    textsOf(
      item,
      lines.filter(({ isHidden }) => !isHidden),
    ).join('\n'),
  );
  const unseen = words.filter((word) => !shown.includes(word));
  for (const { label, text: whole } of unseen.length ? lines.filter(({ isHidden }) => isHidden) : []) {
    const text = whole.replace(/\s+/g, ' ').trim();
    const [match] = matchRanges(text, unseen);
    if (!match) continue;
    const [from, to] = [Math.max(0, match[0] - 30), match[1] + 60];
    return {
      label,
      text: `${from > 0 ? '…' : ''}${text.slice(from, to).trim()}${to < text.length ? '…' : ''}`,
    };
  }
  return null;
}
