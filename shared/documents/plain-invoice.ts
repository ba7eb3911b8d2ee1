/*
 * Turns an invoice into letter sheets in two layouts: one with a single column of amounts, and one
 * that splits each act between the health fund and the patient. Each layout works out its own
 * rows, totals, receipt and notice and hands them to `sheetsWith`, which adds the shared columns,
 * facts and closing block and calls `letterSheets`. For the single-column layout, `receiptOf`
 * decides both the receipt and the paid mark of the code image. Sums are made in cents, while act
 * lines carry euros that `cents` converts.
 */
import { blankCodeLine, type CnsCodeLine, totalOf } from '../billing/act-line.ts';
import { invoiceOf } from '../billing/invoices/invoice.ts';
import { readInvoiceData } from '../billing/invoices/invoice-data.ts';
import { invoiceNumber } from '../billing/invoices/invoice-number.ts';
import { invoicePaymentState } from '../billing/payments.ts';
import { printedDay, printedShortDay } from '../dates.ts';
import { type Cents, cents, euros } from '../money.ts';
import { cnsCodeImage } from './cns-code.ts';
import { type Html, html, type Printable } from './html.ts';
import { bankDetails, invoiceTitle, type Receipt, transferRequest } from './invoice-texts.ts';
import { type Column, letterSheets, type Row } from './letter.ts';
import { fullName, joined } from './people.ts';
import { hasLabel, type InvoicePrint, type PrintedInvoice } from './printed-invoice.ts';
import { fittedRichText } from './rich-text.ts';
import { extraHeight, signatureSlot } from './signature.ts';

/** A classic invoice that was not written for the forms of the CNS. */
export function plainInvoice(print: InvoicePrint): Html[] {
  const { invoice, payment } = print;
  // A list of none or one, so it can be summed and spread into the rows without another check.
  const child = print.choice.child ? [childLine(print.choice.child, print)] : [];
  const total = invoice.total_amount + totalOf(child);
  const receipt = receiptOf(print);
  // The receipt settles this invoice alone, so the child's open amount is added separately: with
  // this one paid and 20 € open on the child, 20 € stay due and the transfer request is still
  // printed.
  const due = (receipt ? 0 : payment.aPayer) + stillDue(print.choice.child);
  return sheetsWith(print, {
    receipt,
    code: plainCodeImage(print),
    amounts: [{ title: 'Montant €', width: 24, isAmount: true }],
    rows: [...print.lines, ...child].map((line) => [...actCells(line, print), cents(line.tarif)]),
    totals: [
      ['Total', total],
      ['Acompte', payment.acompte],
      ['À payer', due],
    ],
    notice: due > 0 && transferRequest(print, print.transferReference, noticeRoom.height),
  });
}

/** An invoice for an insurance is never shown as paid by the patient. */
export function receiptOf({ invoice, payment }: InvoicePrint): Receipt | null {
  const isForInsurance = invoice.payment_method === 'aaa' || invoice.payment_method === 'social';
  // The amount is that of this invoice only; a child collected with it is not acknowledged.
  return payment.paidAt && !isForInsurance ? { day: payment.paidAt, amount: invoice.total_amount } : null;
}

/**
 * Takes `isPaid` from `receiptOf`, so the code agrees with the receipt line printed on the same
 * invoice.
 */
export const plainCodeImage = (print: InvoicePrint) =>
  cnsCodeImage({
    form: 'DMMHRB01',
    software: print.settings.cnsSoftwareIdentifier,
    id: print.settings.defaultFeeNoteUniqueId,
    isPaid: receiptOf(print) !== null,
    doctor: print.doctor,
    patient: print.patient,
  });

/**
 * The payment method wins over the patient's own insurance: 'social' gives 'CNS-Social', while
 * null or another method such as a transfer finds no entry and falls back to `patient.insurance`.
 */
export const insuranceOf = ({ invoice, patient }: InvoicePrint) =>
  ({ aaa: 'AAA', social: 'CNS-Social' })[invoice.payment_method ?? ''] ?? patient.insurance;

/** A direct payment of the time before the forms of the CNS. */
export function plainDirectPayment(print: InvoicePrint): Html[] {
  const { invoice, settings } = print;
  const paidAt = invoice.paid_by_patient_at;
  // Goes by the patient's own payment date, not by `payment`, and acknowledges his part rather
  // than the total.
  const receipt = paidAt ? { day: paidAt, amount: invoice.patient_amount } : null;
  // Follows the order of the two amount columns below; changing one without the other would put
  // the parts under the wrong headings.
  const parts = (line: CnsCodeLine) => [cents(line.partStatutaire), cents(line.participationPersonelle)];
  // The fund's part is what the patient's part leaves of the total: 100 € less 12 € gives 88 €. A
  // transfer request needs an invoice that is unpaid, not deleted and has a patient's part above
  // zero; otherwise the bank details take its place if the settings ask for them.
  return sheetsWith(print, {
    receipt,
    amounts: [
      { title: 'Part CNS €', width: 24, isAmount: true },
      { title: 'Part patient €', width: 24, isAmount: true },
    ],
    rows: print.lines.map((line) => [...actCells(line, print), ...parts(line)]),
    totals: [
      ['Total', invoice.total_amount],
      ['Part caisse de maladie', invoice.total_amount - invoice.patient_amount],
      ['Part patient', invoice.patient_amount],
    ],
    notice:
      !paidAt && !invoice.deleted_at && invoice.patient_amount > 0
        ? transferRequest(print, print.transferReference, noticeRoom.height)
        : settings.showBankDetailsInPid && fittedRichText(String(bankDetails(print)), noticeRoom),
  });
}

