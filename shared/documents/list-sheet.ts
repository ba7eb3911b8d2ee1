import { type Html, html, type Printable } from './html.ts';
import { doctorName, formatProviderCode, joined, type PrintedDoctor, practiceLines } from './people.ts';

/** A printed list of the practice: the patients of a day, a statement for the CNS, the accounts of a period. */
export interface PrintedList {
  doctor: PrintedDoctor;
  title: string;
  /** The day or the period. */
  subtitle?: Printable;
  /** Widths are millimetres, out of 180. Columns without one share the rest. */
  columns: readonly { title: string; width?: number; isAmount?: boolean }[];
  rows: readonly ListRow[];
  /** What follows the list, such as an account or a signature. */
  closing?: Printable;
}

/** The cells of a row; a heading across all columns; or a total, whose values fill the last columns. */
export type ListRow =
  readonly Printable[] | { section: string } | { total: string; values: readonly Printable[] };

/** An A4 sheet for `printable`. A long list flows on to further pages, each with the columns' titles. */
export function listSheet({ doctor, title, subtitle, columns, rows, closing }: PrintedList): Html {
  const cells = (values: readonly Printable[], first = 0) =>
    values.map((value, at) => html`<td class="${columns[first + at]?.isAmount && 'amount'}">${value}</td>`);
  const rowOf = (row: ListRow) => {
    if ('section' in row)
      return html`<tr class="tinted section"><td colspan="${columns.length}">${row.section}</td></tr>`;
    if (!('total' in row)) return html`<tr>${cells(row)}</tr>`;
    const span = columns.length - row.values.length;
    return html`<tr class="tinted"><td colspan="${span}">${row.total}</td>${cells(row.values, span)}</tr>`;
  };
  const titles = columns.map(
    ({ title, width, isAmount }) =>
      html`<th class="${isAmount && 'amount'}" style="${width ? `width:${width}mm` : ''}">${title}</th>`,
  );
  return html`<div class="flowing listed">
<p><b>${doctorName(doctor)}</b></p>
<p>${doctor.address?.trim() || joined(', ', ...practiceLines(doctor))}</p>
${doctor.code_prestataire && html`<p>Code médecin : ${formatProviderCode(doctor.code_prestataire)}</p>`}
<h1>${title}</h1>
<p class="period">${subtitle}</p>
<table class="list"><thead><tr>${titles}</tr></thead><tbody>${rows.map(rowOf)}</tbody></table>
<div class="after">${closing}</div>
</div>`;
}
