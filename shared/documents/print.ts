/*
 * Builds the complete HTML page for one or more documents and joins such pages into one.
 * `printable` wraps each sheet in a section under the shared stylesheet, then `embedOnce` moves
 * pictures that occur more than once into CSS rules. `joinPages` reverses that step for each page,
 * puts the bodies together and runs `embedOnce` again on the whole. The two therefore depend on
 * the same exact text of image rules and `img` elements.
 */
import { type Html, html, raw } from './html.ts';
import { printFont } from './text-width.ts';

/** One printed document: sheets of A4, made by `formPage` or `letterSheets`. */
export interface PrintedDocument {
  /**
   * Only the first document's title becomes the title of the page.
   */
  title: string;
  sheets: readonly Html[];
}

/** The complete page that is shown, printed or made into a PDF. Several documents follow one another. */
export function printable(...documents: readonly PrintedDocument[]): string {
  const page = String(html`<!doctype html>
<html lang="fr">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${documents[0]?.title}</title>
<style>${raw(styles)}</style>
</head>
<body>
${documents.map(({ sheets }) => sheets.map((sheet) => html`<section class="sheet">${sheet}</section>\n`))}
</body>
</html>`);
  // Works on the finished text, since a repeated picture can only be found once the sheets of all
  // documents are together.
  return embedOnce(page);
}

/** Several complete pages as one, in order. */
export function joinPages(pages: readonly string[]): string {
  // The lookarounds leave the body tags themselves out of the match, so a replacement keeps them.
  const body = /(?<=<body>)[\s\S]*(?=<\/body>)/;
  // Must match the rules that `embedOnce` writes, down to the spaces and the line break; otherwise
  // the pictures of a joined page would be lost.
  const imageRule = /\.image-\d+ { content: url\("(.*?)"\) }\n/g;
  // Numbers start at 0 on each page, so image 0 of two pages may be different pictures. Each class
  // is turned back into its `src` before the bodies meet. A page without a body adds nothing.
  const bodies = pages.map((page) => {
    // The rules stand in the order of their numbers, so the position in this list is the number in
    // the class.
    const images = [...page.matchAll(imageRule)].map((found) => found[1]);
    return body
      .exec(page)?.[0]
      .replace(/<img class="image-(\d+)"/g, (_, at: string) => `<img src="${images[Number(at)]}"`);
  });
  // The first page lends its head to the result, so `pages` must not be empty. Its old image rules
  // go first, as `embedOnce` numbers everything afresh. The replacement is a function because a
  // plain string would give signs such as `$&` in a document a special meaning.
  return embedOnce(pages[0]!.replace(imageRule, '').replace(body, () => bodies.join('')));
}

/**
 * Finds a picture only if `src` is the first attribute and holds base64 data, which is how
 * `signatureSlot` writes it. Attributes after `src` are outside the match and survive the exchange
 * for a class.
 */
const embeddedImage = /<img src="(data:image\/[a-z+]+;base64,[\w+/=]+)"/g;

/** Moves a picture that stands on several sheets, such as the signature, into the style: it can take megabytes. */
function embedOnce(page: string): string {
  const images = [...page.matchAll(embeddedImage)].map((found) => found[1]!);
  // The set keeps the order of first appearance, and a picture is repeated if its first and last
  // positions differ. For A, B, A, C, B this gives A and B, which become images 0 and 1, while C
  // stays where it is.
  const repeated = [...new Set(images)].filter(
    (image) => images.indexOf(image) !== images.lastIndexOf(image),
  );
  if (!repeated.length) return page;
  // `joinPages` reads these rules back with `imageRule`, so a change of format must be made in
  // both places.
  const rules = repeated.map((image, at) => `.image-${at} { content: url("${image}") }\n`);
  // Only the first `</style>` is replaced. That is the one in the head; a filled template may
  // bring a style element of its own further down in the body.
  return page
    .replace(embeddedImage, (whole, image: string) =>
      repeated.includes(image) ? `<img class="image-${repeated.indexOf(image)}"` : whole,
    )
    .replace('</style>', () => `${rules.join('')}</style>`);
}

/**
 * A `.sheet` is exactly one A4 page and cuts off what doesn't fit, except where it holds
 * `.flowing` content, which may run on to further pages. The last sheet has no page break after
 * it, which would otherwise risk an empty page. `printFont` is the font whose character widths
 * `textWidthMm` adds up, so another font here would make measured texts come out wider or narrower
 * than calculated. `--gap` is not set in these rules and has to come from the markup.
 */
