import { MARK, OWN_TAB, type Paragraph, readParagraphs, writeTabs } from '#shared/files/word-tables.ts';

/** Stands for a picture, a comment or a form field without a text, which aren't drawn. */
const OBJECT = '\ufffc';
/** A symbol that only its own font shows. */
const UNKNOWN = '\ufffd';
const STRUCK_OUT = /(?<!~)~~([^~\n]+)~~(?!~)/;

/** Laying out more would block the window. */
const MOST_PARAGRAPHS = 10_000;
const MOST_COLUMNS = 100;

/** Whether a line has several columns at tab stops of its own. Tabs before its text only indent it. */
function hasOwnColumns(line: string): boolean {
  const before = line.slice(0, line.lastIndexOf(OWN_TAB));
  return before.includes(OWN_TAB) && before.trim() !== '';
}

/** Text that was put behind another with blanks. */
const BEHIND_BLANKS = /\S[ \xa0]{3,}\S/;
/** Two blanks may also stand behind a sentence. */
const GAP = /(?:\t|(?<![.!])[ \xa0]{2}|[ \xa0]{3})\s*/;

/**
 * Whether several lines have columns that were made with blanks: how wide these are depends on the letter's font. With one
 * column, such as a list of names and values, nothing can stand under another heading.
 */
const hasBlankColumns = (lines: string[]): boolean =>
  lines.filter((line) => BEHIND_BLANKS.test(line)).length >= 3 &&
  lines.some((line) => line.trimEnd().split(GAP).length > 2);

/**
 * Draws the text and tables of a ".doc" file below its letterhead. Returns whether nothing is missing, and each cross stands
 * under its heading.
 */
export function drawWord97(letterhead: string, letter: string, page: HTMLElement): boolean {
  const text = [letterhead, letter].filter(Boolean).join('\r\r');
  const lines = letter.replaceAll(MARK, '\n').split(/[\r\n]/);
  // The places of these tab stops aren't known: a cross could stand under another heading.
  const isInColumns = lines.some(hasOwnColumns);
  const paragraphs = readParagraphs(text.replaceAll(OWN_TAB, isInColumns ? ' | ' : '\t'));
  const isWhole =
    !text.includes(OBJECT) && !text.includes(UNKNOWN) && !isInColumns && !hasBlankColumns(lines);
  if (paragraphs.length > MOST_PARAGRAPHS) {
    page.append(...drawText(writeTabs(text, ' | '), false));
    return isWhole && !text.includes(MARK);
  }
  page.append(...drawParagraphs(paragraphs, 0));
  return isWhole && !page.querySelector(`.${UNPLACED}`);
}

/** A row whose cells have no known places. */
const UNPLACED = 'unplaced';

type Drawn = (string | HTMLElement)[];

const drawText = (text: string, isInCell: boolean): Drawn =>
  text
    .replaceAll(OBJECT, '[…]')
    .split(STRUCK_OUT)
    .flatMap((piece, index) => {
      const drawn = isInCell ? drawNumbers(piece) : [piece];
      return index % 2 ? element('s', drawn) : drawn;
    });

/** In characters. A longer line, address or list of numbers may break, or the page would grow until nobody can read it. */
const LONGEST = 50;
const UNBROKEN = new RegExp(`(\\S{${LONGEST}}|\\d+(?:[ ,./-]\\d+)+)`);

/** A number with blanks or hyphens stays on one line in an element of its own, however narrow its cell is. */
const drawNumbers = (text: string): Drawn =>
  text.split(UNBROKEN).flatMap((piece, index) => {
    if (index % 2 === 0) return piece;
    return piece.length < LONGEST ? element('span', [piece]) : [piece, element('wbr', [])];
  });

function element<Name extends keyof HTMLElementTagNameMap>(name: Name, content: Drawn) {
  const created = document.createElement(name);
  created.append(...content.filter(Boolean));
  return created;
}

/** Draws the paragraphs of a page or a cell. Those that are deeper stand in a table. */
function drawParagraphs(paragraphs: Paragraph[], depth: number): Drawn {
  const drawn: Drawn = [];
  for (let at = 0; at < paragraphs.length; ) {
    const first = at++;
    if (paragraphs[first]!.depth <= depth) {
      const isLast = at === paragraphs.length;
      drawn.push(...drawText(paragraphs[first]!.text, depth > 0), isLast ? '' : '\n');
      continue;
    }
    while (at < paragraphs.length && paragraphs[at]!.depth > depth) at++;
    drawn.push(drawTable(readRows(paragraphs.slice(first, at), depth + 1)));
  }
  return drawn;
}

interface Row {
  cells: Drawn[];
  edges: number[];
  merged: number[];
}

function readRows(paragraphs: Paragraph[], depth: number): Row[] {
  const rows: Row[] = [];
  const cells: Drawn[] = [];
  let inCell: Paragraph[] = [];
  const endCell = () => {
    if (inCell.length) cells.push(drawParagraphs(inCell, depth));
    inCell = [];
  };
  for (const paragraph of paragraphs) {
    const { ends, edges = [], merged = [], text } = paragraph;
    const isRowEnd = ends === 'row' && paragraph.depth === depth;
    // A row's own end has no text, unless the end of its last cell is missing.
    if (!isRowEnd || text) inCell.push(paragraph);
    if (isRowEnd || (ends === 'cell' && paragraph.depth === depth)) endCell();
    if (isRowEnd && cells.length) rows.push({ cells: cells.splice(0), edges, merged });
  }
  endCell();
  if (cells.length) rows.push({ cells, edges: [], merged: [] });
  return rows;
}

/** Edges that are less than two points apart are meant to be one. */
const NEAREST = 40;

/** Each cell spans the columns between its edges, so that one that is wider than another stands right, too. */
function drawTable(rows: Row[]): HTMLElement {
  const edges = rows.flatMap((row) => (row.edges.length === row.cells.length + 1 ? row.edges : []));
  const columns: number[] = [];
  for (const edge of edges.sort((one, other) => one - other))
    if (!columns.length || edge - columns.at(-1)! >= NEAREST) columns.push(edge);
  if (columns.length > MOST_COLUMNS) columns.length = 0;
  const widths = columns.slice(1).map((edge, index) => {
    const column = element('col', []);
    column.style.width = `${(edge - columns[index]!) / 20}pt`;
    return column;
  });
  return element('table', [element('colgroup', widths), ...rows.map((row) => drawRow(row, columns))]);
}

function drawRow({ cells, edges, merged }: Row, columns: number[]): HTMLElement {
  const places = edges.map((edge) => columns.findLastIndex((column) => column <= edge));
  const spanOf = (index: number) => places[index + 1]! - places[index]!;
  const hasPlaces =
    edges.length === cells.length + 1 &&
    cells.every((cell, index) => spanOf(index) >= (cell.join('').trim() ? 1 : 0));
  if (!hasPlaces) {
    const line = cells.flatMap((cell, index) => (index ? [' | ', ...cell] : cell));
    return element('tr', [drawCell(line, columns.length - 1, UNPLACED)]);
  }
  const gap = places[0]! > 0 ? [drawCell([], places[0]!, 'gap')] : [];
  const drawn = cells.flatMap((cell, index) => {
    const span = spanOf(index);
    return span ? drawCell(cell, span, merged.includes(index) ? 'merged' : '') : [];
  });
  return element('tr', [...gap, ...drawn]);
}

function drawCell(content: Drawn, span: number, className: string) {
  const cell = element('td', content);
  cell.colSpan = span;
  cell.className = className;
  return cell;
}
