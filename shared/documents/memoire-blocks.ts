/*
 * Draws the blocks of a fee note at fixed places in millimetres, one area per function. The blocks
 * share no state, but their edges meet: the title ends at 85.5 mm, where the act table begins, and
 * the table's ten rows end at 154 mm, where the subtotal and the receipt begin. A notice follows
 * at 190 mm, the prescription at 260 mm and the data notice at 272 mm. Changing one height
 * therefore means moving the blocks below it. The caller decides which of them a page gets.
 */
import type { CnsCodeLine } from '../billing/act-line.ts';
import { printedDay, printedShortDay } from '../dates.ts';
import { isObject, parseJson } from '../json.ts';
import { formatTariffText, truncateToWidth } from './act-label.ts';
import { fitted } from './fit.ts';
import { box, row } from './form-page.ts';
import { type Html, html, type Printable } from './html.ts';
import { bankDetails, invoiceTitle, type Receipt, transferRequest } from './invoice-texts.ts';
import { joined } from './people.ts';
import { hasLabel, type InvoicePrint } from './printed-invoice.ts';
import { type Signature, signatureSlot } from './signature.ts';

const small = 'font-size:8pt';
const centred = 'text-align:center';

export function titleBar(print: InvoicePrint, receipt: Receipt | null): Html {
  const style = `${centred};font-size:14pt;font-weight:bold;line-height:.9`;
  const look = { lines: 'lrb', padding: '0 25mm', middle: true, style };
  return box([6, 72.5, 191, 13], look, invoiceTitle(print, receipt));
}

/** Ten rows, filled or not. `before` counts the lines on the pages before. */
export function actTable(
  lines: readonly CnsCodeLine[],
  before: number,
  { doctor, settings }: InvoicePrint,
): Printable {
  // The widths add up to 197 mm, as in the rows below. The title of 32 mm for the dates stands
  // over two cells of 16 mm, so a new width must be set in both places.
  const titles = row(
    [0, 85.5, 8.5],
    { lines: 'rb', middle: true, style: `${small};${centred};font-weight:bold` },
    [
      [6, '', { lines: 'b' }],
      [4.5, 'S', { lines: 'lrb' }],
      [11.5, 'L'],
      [18, 'Exécutant'],
      [32, 'Date(du-au)-Dent-Heure'],
      [22, 'Code Acte'],
      [72, 'Libellé / Objet'],
      [8, 'Nbr'],
      [18.5, 'Montant'],
      [4.5, '€'],
    ],
  );
  const look = { lines: 'rb', padding: '0 0 0 1mm', middle: true, style: small };
  const inTheMiddle = { padding: '0', style: `${small};${centred}` };
  // The place that is printed when a line names none. The specialty goes through `Number`, so the
  // text "48" counts like the number and gives 009.
  const usualPlace = Number(doctor.specialty_v2) === 48 ? '009' : '01';
  // A page with three lines still gets seven more rows, which carry just their number and the euro
  // sign. An eleventh line would be left out without an error, so callers must pass at most ten.
  const rows = Array.from({ length: 10 }, (_, index) => {
    const line = lines[index];
    // Numbering runs on across the pages: with 10 lines before, index 0 gives 11.
    const number = String(before + index + 1).padStart(2, '0');
    return row([0, 94 + 6 * index, 6], look, [
      [6, number, { lines: 'lb', ...inTheMiddle }],
      [4.5, line && field(3.9, line.numeroSeance || '1'), { lines: 'lrb', ...inTheMiddle }],
      [11.5, line && field(10, line.lieuExecution || usualPlace)],
      [18, line && field(16.5, line.identifiantExecutant || doctor.code_prestataire)],
      [16, line && printedShortDay(line.dateOfService)],
      [16, line && field(14.5, `${joined(' ', line.dent, line.timeOfService)}${line.face}`)],
      [22, line && field(20.5, joined(' ', line.code, line.suffixes.join('')))],
      [72, line && hasLabel(line, settings) && label(line)],
      [8, field(6.5, line?.number)],
      [18.5, formatTariffText(line?.tarif), { padding: '0 1mm 0 0', style: `${small};text-align:right` }],
      [4.5, '€'],
    ]);
  });
  return [titles, rows];
}

function label(line: CnsCodeLine): Html {
  const firstClass = line.is66Percent && html`<div>Tarif additionnelle 1er classe</div>`;
  return html`${field(70.5, truncateToWidth(line.desc, 250))}${firstClass}`;
}

/** A value on the one line that a cell of so many millimetres has. */
const field = (width: number, value: string | null | undefined) =>
  fitted(value, { width, size: 8, smallest: 5 });