const styles = `
@page { size: A4; margin: 0 }
:root { color-scheme: light }
body { margin: 0; background: #fff; color: #000; font: 11pt/1 ${printFont} }
p { margin: 2px 0 }
.sheet { position: relative; width: 210mm; height: 297mm; margin: 0 auto; overflow: hidden; break-after: page }
.sheet:last-child { break-after: auto }
.sheet:has(> .flowing), .flowing .sheet { height: auto; overflow: visible }
.flowing .sheet { break-after: auto; box-decoration-break: clone }
.box { position: absolute; box-sizing: border-box; border: 0 solid #000; overflow-wrap: anywhere }
.middle { align-content: center }
.cancelled { position: absolute; top: 50%; left: 50%; color: transparent; font: bold 110pt/1 ${printFont}; transform: translate(-50%, -50%) rotate(-50deg); -webkit-text-stroke: 1mm #c00 }
.list { width: 100%; border-collapse: collapse; table-layout: fixed; font-size: 9pt; line-height: 1.2 }
.list :is(th, td) { box-sizing: border-box; padding: 1mm 3mm 1mm 0; border-bottom: 1px solid #bbb; text-align: left; vertical-align: top; overflow-wrap: anywhere }
.list th { border-color: #000; font-weight: bold }
.list .amount { padding-right: 0; text-align: right }
.list .sum { font-style: italic }
.list.close { font-size: 8pt }
.list.close :is(th, td) { padding-block: .3mm }
.listed { padding: 14mm 15mm; box-decoration-break: clone; font-size: 9.5pt; line-height: 1.2 }
.listed h1 { margin: 6mm 0 1mm; font-size: 15pt; text-align: center }
.listed .period { margin-bottom: 5mm; font-size: 11pt; text-align: center }
.listed :is(tr, .after) { break-inside: avoid }
.listed .amount:not(:last-child) { padding-right: 3mm }
.listed .tinted { background: #eee; font-weight: bold }
.listed .section { break-after: avoid }
.listed .after { margin-top: 6mm }
.closing { display: flex; justify-content: space-between; margin: 5mm 0 6mm; font-size: 9.5pt; line-height: 1.3 }
.closing > div { min-height: 32mm }
.closing table { align-self: start; border-spacing: 0 }
.closing th { padding-right: 8mm; font-weight: normal; text-align: left }
.closing td { text-align: right }
.closing tr:last-child { font-weight: bold }
.line { display: flex; align-items: center; gap: 2mm; white-space: nowrap }
.cell { flex: none; box-sizing: border-box; width: 30px; height: 25px; border: 1px solid #000; line-height: 23px; text-align: center }
.cell.long { width: 50px }
sup { font-size: 7pt; line-height: 0 }
.notes { font-size: 8pt; line-height: 1.2 }
.notes p { margin: 0 0 var(--gap) }
.notes ol { margin: 0; padding-left: 5.5mm }
.notes li::marker { content: "(" counter(list-item) ") " }
.notes table { margin-bottom: var(--gap); border-collapse: collapse }
.notes :is(th, td) { padding: .5mm 1mm; border: 1px solid #000; font-weight: normal; text-align: left }
.notes :is(th, td):last-child { text-align: center }
.form { font-size: 10pt; line-height: 1.2 }
.form h1 { margin: 0 0 4mm; font-size: 15pt; text-align: center; text-transform: uppercase }
.form .subtitle { margin: -3mm 0 4mm; text-align: center }
.form h2 { margin: 3.5mm 0 1.5mm; padding: .6mm 1.5mm; background: #e6e6e6; font-size: 10pt }
.form p { margin: 1.5mm 0 }
.form .line { min-height: 5.2mm; margin: 1.2mm 0 }
.doctor-details p { margin: 0 }
.caption { flex: 1; white-space: normal }
.small { font-size: 7.5pt }
.blank { display: block; flex: none; align-content: center; border-bottom: 1px solid #777; white-space: normal }
.blank.area { align-content: start; padding-top: .5mm }
.boxes { display: grid; flex: none; grid-auto-flow: column; grid-auto-columns: 1fr; height: 4.6mm; border: solid #777; border-width: 1px 0 1px 1px; line-height: 4.5mm; text-align: center }
.boxes > span { border-right: 1px solid #777 }
.line:has(.area, .ruled) { align-items: start }
.choice { display: inline-flex; align-items: center; gap: 1.5mm; margin-right: 3mm; vertical-align: middle }
.check { width: 3.4mm; height: 3.4mm; border: 1px solid #000; font: bold 9pt/3.6mm ${printFont}; text-align: center }
.block { display: flow-root; font-size: 8.5pt; line-height: 3.6mm }
.block h1 { line-height: 4.5mm }
.block .subtitle { font-size: 10pt; line-height: 4.3mm }
.block h2 { margin: 1.6mm 0 0; font-size: 8.5pt }
.block .choice { display: flex; align-items: start; margin: 0 }
.block .check { flex: none; width: 3mm; height: 3mm; font-size: 8pt; line-height: 3.2mm }
.block .options { display: flex; flex: none; gap: 5mm; white-space: nowrap }
.block .beside { display: flex; justify-content: space-between; align-items: center; gap: 2mm }
.block .beside > :first-child { display: flex; flex: 1 }
.block .beside > :first-child::after { content: ""; flex: 1; margin-bottom: .8mm; border-bottom: 1px dotted #bbb }
.block .framed { flex: none; width: fit-content; padding: 0 1.7mm .5mm; border: 1px solid #777 }
.block .framed .blank { border: 0 }
.signing { display: flex; justify-content: space-between; margin-top: 5mm }
.stamp { width: 118mm; padding: 1.5mm 2mm; border: 1px solid #000; font-size: 8.5pt; line-height: 1.3 }
.stamp > :last-child { display: grid; grid-template: 25mm / 66mm 1fr; align-items: center }
.signed .doctor-signature-slot { display: grid; grid-template: minmax(0, 1fr) / minmax(0, 1fr); height: 17mm }
.stamp.signed .doctor-signature-slot { height: 100% }
.signed img { place-self: center; width: 100%; height: 100%; object-fit: contain }
@media screen { .sheet + .sheet { margin-top: 5mm; outline: 1px solid #000 } }
`;

/** How many pages a list of rows fills; an empty one still has a page. */
export const countPages = (rows: number, onFirst: number, onNext = onFirst): number =>
  1 + Math.max(0, Math.ceil((rows - onFirst) / onNext));
