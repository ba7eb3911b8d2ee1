import type { CnsCodeLine } from '../billing/act-line.ts';
import { isObject, readJson } from '../billing/invoice-data.ts';
import { printedDay, printedShortDay } from '../dates.ts';
import { type Cents, euros } from '../money.ts';
import { truncateToWidth } from './act-label.ts';
import { fill } from './fill.ts';
import { fitted } from './fit.ts';
import { box, row } from './form-page.ts';
import { type Html, html, type Printable } from './html.ts';
import { joined } from './people.ts';
import type { InvoicePrint } from './printed-invoice.ts';
import { richText } from './rich-text.ts';
import { type Signature, signatureSlot } from './signature.ts';

/** What the patient has paid, and when. */
export interface Receipt {
  day: string;
  amount: Cents;
}

export const amountOrNothing = (amount: Cents): string => (amount ? euros(amount) : '');

/** The title: what the paper is, its number and its day; above it, what sets this print apart. */
export function heading({ invoice, number, settings, choice }: InvoicePrint, receipt: Receipt | null): Html {
  const named = `${number} du : ${printedDay(invoice.created_at)}`;
  const title =
    settings.isHealthNet && !invoice.is_pid
      ? html`Facture N° : ${named}<div style="font-size:10pt;font-weight:normal">Prestation non prise en charge par l'assurance maladie</div>`
      : `MÉMOIRE D’HONORAIRES N° : ${named}`;
  return box(
    {
      left: 0,
      top: 72.5,
      width: 191,
      height: 13,
      lines: 'lrb',
      padding: '0 25mm',
      middle: true,
      style: 'text-align:center;font-size:14pt;font-weight:bold;line-height:.9',
    },
    [invoice.deleted_at && cancelled, choice.isCertifiedCopy && certifiedCopy(receipt), title],
  );
}

const cancelled = html`<div style="color:#c1121f;font-size:16pt;letter-spacing:3px">ANNULÉE</div>`;

function certifiedCopy(receipt: Receipt | null): Html {
  const text = receipt
    ? `COPIE CONFORME À L'ORIGINAL - FACTURE RÉGLÉE LE ${printedShortDay(receipt.day)} AU MONTANT DE ${euros(receipt.amount)} EURO`
    : "Copie conforme à l'original";
  return html`<div style="margin:0 -25mm 1mm;font-size:9pt;font-weight:normal">${text}</div>`;
}