/** What stands below the signature. */
const noticeRoom = { width: 175, height: 32, size: 11, smallest: 5, pitch: 1.3 };

interface PlainInvoice {
  receipt: Receipt | null;
  /**
   * Passed by `plainInvoice` but not by `plainDirectPayment`.
   */
  code?: Printable;
  /** The columns of amounts; the others are the same on every invoice. */
  amounts: readonly Column[];
  /**
   * Four cells from `actCells`, then one for each column of `amounts`, in the same order.
   */
  rows: readonly Row[];
  /**
   * An amount of zero or less gets no row. The `.closing` style prints the last remaining row in
   * bold, so the order matters.
   */
  totals: readonly [label: string, amount: Cents][];
  notice: Printable;
}

function sheetsWith(
  print: InvoicePrint,
  { receipt, code, amounts, rows, totals, notice }: PlainInvoice,
): Html[] {
  const { doctor, receiver, settings } = print;
  // A single act with a tooth changes the heading for the whole list.
  const hasTooth = print.lines.some((line) => line.dent);
  // The label column gives up 24 for each column of amounts, which keeps the sum at 175: 24 + 26 +
  // 89 + 12 + 24 with one, 24 + 26 + 65 + 12 + 48 with two. An amount column of another width
  // would break that sum. The closing height grows with the signature: a picture 60 mm wide is
  // allowed a height of 36, which is 11 above 25, so 86 is passed.
  return letterSheets({
    doctor,
    receiver,
    title: invoiceTitle(print, receipt),
    facts: facts(print),
    code,
    columns: [
      { title: hasTooth ? 'Date / Dent' : 'Date', width: 24 },
      { title: 'Acte', width: 26 },
      { title: 'Libellé', width: 113 - 24 * amounts.length },
      { title: 'Nbr', width: 12 },
      ...amounts,
    ],
    rows,
    closing: html`<div class="closing">
<div>${receipt && `Pour acquit, le ${printedDay(receipt.day)}`}<p>Signature et cachet du médecin :</p>${signatureSlot(settings.signature)}</div>
<table>${totals.map(([label, amount]) => amount > 0 && html`<tr><th>${label}</th><td>${euros(amount)} €</td></tr>`)}</table>
</div>
<div style="text-align:center;line-height:1.3">${notice}</div>`,
    closingHeight: 75 + extraHeight(settings.signature),
  });
}

/**
 * Fills the first four columns of `sheetsWith`, in their order; the tooth goes on a second line
 * below the date.
 */
function actCells(line: CnsCodeLine, { invoice, settings }: InvoicePrint): string[] {
  // An act without a date of its own takes the day on which the invoice was created.
  const day = printedShortDay(line.dateOfService || invoice.created_at);
  const tooth = line.dent && `Dent ${joined(' ', line.dent, line.face)}`;
  return [
    joined('\n', joined(' ', day, line.timeOfService), tooth),
    joined(' ', line.code, ...line.suffixes),
    hasLabel(line, settings) ? line.desc : '',
    line.number,
  ];
}

/** An invoice that is collected together with this one, as a line of its own. */
function childLine(row: PrintedInvoice, { doctor, settings }: InvoicePrint): CnsCodeLine {
  const child = invoiceOf(row);
  // The blank line is spread first so that the fields after it replace its values. `tarif` is set
  // in euros because `plainInvoice` passes each row's `tarif` through `cents`.
  return {
    ...blankCodeLine('1'),
    code: `N° ${invoiceNumber(row, settings.invoiceNumberFormat, doctor)}`,
    desc: readInvoiceData(child.data)?.lines[0]?.desc ?? '',
    dateOfService: child.created_at,
    tarif: euros(child.total_amount),
  };
}

export function stillDue(child: PrintedInvoice | undefined): Cents {
  // Without a child there is no payment state and nothing is due; an acquitted child counts as 0
  // whatever its `aPayer` holds.
  const payment = child && invoicePaymentState(invoiceOf(child));
  return !payment || payment.acquitted ? 0 : payment.aPayer;
}

function facts(print: InvoicePrint): [label: string, value: string][] {
  const { patient, accident, totalResult } = print;
  // A patient marked `no_matricule` is identified by his date of birth instead. Values may be
  // missing here, as the last step sorts them out.
  const facts: [string, string | null | undefined][] = [
    ['Patient', fullName(patient)],
    patient.no_matricule
      ? ['Date de naissance', printedDay(patient.birth_date)]
      : ['Matricule', String(patient.matricule ?? '')],
    ['Assurance', insuranceOf(print)],
    ['Mémoire CNS', totalResult?.idMemoireHonoraire],
    ['Établi le', printedDay(totalResult?.dateEtablissementMemoireHonoraire)],
    ['N° Accident', accident?.number],
    ['Date Accident', printedDay(accident?.date)],
  ];
  // Drops each fact without a value, such as the number of an accident that isn't there. `flatMap`
  // removes one level of nesting, hence the double brackets around a pair that is kept.
  return facts.flatMap(([label, value]) => (value ? [[label, value]] : []));
}
