/**
 * Encloses the end of each paragraph in a table, as JSON. An ordinary paragraph ends with "\r", and "\n" is a line break
 * within one.
 */
export const MARK = '\x07';

/** A tab in a paragraph that has tab stops of its own. */
export const OWN_TAB = '\v';

/** The end of a paragraph in a table. */
export interface ParagraphEnd {
  /** A table within a cell of another counts one more. */
  depth: number;
  /** "line" if its cell goes on. */
  ends: 'line' | 'cell' | 'row';
  /** Of a row: where its cells begin and end, in twentieths of a point. Missing if that isn't known. */
  edges?: number[];
  /** Of a row: the cells that are merged with the one above. */
  merged?: number[];
}

export interface Paragraph extends ParagraphEnd {
  text: string;
}

/**
 * The paragraphs of an old Word letter. One that stands in no table has a depth of 0. Blank lines at the end of a cell are
 * left out: as text, they would part it from the next cell.
 */
export function readParagraphs(text: string): Paragraph[] {
  const paragraphs: Paragraph[] = [];
  for (const [index, piece] of text.split(MARK).entries())
    if (index % 2) endParagraph(paragraphs, JSON.parse(piece));
    else for (const line of piece.split('\r')) paragraphs.push({ text: line, depth: 0, ends: 'line' });
  return paragraphs;
}

function endParagraph(paragraphs: Paragraph[], end: ParagraphEnd): void {
  const isInCell = (paragraph?: Paragraph) => paragraph?.depth === end.depth && paragraph.ends === 'line';
  let last = paragraphs.pop()!;
  if (end.ends === 'cell') {
    while (!last.text.trim() && isInCell(paragraphs.at(-1))) last = paragraphs.pop()!;
    last.text = last.text.trimEnd();
  }
  paragraphs.push({ ...last, ...end });
}

/** Writes the tables as plain text: each cell ends with a tab, and each row with a line break. */
export const writeTabs = (text: string, cellEnd = '\t'): string =>
  readParagraphs(text.replaceAll(OWN_TAB, '\t'))
    .map((paragraph) => paragraph.text + (paragraph.ends === 'cell' ? cellEnd : '\n'))
    .join('')
    .slice(0, -1);
