import { printedDay, printedShortDay } from '../dates.ts';
import { type Cents, euros } from '../money.ts';
import { fill } from './fill.ts';
import { fit, fitted } from './fit.ts';
import { type Html, html, type Printable } from './html.ts';
import type { InvoicePrint } from './printed-invoice.ts';
import { plainLines, richText } from './rich-text.ts';

/** What the patient has paid, and when. */
export interface Receipt {
  day: string;
  amount: Cents;
}

/** The document's title, number and date, with the print's special mention above. */
export function invoiceTitle(print: InvoicePrint, receipt: Receipt | null): Printable {
  const { invoice, number, choice } = print;
  const isUninsured = isUninsuredCare(print);
  const name = `${isUninsured ? 'Facture' : 'MÉMOIRE D’HONORAIRES'} N° : ${number} du : ${printedDay(invoice.created_at)}`;
  // Bold capitals are a little wider: so much of the title bar holds them on one line.
  const { size } = fit(name, { width: 137, size: 14, smallest: 8 });
  return [
    invoice.deleted_at && html`<div style="color:#c1121f;font-size:16pt;letter-spacing:3px">ANNULÉE</div>`,
    choice.paper === 'copy' && certifiedCopy(receipt),
    html`<div style="font-size:min(1em,${size}pt)">${name}</div>`,
    isUninsured &&
      html`<div style="font-size:10pt;font-weight:normal">Prestation non prise en charge par l'assurance maladie</div>`,
  ];
}

/** What a practice bills beside the HealthNet exchange. The exchange's own fee notes print with a negative id. */
export const isUninsuredCare = ({ invoice, settings }: InvoicePrint): boolean =>
  settings.isHealthNet === true && !invoice.is_pid && invoice.id >= 0;

function certifiedCopy(receipt: Receipt | null): Html {
  const text = receipt
    ? `COPIE CONFORME À L'ORIGINAL - FACTURE RÉGLÉE LE ${printedShortDay(receipt.day)} AU MONTANT DE ${euros(receipt.amount)} EURO`
    : "Copie conforme à l'original";
  const line = { width: 141, size: 9, smallest: 7, step: 0.25 };
  return html`<div style="margin-bottom:1mm;font-size:9pt;font-weight:normal">${fitted(text, line)}</div>`;
}

/** The request to pay, with the account and the reference, fitted into a height in millimetres. */
export function transferRequest(print: InvoicePrint, reference: string, height: number): Html {
  const usual = isUninsuredCare(print) ? invoiceTransferRequest : usualTransferRequest;
  const ask = print.settings.bankDetailsAlert?.trim() || usual;
  const account = bankDetails(print);
  const hasAccount = `${account}`.replace(/<[^>]*>|&nbsp;/g, '').trim() !== '';
  const request = html`<div style="font-size:.889em">${richText(ask)}</div>
<div>${hasAccount ? account : noAccount}</div>
<p style="font-size:.815em">Prière de rappeler la référence ci-après sur l'ordre de virement : <b>${reference}</b></p>`;
  // The longest lines are set smaller than the account, so the room is taken wider than it is.
  const { size } = fit(plainLines(request), { width: 200, height, size: 13.5, smallest: 6, pitch: 1.4 });
  return html`<div style="font-size:${size}pt">${request}</div>`;
}

/** Stands in place of an account that is missing. */
export const noAccount = html`<span data-no-account></span>`;
/** True when a rendered page asks for a transfer and names no account. */
export const lacksAccount = (page: string): boolean => page.includes(`${noAccount}`);

export const usualTransferRequest =
  "Prière de régler le mémoire d'honoraires endéans les 10 jours sur le compte:";
const invoiceTransferRequest = 'Prière de régler la facture endéans les 10 jours sur le compte:';

/** The doctor's bank details, in which he may name the patient's matricule and the day of the invoice. */
export function bankDetails({ invoice, doctor, patient }: InvoicePrint): Html {
  return fill(richText(doctor.bank_details), {
    matricule: patient.matricule,
    date: printedDay(invoice.created_at),
  });
}
