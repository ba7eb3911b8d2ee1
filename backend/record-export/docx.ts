/*
 * Turns blocks into the bytes of a .docx file, which is a zip of XML parts. The body is written
 * block by block: paragraphs become runs, and the cells of a table go through the same paragraph
 * writer. Then docx-parts.ts adds the fixed parts, and everything is encoded and zipped in memory.
 * The XML is put together as strings, so typed text has to pass through `xmlText`, and children
 * have to be listed in the order that Word's schema fixes.
 */
import { strToU8, zipSync } from 'fflate';
import { escapeHtml } from '#shared/documents/html.ts';
import type { DocxBlock, DocxRun, Paragraph, Table } from './blocks.ts';
import { docxParts, WORD_NAMESPACE } from './docx-parts.ts';

/** Writes blocks as a Word document. */
export function buildDocxPackage(blocks: readonly DocxBlock[], title: string): Uint8Array {
  const parts = docxParts({
    document: docxDocumentXml(blocks),
    core: docxCoreProperties(title, new Date()),
  });
  // XML allows the declaration only at the very start of a part, so it is joined on here, once for
  // all of them.
  const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
  // The entries keep the order of the object's keys, with the content types first.
  return zipSync(
    Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(declaration + xml)])),
  );
}

/** A4 with margins of 2 cm, in twentieths of a point. */
const page = { width: 11906, height: 16838, margin: 1134 };
/**
 * 11906 less twice 1134 leaves 9638.
 */
const TABLE_WIDTH = page.width - 2 * page.margin;

/** Word refuses a whole document over one character that XML forbids. */
const xmlText = (text: string) => escapeHtml(text.replace(/(?![\t\n])[\p{Cc}\p{Cs}\ufffe\uffff]/gu, ''));
/**
 * Word takes whole numbers here: 6 points become 120.
 */
const twentieths = (points: number) => Math.round(points * 20);
/**
 * Skips falsy children, and returns an empty string when none is left, so that no empty element is
 * written. The order of the children is kept.
 */
const wrapped = (name: string, children: (string | false | undefined)[]) => {
  const xml = children.filter(Boolean).join('');
  return xml && `<w:${name}>${xml}</w:${name}>`;
};

function docxDocumentXml(blocks: readonly DocxBlock[]): string {
  const body = blocks.map((block, index) => {
    if (block.type === 'paragraph') return docxParagraph(block);
    // Word joins tables that touch, and a body can't end in one.
    return docxTable(block) + (blocks[index + 1]?.type === 'paragraph' ? '' : '<w:p/>');
  });
  // Gives `w:top="1134" w:right="1134"` and so on, one attribute for each side.
  const margins = ['top', 'right', 'bottom', 'left'].map((side) => `w:${side}="${page.margin}"`).join(' ');
  // The page setup has to be the last child of the body.
  return `<w:document ${WORD_NAMESPACE}><w:body>${body.join('')}<w:sectPr>
<w:pgSz w:w="${page.width}" w:h="${page.height}"/><w:pgMar ${margins} w:header="567" w:footer="567" w:gutter="0"/>
<w:cols w:space="708"/></w:sectPr></w:body></w:document>`;
}

function docxParagraph(block: Paragraph): string {
  // A bullet without a style of its own gets the list style. Without either, the value is falsy
  // and the paragraph falls back to Normal.
  const { bullet, style = bullet && 'ListParagraph', spaceBefore, spaceAfter, lineSpacing } = block;
  // A space of 0 is written, since it has to override the style's own space. Line spacing counts
  // in 240ths of a line, so 1.5 becomes 360.
  const spacing = [
    spaceBefore !== undefined && ` w:before="${twentieths(spaceBefore)}"`,
    spaceAfter !== undefined && ` w:after="${twentieths(spaceAfter)}"`,
    lineSpacing && ` w:line="${Math.round(lineSpacing * 240)}" w:lineRule="auto"`,
  ]
    .filter(Boolean)
    .join('');
  const properties = wrapped('pPr', [
    style && `<w:pStyle w:val="${style}"/>`,
    bullet && '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>',
    spacing && `<w:spacing${spacing}/>`,
  ]);
  // The break sits in a paragraph of its own, ahead of this one.
  const pageBreak = block.pageBreakBefore ? '<w:p><w:r><w:br w:type="page"/></w:r></w:p>' : '';
  return `${pageBreak}<w:p>${properties}${block.runs.map(docxRun).join('')}</w:p>`;
}

