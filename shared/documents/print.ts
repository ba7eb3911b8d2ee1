import { type Html, html, raw } from './html.ts';
import { printFont } from './text-width.ts';

/** One printed document: sheets of A4, made by `formPage` or `letterSheets`. */
export interface PrintedDocument {
  title: string;
  sheets: readonly Html[];
}

/** The complete page that is shown, printed or made into a PDF. Several documents follow one another. */
export function printable(...documents: readonly PrintedDocument[]): string {
  return String(html`<!doctype html>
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
}

const styles = `
@page { size: A4; margin: 0 }
:root { color-scheme: light }
body { margin: 0; background: #fff; color: #000; font: 11pt/1 ${printFont} }
p { margin: 2px 0 }
.sheet { position: relative; width: 210mm; height: 297mm; margin: 0 auto; overflow: hidden; break-after: page }
.sheet:last-child { break-after: auto }
.box { position: absolute; box-sizing: border-box; border: 0 solid #000; overflow-wrap: anywhere }
.middle { align-content: center }
.list { width: 100%; border-collapse: collapse; table-layout: fixed; font-size: 9pt; line-height: 1.2 }
.list :is(th, td) { box-sizing: border-box; padding: 1mm 3mm 1mm 0; border-bottom: 1px solid #bbb; text-align: left; vertical-align: top; overflow-wrap: anywhere }
.list th { border-color: #000; font-weight: bold }
.list .amount { padding-right: 0; text-align: right }
.list .sum { font-style: italic }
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
.doctor-signature-slot img { display: block; margin: 0 auto }
@media screen { .sheet + .sheet { margin-top: 5mm; outline: 1px solid #000 } }
`;
