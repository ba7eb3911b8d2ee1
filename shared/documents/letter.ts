import { type Cents, euros } from '../money.ts';
import { wrap } from './fit.ts';
import { box, fittedParagraphs, paragraphs } from './form-page.ts';
import { type Html, html, lines, type Printable } from './html.ts';
import { doctorName, formatProviderCode, type PrintedDoctor, practiceLines } from './people.ts';
import { fittedRichText } from './rich-text.ts';
import { mmPerPoint } from './text-width.ts';

/** A letter of the practice with a list of amounts: a plain invoice, a reminder, a statement. */
export interface Letter {
  doctor: PrintedDoctor;
  receiver: readonly string[];
  title: Printable;
  /** What the letter is about, as label and value. */
  facts: readonly [label: string, value: string][];
  /** The 2D code, in the corner. */
  code?: Printable;
  /** Together 175 mm wide. */
  columns: readonly Column[];
  rows: readonly Row[];
  /** What follows the list, and the millimetres that it takes. */
  closing: Printable;
  closingHeight: number;
}

export interface Column {
  title: string;
  width: number;
  isAmount?: boolean;
}

/** A text for each column, or cents in a column of amounts. */
export type Row = readonly (string | Cents)[];

/**
 * The sheets of a letter. A list that is a little too long for one is set closer. A longer one goes on with the sums so
 * far.
 */
export function letterSheets(letter: Letter): Html[] {
  const { columns } = letter;
  const single = [usual, close].find((spacing) => fitsOneSheet(letter, spacing));
  const parts = single ? [letter.rows] : divided(letter);
  return parts.map((rows, index) => {
    const before = parts.slice(0, index).flat();
    const isLast = index === parts.length - 1;
    const top = index === 0 ? listTop : nextListTop;
    const list = html`<table class="${single === close ? 'list close' : 'list'}">
<thead><tr>${columns.map(({ title, width, isAmount }) => html`<th class="${isAmount && 'amount'}" style="width:${width}mm">${title}</th>`)}</tr></thead>
<tbody>
${index > 0 && sumRow('Report', before, columns)}
${rows.map((row) => html`<tr>${row.map(cell)}</tr>`)}
${!isLast && sumRow('À reporter', [...before, ...rows], columns)}
</tbody>
</table>`;
    return html`${index === 0 ? letterHead(letter) : shortHead(letter)}
${box([17.5, top, 175, (single ? singleBottom : listBottom) - top], {}, [list, isLast && letter.closing])}
${parts.length > 1 && box([142.5, 284, 50, 4], { style: 'font-size:8pt;text-align:right' }, `Page ${index + 1}/${parts.length}`)}`;
  });
}

/** Where the list begins on the first sheet and on the others, and where it must end. */
const listTop = 122;
const nextListTop = 30;
const listBottom = 282;
/** A single sheet needs no room for the page number. */
const singleBottom = 288;

/** As in the styles of `.list`: the font size in points, and the millimetres above and below the text of a row. */
const usual = { size: 9, padding: 1 };
const close = { size: 8, padding: 0.3 };

function fitsOneSheet({ columns, rows, closingHeight }: Letter, spacing: typeof usual): boolean {
  const heights = rows.map((row) => heightOf(row, columns, spacing));
  const list = heights.reduce((sum, height) => sum + height, heightOfLines(1, spacing));
  return list + closingHeight <= singleBottom - listTop;
}

/** The rows of each sheet; the last one has room for what follows the list. */
function divided({ columns, rows, closingHeight }: Letter): Row[][] {
  const titleAndSums = 3 * heightOfLines(1);
  const parts: Row[][] = [[]];
  let room = listBottom - listTop - titleAndSums;
  const need = (height: number) => {
    if (height > room) {
      parts.push([]);
      room = listBottom - nextListTop - titleAndSums;
    }
    room -= height;
  };
  for (const row of rows) {
    need(heightOf(row, columns));
    parts.at(-1)?.push(row);
  }
  need(closingHeight);
  return parts;
}

function heightOf(row: Row, columns: readonly Column[], spacing = usual): number {
  const counts = row.map((cell, column) =>
    typeof cell === 'string' ? wrap(cell, (columns[column]?.width ?? 0) - 3, spacing.size).length : 1,
  );
  return heightOfLines(Math.max(...counts), spacing);
}

const heightOfLines = (lines: number, { size, padding } = usual) =>
  lines * size * 1.2 * mmPerPoint + 2 * padding + 0.3;

function sumRow(title: string, rows: readonly Row[], columns: readonly Column[]): Html {
  const sums: (string | Cents)[] = columns.map(({ isAmount }, column) =>
    isAmount ? rows.reduce((sum, row) => sum + Number(row[column]), 0) : '',
  );
  return html`<tr class="sum">${sums.with(0, title).map(cell)}</tr>`;
}

const cell = (value: string | Cents) =>
  typeof value === 'number' ? html`<td class="amount">${euros(value)}</td>` : html`<td>${lines(value)}</td>`;

const envelopeWindow = { width: 82.5, height: 32, size: 11, smallest: 6, pitch: 1.15 };

/** The top 120 mm of a letter: the sender, the address in the envelope's window, the title and the facts. */
export function letterHead({
  doctor,
  receiver,
  title,
  facts,
  code,
}: Omit<Letter, 'columns' | 'rows' | 'closing' | 'closingHeight'>): Printable {
  const details = doctor.details?.trim()
    ? fittedRichText(doctor.details, { width: 85, height: 57, size: 9.5, smallest: 5, pitch: 1.2 })
    : paragraphs([
        doctor.specialty_v2_text,
        ...practiceLines(doctor),
        doctor.telephone && `Tél. : ${doctor.telephone}`,
      ]);
  return [
    box([17.5, 14, 85, 68], { style: 'font-size:9.5pt;line-height:1.2' }, [
      html`<p style="font-size:13pt;font-weight:bold">${doctorName(doctor)}</p>`,
      details,
      html`<p>Code médecin : ${formatProviderCode(doctor.code_prestataire)}</p>`,
    ]),
    box([172.5, 14, 20, 20], {}, code),
    box([110, 49, 82.5, 32], { style: 'line-height:1.15' }, fittedParagraphs(receiver, envelopeWindow)),
    box([17.5, 84, 175, 16], { middle: true, style: 'font-size:14pt;font-weight:bold' }, title),
    box(
      [17.5, 101, 175, 18],
      { style: 'font-size:9.5pt;line-height:1.3;columns:2' },
      facts.map(([label, value]) => html`<div>${label} : <b>${value}</b></div>`),
    ),
  ];
}

/** Later sheets only name the sender and the letter. */
function shortHead({ doctor, title }: Letter): Html {
  return box(
    [17.5, 14, 175, 12],
    { style: 'font-size:9.5pt;line-height:1.2' },
    html`<b>${doctorName(doctor)}</b><div>${title}</div>`,
  );
}