function docxRun({ text, bold, italic, caps, color, letterSpacing, size }: DocxRun): string {
  const properties = wrapped('rPr', [
    bold && '<w:b/><w:bCs/>',
    italic && '<w:i/><w:iCs/>',
    caps && '<w:caps/>',
    color && `<w:color w:val="${color}"/>`,
    letterSpacing !== undefined && `<w:spacing w:val="${twentieths(letterSpacing)}"/>`,
    size !== undefined && `<w:sz w:val="${Math.round(size * 2)}"/><w:szCs w:val="${Math.round(size * 2)}"/>`,
  ]);
  // Word ignores raw line breaks and tabs as layout, so each becomes an element: `a\nb` gives a
  // text, a break and a text. `preserve` keeps spaces at the ends of a piece, such as the one
  // after a label.
  const content = xmlText(text).replace(/\n|\t|[^\n\t]+/g, (piece) => {
    if (piece === '\n') return '<w:br/>';
    return piece === '\t' ? '<w:tab/>' : `<w:t xml:space="preserve">${piece}</w:t>`;
  });
  return `<w:r>${properties}${content}</w:r>`;
}

/**
 * Border sizes count in eighths of a point: 4 is half a point and 8 is one, as in the HTML.
 */
const rule = (side: string, size: number, color: string) =>
  `<w:${side} w:val="single" w:sz="${size}" w:space="0" w:color="${color}"/>`;
const gridBorders = wrapped('tblBorders', [rule('bottom', 4, 'DDDDDD'), rule('insideH', 4, 'DDDDDD')]);
const headerCell = `${wrapped('tcBorders', [rule('bottom', 8, '888888')])}<w:shd w:val="clear" w:color="auto" w:fill="F4F4F4"/>`;
/**
 * About 1 mm above and below and 2 mm at the sides, like the padding in the HTML.
 */
const cellMargins = wrapped(
  'tblCellMar',
  Object.entries({ top: 57, left: 113, bottom: 57, right: 113 }).map(
    ([side, width]) => `<w:${side} w:w="${width}" w:type="dxa"/>`,
  ),
);

function docxTable({ variant, header, rows, columns }: Table): string {
  const sum = (numbers: number[]) => numbers.reduce((total, each) => total + each, 0);
  // Weights of 1 and 2 give 3212 for the first column, rounded down, and the last takes the
  // remaining 6426. The sum is then exactly the table's width.
  const widths = columns.slice(0, -1).map((weight) => Math.floor((TABLE_WIDTH * weight) / sum(columns)));
  widths.push(TABLE_WIDTH - sum(widths));
  // The widths decide how many cells a row has: a short row is filled up with empty cells, and
  // surplus texts are dropped.
  const cells = (texts: string[], isHeader: boolean) =>
    widths.map((width, column) => {
      const color = variant === 'keyValue' && column === 0 ? '555555' : undefined;
      const runs = [{ text: texts[column] ?? '', bold: isHeader, color, size: 10 }];
      // A cell must hold at least one paragraph, even when empty. The 0 takes away the 6 points
      // that paragraphs get by default.
      return wrapped('tc', [
        wrapped('tcPr', [`<w:tcW w:w="${width}" w:type="dxa"/>`, isHeader && headerCell]),
        docxParagraph({ type: 'paragraph', runs, spaceAfter: 0 }),
      ]);
    });
  return wrapped('tbl', [
    wrapped('tblPr', [
      `<w:tblW w:w="${TABLE_WIDTH}" w:type="dxa"/>`,
      variant === 'grid' && gridBorders,
      '<w:tblLayout w:type="fixed"/>',
      cellMargins,
    ]),
    wrapped(
      'tblGrid',
      widths.map((width) => `<w:gridCol w:w="${width}"/>`),
    ),
    header && wrapped('tr', ['<w:trPr><w:tblHeader/></w:trPr>', ...cells(header, true)]),
    ...rows.map((row) => wrapped('tr', cells(row, false))),
  ]);
}

/**
 * Created and modified are the same moment, as the file is new.
 */
function docxCoreProperties(title: string, time: Date): string {
  // Cuts the fraction of the second: `10:00:00.123Z` becomes `10:00:00Z`.
  const moment = time.toISOString().replace(/\.\d+/, '');
  return `<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"
 xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/"
 xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:title>${xmlText(title)}</dc:title>
<dcterms:created xsi:type="dcterms:W3CDTF">${moment}</dcterms:created>
<dcterms:modified xsi:type="dcterms:W3CDTF">${moment}</dcterms:modified></cp:coreProperties>`;
}
