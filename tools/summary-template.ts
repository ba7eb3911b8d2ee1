// Draws the template of the patient summary, and the map of its fields, from the table of fields:
// `node tools/summary-template.ts`. The official form and its map take their place in resources/esante/.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument, type PDFPage, rgb } from '@cantoo/pdf-lib';
import { embedFonts } from '#backend/esante/summary/fonts.ts';
import { FIELD_MAP, type FieldPlace, TEMPLATE } from '#backend/esante/summary/template.ts';
import { type SummaryField, summarySections } from '#shared/esante/summary/fields.ts';

const [WIDTH, HEIGHT] = [595, 842];
const MARGIN = 40;
const ROW = 30;
const LABEL_WIDTH = 95;
const grey = rgb(0.35, 0.35, 0.35);

const pdf = await PDFDocument.create();
// With both dates pinned to the epoch, the time of a run doesn't get into these two fields.
pdf.setCreationDate(new Date(0));
pdf.setModificationDate(new Date(0));
const [font, bold] = await embedFonts(pdf);
const places: FieldPlace[] = [];
let page!: PDFPage;
/**
 * The height still free above the page's bottom edge, since PDF coordinates count upwards. It
 * starts at 0 so that the first call of `need` adds a page, and `page` is set before anything
 * draws on it.
 */
let y = 0;

/**
 * Starts a page unless the height fits strictly above the bottom margin: a row of 30 at y = 70
 * would end exactly at 40, so it moves to a new page at y = 802.
 */
function need(height: number): void {
  if (y - height > MARGIN) return;
  page = pdf.addPage([WIDTH, HEIGHT]);
  y = HEIGHT - MARGIN;
}

function draw({ id, label, name, choice, from }: SummaryField, x: number, width: number): void {
  // A box is 11 points square with its label to the right; any other field is 14 high with its
  // label above and a gap of 8 after it.
  const isBox = choice !== undefined || (from !== undefined && [17, 18].includes(id));
  const rect: FieldPlace['rect'] = isBox ? [x, y - 22, x + 11, y - 11] : [x, y - 24, x + width - 8, y - 10];
  const [left, bottom, right, top] = rect;
  const box = { x: left, y: bottom, width: right - left, height: top - bottom };
  page.drawRectangle({ ...box, borderColor: grey, borderWidth: 0.5 });
  const at = isBox ? { x: x + 15, y: y - 20 } : { x, y: y - 7 };
  page.drawText(label.french, { ...at, size: isBox ? 8 : 6.5, font, color: grey });
  // A name makes the field 'T' even when it is drawn as a box. Pages count from 1.
  places.push({ id, page: pdf.getPageCount(), type: name || !isBox ? 'T' : choice ? 'R' : 'C', rect });
}

need(HEIGHT);
page.drawText('Résumé patient adulte', { x: MARGIN, y: y - 14, size: 16, font: bold });
page.drawText('Modèle d’exemple : remplacez-le par le formulaire officiel.', {
  ...{ x: MARGIN + 200, y: y - 12, size: 8, font, color: grey },
});
y -= 30;
for (const { title, rows } of summarySections) {
  // Asks for the title and its first row together, so that no title is left alone at the foot of a
  // page.
  need(24 + ROW);
  page.drawText(title.french, { x: MARGIN, y: y - 13, size: 11, font: bold });
  y -= 20;
  for (const { label, fields } of rows) {
    need(ROW);
    if (label) page.drawText(label.french, { x: MARGIN, y: y - 20, size: 8, font: bold });
    const start = MARGIN + (label ? LABEL_WIDTH : 0);
    // The fields share what the row label leaves: three beside a label get 420 / 3 = 140 each.
    const width = (WIDTH - MARGIN - start) / fields.length;
    for (const [index, field] of fields.entries()) draw(field, start + index * width, width);
    y -= ROW;
  }
  y -= 6;
}

const folder = join(import.meta.dirname, '..', 'resources', 'esante');
mkdirSync(folder, { recursive: true });
writeFileSync(join(folder, TEMPLATE), await pdf.save({ useObjectStreams: false }));
const lines = places.sort((a, b) => a.id - b.id).map((place) => `  ${JSON.stringify(place)}`);
writeFileSync(join(folder, FIELD_MAP), `[\n${lines.join(',\n')}\n]\n`);
console.log(`${places.length} fields on ${pdf.getPageCount()} pages`);
