/*
 * Lays out a fee note as a single HTML sheet. The items arrive as JSON text and become table rows,
 * while the doctor's data, the wording and the total go straight into the template. Unit prices,
 * amounts and the total pass through one helper, so they look alike. The sheet carries its own
 * CSS, which settles how a long note breaks over pages.
 */
import {
  type CustomInvoice,
  type CustomInvoiceItem,
  customNumber,
} from '../billing/invoices/custom-invoices.ts';
import { printedDay } from '../dates.ts';
import { cents, euros } from '../money.ts';
import { html, lines, raw } from './html.ts';
import { noAccount } from './invoice-texts.ts';
import { formatProviderCode, joined, type PrintedDoctor } from './people.ts';
import type { PrintedDocument } from './print.ts';
import { richText } from './rich-text.ts';

/** The fee note to an organisation. A long one flows on to further pages. */
export function customInvoiceDocument(
  invoice: CustomInvoice,
  doctor: PrintedDoctor,
  account: string | null | undefined,
): PrintedDocument {
  // Malformed JSON throws here, before any markup is built. An empty list gives a table with
  // headings and no rows.
  const items: CustomInvoiceItem[] = JSON.parse(invoice.items);
  const shown = (amount: number) => euros(cents(amount));
  // Ten characters hold the day of an ISO date: "2024-03-05T08:30" is cut to "2024-03-05". If
  // `printedDay` returns nothing for it, the stored text is shown as it is.
  const rows = items.map(
    ({ date, quantity, unitPrice, amount }) =>
      html`<tr><td>${printedDay(date.slice(0, 10)) || date}</td><td>${quantity}</td><td>${shown(unitPrice)}</td><td>${shown(amount)}</td></tr>`,
  );
  // "L -" is constant text and would stand alone if both postcode and town were missing, hence the
  // condition before it.
  const address = joined(
    '\n',
    joined(', ', doctor.numeroRue, doctor.rue),
    (doctor.codePostal || doctor.localite) && joined(' ', 'L -', doctor.codePostal, doctor.localite),
    doctor.telephone && `Tel. ${doctor.telephone}`,
  );
  // `raw` exempts the CSS from escaping, which would spoil the quotes round its font names.
  const sheet = html`<div class="flowing custom"><style>${raw(styles)}</style>
<header>
<div><h2>Dr. ${joined(' ', doctor.name, doctor.surname)}</h2>${richText(doctor.details)}<div>${lines(address)}</div></div>
<div><p style="text-align:right">Code Medecin: ${formatProviderCode(doctor.code_prestataire)}</p>
<p style="margin-top:20mm">${lines(invoice.recipient_name)}<br>${lines(invoice.recipient_address)}</p></div>
</header>
<h1>Mémoire d'honoraires</h1>
<p>${lines(invoice.intro_text)}</p>
<p>Facture n. ${customNumber(invoice)}</p>
<table><thead><tr><th>Date</th><th>${lines(invoice.quantity_header)}</th><th>${lines(invoice.unit_price_header)}</th><th>Montant<br>in Euro</th></tr></thead>
<tbody>${rows}</tbody></table>
<table style="width:50%;margin-left:auto"><tr><td>Total en Euro</td><td>${shown(invoice.total_amount)}</td></tr></table>
<footer><div class="dated"><span>le ${printedDay(invoice.issue_date)}</span><span>Signature et cachet du médecin</span></div>
<p>${account?.trim() ? lines(account) : noAccount}</p>
<p>Lors du virement, veuillez indiquer le numéro de la facture.<br>Virement à effectuer dans le délai le plus bref possible</p></footer>
</div>`;
  return { title: `Mémoire d'honoraires ${customNumber(invoice)}`, sheets: [sheet] };
}

/**
 * `clone` repeats the padding on each page that the sheet flows on to, and `break-inside` keeps a
 * table row or the footer whole.
 */
const styles = `
.custom { padding: 60px 70px; box-decoration-break: clone; font: 12pt/1.25 "Times New Roman", "Liberation Serif", serif }
.custom header { display: grid; grid-template-columns: 55% 45% }
.custom :is(h1, h2) { margin: 0; font-size: 16pt }
.custom h1 { margin: 14mm 0 8mm; text-align: center }
.custom > p, .custom footer p { margin: 0 0 5mm }
.custom table { width: 100%; margin-bottom: 4mm; border-collapse: collapse; table-layout: fixed }
.custom :is(th, td) { padding: 1mm 2mm; border: 1px solid #000; font-weight: normal; text-align: center }
.custom td:last-child { text-align: right }
.custom :is(tr, footer) { break-inside: avoid }
.custom .dated { display: flex; justify-content: space-between; margin: 8mm 0 28mm }
`;
