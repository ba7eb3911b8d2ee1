/*
 * Prints summaries in a worker, either one patient's form or a list of several summaries, and
 * returns the bytes of a PDF. A form starts from the template: each place on it looks up its value
 * by id and gets a cross or one line of text, and the extra lines then flow onto A4 pages added at
 * the end. The list is drawn on blank pages with fixed columns. Both embed their fonts into their
 * own document first, as text is measured and drawn with them.
 */
import { PageSizes, PDFDocument, type PDFFont, rgb } from '@cantoo/pdf-lib';
import type { ExtraLine, SummaryValues } from '#shared/esante/summary/values.ts';
import { serveTasks } from '../../core/processes/worker.ts';
import { embedFonts } from './fonts.ts';
import { readTemplate } from './template.ts';

const black = rgb(0, 0, 0);
const MARGIN = 50;

/** Writes the values into the form, and further lines on pages behind it. */
async function fillForm({ fields, extras }: SummaryValues): Promise<Uint8Array> {
  const template = readTemplate();
  const pdf = await PDFDocument.load(template.pdf);
  const [font, bold] = (await embedFonts(pdf)) as [PDFFont, PDFFont];
  const pages = pdf.getPages();
  for (const { id, page: number, type, rect } of template.places) {
    // Pages are numbered from 1 in the field map but from 0 in the array.
    const [value, page] = [fields[id], pages[number - 1]];
    if (!value || !page) continue;
    const [left, bottom, right, top] = rect;
    if (type !== 'T') {
      // The cross is centred by taking off 4 points each way: a box from 100 to 110 gets its X at
      // 101.
      if (value === true)
        page.drawText('X', {
          x: (left + right) / 2 - 4,
          y: (bottom + top) / 2 - 4,
          size: 12,
          font,
          color: black,
        });
    } else if (typeof value === 'string') {
      let size = 9;
      // Shrinks the text in half points until it fits with 5 points to spare, but never below 5,
      // where a longer value runs past its box.
      while (size > 5 && font.widthOfTextAtSize(value, size) > right - left - 5) size -= 0.5;
      const y = bottom + (top - bottom - font.heightAtSize(size)) / 2 + size * 0.2;
      page.drawText(value.replace(/\s+/g, ' '), { x: left, y, size, font, color: black });
    }
  }
  if (extras.length) writeExtras(pdf, extras, font, bold);
  // PDF/A-1 builds on PDF 1.4, which has no object streams.
  return pdf.save({ useObjectStreams: false });
}

function writeExtras(pdf: PDFDocument, extras: readonly ExtraLine[], font: PDFFont, bold: PDFFont): void {
  const width = PageSizes.A4[0] - 2 * MARGIN;
  let page = pdf.addPage(PageSizes.A4);
  let y = PageSizes.A4[1] - MARGIN;
  const write = (text: string, size: number, its: PDFFont) => {
    // Text of size 9 moves to a new page once y is under 59.
    if (y < MARGIN + size) {
      page = pdf.addPage(PageSizes.A4);
      y = PageSizes.A4[1] - MARGIN;
    }
    page.drawText(text, { x: MARGIN, y, size, font: its, color: black });
    y -= size * 1.6;
  };
  write('Résumé patient adulte : suite', 14, bold);
  let title = '';
  for (const line of extras) {
    // Lines of one title must follow each other, or the title is printed again.
    if (line.title !== title) {
      title = line.title;
      y -= 8;
      write(title, 11, bold);
    }
    for (const part of wrapped(line.text, width, font)) write(part, 9, font);
  }
}

function wrapped(text: string, width: number, font: PDFFont): string[] {
  const lines: string[] = [];
  for (const word of text.split(/\s+/)) {
    // The width is measured at size 9, the size at which these lines are written. A single word
    // wider than the page still gets a line of its own.
    const longer = lines.length ? `${lines.at(-1)} ${word}` : word;
    if (lines.length && font.widthOfTextAtSize(longer, 9) <= width) lines[lines.length - 1] = longer;
    else lines.push(word);
  }
  return lines;
}

export interface ListedSummary {
  surname: string;
  name: string;
  matricule: string;
  /** As printed. */
  sentOn: string;
}

const columns = [
  { title: 'Nom', x: 50, of: ({ surname }: ListedSummary) => surname.slice(0, 20) },
  { title: 'Prénom', x: 200, of: ({ name }: ListedSummary) => name.slice(0, 16) },
  { title: 'Matricule', x: 320, of: ({ matricule }: ListedSummary) => matricule.slice(0, 18) },
  { title: 'Envoyé le', x: 460, of: ({ sentOn }: ListedSummary) => sentOn },
];

async function printList(rows: readonly ListedSummary[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const [font, bold] = (await embedFonts(pdf)) as [PDFFont, PDFFont];
  const newPage = () => {
    const page = pdf.addPage([595, 842]);
    page.drawText('Résumé patient adulte', { x: 50, y: 792, size: 16, font: bold });
    for (const { title, x } of columns) page.drawText(title, { x, y: 752, size: 10, font: bold });
    const line = { thickness: 0.5, color: rgb(0.5, 0.5, 0.5) };
    page.drawLine({ start: { x: 50, y: 747 }, end: { x: 545, y: 747 }, ...line });
    return page;
  };
  let page = newPage();
  let y = 729;
  for (const row of rows) {
    // Rows stand at 729, 711 and so on down to 81, so a page holds 37.
    if (y < 68) {
      page = newPage();
      y = 729;
    }
    for (const { x, of } of columns) page.drawText(of(row), { x, y, size: 9, font });
    y -= 18;
  }
  return pdf.save();
}

export const printTasks = serveTasks({ fillForm, printList });
