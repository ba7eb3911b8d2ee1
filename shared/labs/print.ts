/*
 * Builds a whole HTML page from a report: four cards in the header, the remarks, then a table for
 * each laid out section. The layout functions decide what is shown, and the templates nest from
 * section to row to cell. `html` escapes the text put into it but keeps nested templates as
 * markup, so markup must be built with it and not by joining strings.
 */
import { html, lines, type Printable, raw } from '../documents/html.ts';
import { printFont } from '../documents/text-width.ts';
import {
  type LabCard,
  type LabColumn,
  type LaidOutSection,
  labCards,
  layOutSections,
  printedLabDate,
} from './layout.ts';
import type { LabReport } from './report.ts';
import type { LabResultRow } from './sections.ts';

/** The printed report, as a complete page for `printHtml`. It flows over as many sheets as it needs. */
export function printableLabReport(report: LabReport): string {
  const { patient, laboratory, doctor, examination } = labCards(report);
  // The status goes into the card's own list of lines, so this must come before the template
  // renders the cards.
  if (report.status) examination.lines.push(`Statut: ${report.status}`);
  // `raw` keeps the style sheet from being escaped like the report's texts.
  return String(html`<!doctype html>
<html lang="fr">
<head><meta charset="utf-8"><title>Résultats de laboratoire</title><style>${raw(styles)}</style></head>
<body>
<h1>Résultats de laboratoire</h1>
<header>${[patient, laboratory, doctor, examination].map(card)}</header>
${report.recordComments && html`<p>${lines(report.recordComments)}</p>`}
${layOutSections(report.sections).map(section)}
</body>
</html>`);
}

const card = ({ title, name, lines: texts }: LabCard) =>
  html`<div><small>${title}</small><p><b>${name}</b></p>${texts.map((text) => html`<p>${text}</p>`)}</div>`;

/**
 * The head and the rows go through the same `columns`, which keeps each value under its heading.
 * The description isn't among them: it has its own fixed first column.
 */
const section = ({ hierarchyToShow, title, subTitle, columns, results }: LaidOutSection) => html`
${hierarchyToShow.map((group) => html`<h2 class="parent-title">${group}</h2>`)}
<div class="section">
${title && html`<h3>${title}</h3>`}${subTitle && html`<h4>${subTitle}</h4>`}
<table>
<thead><tr><th>Analyse</th>${columns.map((column) => html`<th>${column.title}</th>`)}</tr></thead>
<tbody>${results.map((result) => row(result, columns))}</tbody>
</table>
</div>`;

const row = (result: LabResultRow, columns: LabColumn[]) => html`
<tr class="${result.isOutOfRange && 'out-of-range'}">
<td>${result.description}${result.comments && html`<div class="comment">${lines(result.comments)}</div>`}</td>
${columns.map(({ field }) => html`<td class="${field}">${cell(result, field)}</td>`)}
</tr>`;

/**
 * An abnormal value without a known direction gets the exclamation mark.
 */
const arrows = { high: '↑', low: '↓', abnormal: '!' };

/**
 * Gives a cell's content. Only the value carries an arrow, and a preceding value shows its date in
 * brackets if it has one.
 */
function cell(result: LabResultRow, field: LabColumn['field']): Printable {
  const { rangeDirection, precedingValue, precedingDate } = result;
  if (field === 'value')
    return [
      lines(result.value),
      rangeDirection && html` <span class="arrow">${arrows[rangeDirection]}</span>`,
    ];
  if (field === 'precedingValue' && precedingValue && precedingDate)
    return `${precedingValue} (${printedLabDate(precedingDate)})`;
  // Also reached by a preceding value without a date, which is then printed alone.
  return result[field];
}

/**
 * `.out-of-range .value` relies on `row`, which uses the field's name as the cell's class:
 * renaming the field `value` would lose the red print.
 */
const styles = `
@page { size: A4; margin: 14mm 12mm }
:root { color-scheme: light }
body { margin: 0; background: #fff; color: #000; font: 9.5pt/1.3 ${printFont} }
header { display: grid; grid-template-columns: repeat(4, 1fr); gap: 4mm; margin-bottom: 3mm; overflow-wrap: anywhere }
p { margin: 0 }
h1 { margin: 0 0 4mm; font-size: 15pt }
h2, h3, h4 { margin: 3mm 0 1mm; font-size: 10pt; break-after: avoid }
.parent-title { font-size: 11pt }
table { width: 100%; margin-bottom: 2mm; border-collapse: collapse; table-layout: fixed }
tr { break-inside: avoid }
th, td { padding: 1mm 1.5mm; border-bottom: 1px solid #bbb; text-align: left; vertical-align: top; overflow-wrap: anywhere }
th { border-color: #000 }
th:first-child { width: 36% }
.out-of-range { background: #fdecec }
.out-of-range .value { color: #b00000; font-weight: bold }
.comment, small { color: #444; font-size: 8pt }
`;