export type AmountRow = readonly [label: string, amount: string, isBold?: boolean];

/** Rows of 6 mm under the column of amounts. */
export function amountRows(top: number, rows: readonly AmountRow[]): Printable {
  // Rows stack without a gap: five rows from 160 mm end at 190 mm, where the notices begin, so a
  // sixth would run into them.
  return rows.map(([name, amount, isBold], index) => {
    const style = `${small};font-weight:${isBold ? 'bold' : 'normal'}`;
    return row([141, top + 6 * index, 6], { lines: 'rb', middle: true, style }, [
      [33, field(30.5, name), { lines: 'lrb', padding: '0 0 0 2mm' }],
      [18.5, amount, { padding: '0 1mm 0 0', style: `${style};text-align:right` }],
      [4.5, '€', { style: `${style};${centred}` }],
    ]);
  });
}

export function receiptAndSignature(receipt: Receipt | null, signature?: Signature | null): Printable {
  const look = { padding: '5mm 0 0', style: small };
  return [
    box([0, 154, 76, 36], look, `Pour acquit, le : ${receipt ? printedDay(receipt.day) : ''}`),
    box([76, 154, 65, 36], look, [
      'Signature du prestataire',
      html`<div style="margin-top:1mm">${signatureSlot(signature)}</div>`,
    ]),
  ];
}

export function transferNotice(print: InvoicePrint): Html {
  const look = { padding: '0 4mm', middle: true, style: `${centred};line-height:1.2` };
  return box([6, 190, 191, 66], look, transferRequest(print, print.number, 66));
}

/** A patient who still owes his part gets the account and the reference. */
export function directPaymentNotice(print: InvoicePrint, isDue: boolean): Html {
  const look = { padding: '0 4mm', middle: true, style: `${centred};font-size:14pt;font-weight:bold` };
  // The warning is printed in any case. Below it comes the transfer request if something is due,
  // or else the bank details if the settings ask for them.
  return box([6, 190, 191, 70], look, [
    '!!! Merci de ne pas envoyer ce document à votre caisse de maladie. !!!',
    isDue
      ? html`<div style="font-weight:normal">${transferRequest(print, print.number, 55)}</div>`
      : print.settings.showBankDetailsInPid &&
        html`<div style="margin-top:8px;font-size:14px;font-weight:normal">${bankDetails(print)}</div>`,
  ]);
}

/** What the prescribing doctor ordered, as it was typed with the invoice. */
export function prescriptionDetails({ invoice }: InvoicePrint): Printable {
  const stored = parseJson(invoice.details);
  // Stored details that aren't an object count as none, so the form keeps its captions with
  // nothing after the colon.
  const details = isObject(stored) ? stored : {};
  // Returns width and content as a tuple, so that a cell can be spread and given lines of its own.
  // The text gets 2.5 mm less than the cell, which covers the padding of 1 mm on both sides: 42.5
  // mm leaves 40 mm.
  const cell = (width: number, name: string, detail: string, size = 8) => {
    const room = { width: width - 2.5, height: 5.3, size, smallest: 5 };
    return [width, fitted(`${name} : ${details[detail] ?? ''}`, room)] as const;
  };
  const look = { lines: 'tl', padding: '0 1mm', middle: true, style: small };
  // Cells draw their top and left lines, so the last one in a row has to add the right one.
  // Neither row has a bottom line: the second row closes the first, and the box of `dataNotice` at
  // 272 mm closes the second.
  return [
    row([6, 260, 6], look, [
      cell(42.5, 'Méd. prescripteur', 'medecin_prescripteur'),
      cell(46, 'Date ordonnance', 'date_ordonnance'),
      cell(46, 'N° d’ordonnance', 'numero_ordonnance'),
      [...cell(56.5, 'N° du titre', 'numero_titre'), { lines: 'tlr' }],
    ]),
    row([6, 266, 6], { ...look, lines: 'tlr', style: 'font-size:7pt' }, [
      cell(191, 'Justification médicale', 'justification', 7),
    ]),
  ];
}

export function dataNotice(): Html {
  const style = `${centred};font-size:7pt;line-height:1.2`;
  return box(
    [6, 272, 191, 7.5],
    { lines: 'trbl', padding: '0 4mm', middle: true, style },
    'La CNS traite vos données pour la gestion de vos prestations de sécurité sociale. Pour plus d’informations sur la gestion de vos données personnelles et pour exercer vos droits (accès, rectification, suppression, etc.), veuillez consulter notre politique de protection des données à l’adresse suivante : https://cns.public.lu',
  );
}