/** Ten rows, filled or not. `before` counts the lines on the pages before. */
export function actTable(
  lines: readonly CnsCodeLine[],
  before: number,
  { doctor, settings }: InvoicePrint,
): Printable {
  const titles = row(
    {
      left: 0,
      top: 85.5,
      height: 8.5,
      lines: 'rb',
      middle: true,
      style: `${small};font-weight:bold;text-align:center`,
    },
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
  const rows = Array.from({ length: 10 }, (_, index) => {
    const line = lines[index];
    const place = {
      left: 0,
      top: 94 + 6 * index,
      height: 6,
      lines: 'rb',
      padding: '0 0 0 1mm',
      middle: true,
      style: small,
    };
    return row(place, [
      [
        6,
        String(before + index + 1).padStart(2, '0'),
        { lines: 'lb', padding: '0', style: `${small};text-align:center` },
      ],
      [4.5, line && (line.numeroSeance || '1'), { lines: 'lrb' }],
      [11.5, line && (line.lieuExecution || (Number(doctor.specialty_v2) === 48 ? '009' : '01'))],
      [18, line && (line.identifiantExecutant || doctor.code_prestataire)],
      [16, line && printedShortDay(line.dateOfService)],
      [16, line && field(14.5, `${joined(' ', line.dent, line.timeOfService)}${line.face}`)],
      [22, line && joined(' ', line.code, line.suffixes.join(''))],
      [72, line && !settings.withoutDescriptions && label(line)],
      [8, line?.number],
      [18.5, line?.tarif, { padding: '0 1mm 0 0', style: `${small};text-align:right` }],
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
const field = (width: number, value: string) => fitted(value, { width, size: 8, smallest: 5 });

export type AmountRow = [label: string, amount: string, isBold?: boolean];

/** Rows of 6 mm under the column of amounts. */
export function amountRows(top: number, rows: readonly AmountRow[]): Printable {
  return rows.map(([name, amount, isBold], index) => {
    const style = `${small};font-weight:${isBold ? 'bold' : 'normal'}`;
    const place = { left: 141, top: top + 6 * index, height: 6, lines: 'rb', middle: true, style };
    return row(place, [
      [33, field(30.5, name), { lines: 'lrb', padding: '0 0 0 2mm' }],
      [18.5, amount, { padding: '0 1mm 0 0', style: `${style};text-align:right` }],
      [4.5, '€', { style: `${style};text-align:center` }],
    ]);
  });
}

export function receiptAndSignature(receipt: Receipt | null, signature?: Signature | null): Printable {
  const place = { top: 154, height: 36, padding: '5mm 0 0', style: small };
  return [
    box({ ...place, left: 0, width: 76 }, `Pour acquit, le : ${receipt ? printedDay(receipt.day) : ''}`),
    box({ ...place, left: 76, width: 65 }, [
      'Signature du prestataire',
      html`<div style="margin-top:1mm">${signatureSlot(signature)}</div>`,
    ]),
  ];
}

/** Asks for the money of an invoice, with the account and the reference to quote. */
export function transferNotice(print: InvoicePrint): Html {
  const ask =
    print.settings.bankDetailsAlert?.trim() ||
    "Prière de régler le mémoire d'honoraires endéans les 10 jours sur le compte:";
  return box(
    {
      left: 6,
      top: 190,
      width: 191,
      height: 66,
      padding: '0 4mm',
      middle: true,
      style: 'text-align:center;line-height:1.2',
    },
    html`<div style="font-size:16px">${richText(ask)}</div>
<div style="font-size:18px">${bankDetails(print)}</div>
<p>Prière de rappeler la référence ci-après sur l'ordre de virement : <b>${print.transferReference}</b></p>`,
  );
}

export function directPaymentNotice(print: InvoicePrint): Html {
  return box(
    {
      left: 6,
      top: 190,
      width: 191,
      height: 70,
      padding: '0 4mm',
      middle: true,
      style: 'text-align:center;font-size:14pt;font-weight:bold',
    },
    [
      '!!! Merci de ne pas envoyer ce document à votre caisse de maladie. !!!',
      print.settings.showBankDetailsInPid &&
        html`<div style="margin-top:8px;font-size:14px;font-weight:normal">${bankDetails(print)}</div>`,
    ],
  );
}

/** The doctor's bank details, in which he may name the patient's matricule and the day of the invoice. */
function bankDetails({ invoice, doctor, patient }: InvoicePrint): Html {
  return fill(richText(doctor.bank_details), {
    matricule: patient.matricule,
    date: printedDay(invoice.created_at),
  });
}

/** What the prescribing doctor ordered, as it was typed with the invoice. */
export function prescriptionDetails({ invoice }: InvoicePrint): Printable {
  const stored = readJson(invoice.details);
  const details = isObject(stored) ? stored : {};
  const cell = (width: number, name: string, detail: string, size = 8): [number, Printable] => [
    width,
    fitted(`${name} : ${details[detail] ?? ''}`, { width: width - 2.5, height: 5.7, size, smallest: 5 }),
  ];
  const place = { left: 6, top: 260, height: 6, lines: 'tl', padding: '0 1mm', middle: true, style: small };
  return [
    row(place, [
      cell(42.5, 'Méd. prescripteur', 'medecin_prescripteur'),
      cell(46, 'Date ordonnance', 'date_ordonnance'),
      cell(46, 'N° d’ordonnance', 'numero_ordonnance'),
      [...cell(56.5, 'N° du titre', 'numero_titre'), { lines: 'tlr' }],
    ]),
    row({ ...place, top: 266, lines: 'tlr', style: 'font-size:7pt' }, [
      cell(191, 'Justification médicale', 'justification', 7),
    ]),
  ];
}

export function dataNotice(): Html {
  return box(
    {
      left: 6,
      top: 272,
      width: 191,
      height: 7.5,
      lines: 'trbl',
      padding: '0 4mm',
      middle: true,
      style: 'font-size:7pt;line-height:1.2;text-align:center',
    },
    'La CNS traite vos données pour la gestion de vos prestations de sécurité sociale. Pour plus d’informations sur la gestion de vos données personnelles et pour exercer vos droits (accès, rectification, suppression, etc.), veuillez consulter notre politique de protection des données à l’adresse suivante : https://cns.public.lu',
  );
}

const small = 'font-size:8pt';
