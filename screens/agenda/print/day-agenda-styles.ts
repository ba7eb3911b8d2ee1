/*
 * Builds the style sheet of the printed day list as one string, for A4 portrait paper. Its one
 * input is whether the list is compact, which shrinks several type sizes and the padding of the
 * table cells and leaves the other rules as they are.
 */
import { printFont } from '#shared/documents/text-width.ts';

export function dayAgendaPrintStyles(isCompact: boolean): string {
  // The unit stays outside the call, as both pt and mm are used: `size(2.2, 1.3)` followed by mm
  // gives 2.2mm, or 1.3mm if compact.
  const size = (normal: number, compact: number) => (isCompact ? compact : normal);
  return `
@page { size: A4 portrait; margin: 12mm 10mm }
@media screen { body { box-sizing: border-box; min-height: 297mm; padding: 12mm 10mm } }
:root { color-scheme: light; print-color-adjust: exact }
body { margin: 0; background: #fff; color: #111; font: ${size(10, 9.5)}pt/1.35 ${printFont} }
p, h1 { margin: 0 }
header { display: flex; align-items: end; justify-content: space-between; gap: 6mm; padding-bottom: 2mm; border-bottom: 1.6pt solid }
h1 { font-size: ${size(17, 15)}pt; white-space: nowrap }
.kicker { color: #555; font-size: 8pt; letter-spacing: .08em; text-transform: uppercase }
.practice { font-size: 8pt; text-align: right }
.practice b { font-size: ${size(12, 11)}pt }
.practice-name { font-size: 9pt }
.statistics { display: flex; gap: 6mm; margin: 2.5mm 0 3.5mm; font-size: 9pt }
.empty { padding: 20mm 0; color: #555; text-align: center }
table { width: 100%; border-collapse: collapse; table-layout: fixed }
tr { break-inside: avoid }
th, td { padding: ${size(2.2, 1.3)}mm 2mm; border-bottom: .5pt solid #ccc; text-align: left; vertical-align: top; overflow-wrap: anywhere }
th { border-color: #111; font-size: 8pt; text-transform: uppercase }
small { color: #555; font-size: 7.5pt }
.shaded { background: #f6f7f8 }
.gap td { padding-block: 1mm; border-bottom-style: dashed; color: #666; font-size: 8pt; text-align: center }
.box { display: block; width: 3mm; height: 3mm; margin-top: 1mm; border: .75pt solid }
.time { border-left: 2.2pt solid; font-size: 8.5pt }
.time b { font-size: ${size(11.5, 10.5)}pt }
.name { font-size: ${size(10.5, 10)}pt }
.details { font-size: 8.5pt }
.phone { font-size: 9pt }
.badge { padding: 0 1mm; border: .5pt solid; border-radius: 1mm; font-size: 7.5pt; white-space: nowrap }
footer { display: flex; justify-content: space-between; margin-top: 5mm; padding-top: 1.5mm; border-top: .5pt solid #999; color: #555; font-size: 7.5pt }
`;
}
