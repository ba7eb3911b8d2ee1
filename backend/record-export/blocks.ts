/*
 * Turns a list of paragraphs and tables into one HTML page. The small builders make paragraphs,
 * and `blocksHtml` sends each block by its `type` to the table or the paragraph writer, which
 * writes its runs or cells. Looks that belong to a kind of block sit in the style sheet under a
 * class, while looks set on a single block or run become inline styles, which win over the class.
 */
import { html, lines, type Printable } from '#shared/documents/html.ts';

/* The text sections of an export are built once as blocks, then written as HTML here or as Word in docx.ts. */

export type DocxBlock = Paragraph | Table;

export interface Paragraph {
  type: 'paragraph';
  runs: DocxRun[];
  style?: 'Title' | 'Heading1' | 'Heading2';
  bullet?: boolean;
  /** In points. */
  spaceBefore?: number;
  spaceAfter?: number;
  /** A multiple of a single line. */
  lineSpacing?: number;
  /**
   * The HTML writer doesn't read this. The Word writer puts a page break ahead of the paragraph.
   */
  pageBreakBefore?: boolean;
}

export interface Table {
  type: 'table';
  /**
   * A `grid` has lines between its rows. A `keyValue` table has none, and greys its first column.
   */
  variant: 'grid' | 'keyValue';
  header?: string[];
  rows: string[][];
  /** The relative width of each column. */
  columns: number[];
}

export interface DocxRun {
  text: string;
  bold?: boolean;
  italic?: boolean;
  caps?: boolean;
  /** Six hexadecimal digits. */
  color?: string;
  /** In points. */
  letterSpacing?: number;
  /**
   * Also in points. Word counts in half-points, so 10.5 is written there as 21.
   */
  size?: number;
}

/**
 * Without `type` and `runs`, a look that is spread last can't replace what the builders have set.
 */
type Look = Omit<Paragraph, 'type' | 'runs'>;

export const paragraph = (run: string | DocxRun, look?: Look): Paragraph => ({
  type: 'paragraph',
  runs: [typeof run === 'string' ? { text: run } : run],
  ...look,
});

/**
 * The space belongs to the bold run, since Word puts nothing between two runs.
 */
export const labelLine = (label: string, value: string, look?: Look): Paragraph => ({
  type: 'paragraph',
  runs: [{ text: `${label} `, bold: true }, { text: value }],
  ...look,
});

export const note = (text: string, look?: Look) => paragraph({ text, italic: true, color: '555555' }, look);

/** Returns a complete A4 document. */
export const blocksHtml = (blocks: readonly DocxBlock[]): string =>
  String(html`<!doctype html><html lang="fr"><head><meta charset="utf-8"><style>
@page { size: A4; margin: 20mm }
body { margin: 0; color: #1c1c1c; font: 11pt/1.3 Arial, sans-serif; overflow-wrap: anywhere }
p { margin: 0 0 6pt }
.Title { margin-bottom: 34pt; font-size: 22pt; font-weight: bold }
.Heading1 { margin: 18pt 0 8pt; font-size: 16pt; font-weight: bold; break-after: avoid }
.Heading2 { margin: 12pt 0 4pt; color: #555; font-weight: bold; break-after: avoid }
.bullet { display: list-item; margin: 0 0 3pt 24pt }
table { width: 100%; border-collapse: collapse; table-layout: fixed; font-size: 10pt }
th, td { padding: 1mm 2mm; text-align: left; vertical-align: top }
tr { break-inside: avoid }
th { border-bottom: 1pt solid #888; background: #f4f4f4 }
.grid td { border-bottom: .5pt solid #ddd }
.keyValue td:first-child { color: #555 }
</style></head><body>${blocks.map((block) => (block.type === 'table' ? tableHtml(block) : paragraphHtml(block)))}</body></html>`);

/**
 * Leaves out every falsy value, so a look that isn't set adds no rule and the class keeps its say.
 * A bare 0 would be dropped too, but a margin of 0 arrives as `0pt` and stays.
 */
const css = (rules: Record<string, string | number | false | undefined>) =>
  Object.entries(rules)
    .flatMap(([name, value]) => (value ? [`${name}:${value}`] : []))
    .join(';');
const points = (value?: number) => value !== undefined && `${value}pt`;

/**
 * Here `bullet` wins over `style` for the class. In Word a given style stays, and the bullet is
 * added to it.
 */
function paragraphHtml({ runs, style, bullet, spaceBefore, spaceAfter, lineSpacing }: Paragraph): Printable {
  const look = css({
    'margin-top': points(spaceBefore),
    'margin-bottom': points(spaceAfter),
    'line-height': lineSpacing,
  });
  return html`<p class="${bullet ? 'bullet' : style}" style="${look}">${runs.map(runHtml)}</p>`;
}

function runHtml({ text, bold, italic, caps, color, letterSpacing, size }: DocxRun): Printable {
  const look = css({
    'font-weight': bold && 'bold',
    'font-style': italic && 'italic',
    'text-transform': caps && 'uppercase',
    color: color && `#${color}`,
    'letter-spacing': points(letterSpacing),
    'font-size': points(size),
  });
  return html`<span style="${look}">${lines(text)} </span>`;
}

/**
 * The widths are used as percentages, so columns such as 30 and 70 should add up to 100. The Word
 * writer divides by their sum instead and takes any weights.
 */
const tableHtml = ({ variant, header, rows, columns }: Table): Printable =>
  html`<table class="${variant}">${columns.map((width) => html`<col style="width:${width}%">`)}
${header && html`<thead><tr>${header.map((text) => html`<th>${text}</th>`)}</tr></thead>`}
${rows.map((row) => html`<tr>${row.map((text) => html`<td>${lines(text)}</td>`)}</tr>`)}</table>`;
