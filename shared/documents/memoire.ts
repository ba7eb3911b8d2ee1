/*
 * Builds the sheets of a fee note, for a classic invoice or for a direct payment. Both exported
 * functions describe their invoice as a `MemoireForm`, which holds what differs: the data of the
 * 2D code, the receipt, the settlement rows and the notice. `memoire` then splits the act lines
 * into pages of ten and lays out the same blocks on each, adding up the subtotals on the way. The
 * totals, the signature and the prescription go on the last page alone.
 */
import { totalOf } from '../billing/act-line.ts';
import { type Cents, cents, euros } from '../money.ts';
import { type CnsCode, cnsCodeImage } from './cns-code.ts';
import { box, formBlockReceiver, formHead, formPage } from './form-page.ts';
import type { Html, Printable } from './html.ts';
import type { Receipt } from './invoice-texts.ts';
import {
  type AmountRow,
  actTable,
  amountRows,
  dataNotice,
  directPaymentNotice,
  prescriptionDetails,
  receiptAndSignature,
  titleBar,
  transferNotice,
} from './memoire-blocks.ts';
import { countPages } from './print.ts';
import type { InvoicePrint } from './printed-invoice.ts';

/** The fee note of a classic invoice, which the patient or another payer settles: form DMMHRB01. */
export function classicMemoire(print: InvoicePrint): Html[] {
  const { invoice, payment, settings, choice } = print;
  // Needed before `memoire` runs, because the code and `hasCode` both depend on it: of three
  // sheets, 1 and 2 carry the code and 3 doesn't.
  const pages = pagesOf(print.lines).length;
  return memoire(print, {
    code: {
      form: 'DMMHRB01',
      id: choice.externalDocumentId ?? settings.defaultFeeNoteUniqueId,
      isPaid: payment.acquitted,
      pages,
    },
    // Of several sheets, the last one goes without a code.
    hasCode: (page) => page < pages || pages === 1,
    receipt: payment.paidAt ? { day: payment.paidAt, amount: invoice.total_amount } : null,
    settlement: [
      ['Acompte à déduire :', amountOrNothing(payment.acompte)],
      ['', ''],
      ['A PAYER :', euros(payment.aPayer), true],
    ],
    notice: (isLast) => isLast && !payment.acquitted && payment.aPayer > 0 && transferNotice(print),
  });
}

/** The fee note of a direct payment: form DMMHPID01. */
export function directPaymentMemoire(print: InvoicePrint): Html[] {
  const { invoice, totalResult } = print;
  // The code's id and the settlement amounts come from these totals, so no sheet can be drawn
  // without them.
  if (!totalResult) throw new Error(`direct payment ${invoice.id} has no totals of the CNS`);
  const paidAt = invoice.paid_by_patient_at;
  const patientPart = cents(totalResult.totalParticipationPersonelle);
  // A paid or deleted invoice has nothing due. With a patient part of 12 euros, an unpaid one
  // shows 0 paid and 12 due, a paid one 12 and 0, and one deleted without payment 0 for both.
  const due = paidAt || invoice.deleted_at ? 0 : patientPart;
  return memoire(print, {
    code: { form: 'DMMHPID01', id: totalResult.identifiantReponseSimulation, isPaid: true },
    hasCode: () => true,
    receipt: paidAt ? { day: paidAt, amount: invoice.patient_amount } : null,
    settlement: [
      ['Part caisse de maladie :', euros(cents(totalResult.totalPartStatutaire))],
      ['Part patient payée :', euros(paidAt ? patientPart : 0)],
      ['A PAYER :', euros(due), true],
    ],
    notice: () => directPaymentNotice(print, due > 0),
  });
}

interface MemoireForm {
  code: Pick<CnsCode, 'form' | 'id' | 'isPaid' | 'pages'>;
  hasCode: (page: number) => boolean;
  receipt: Receipt | null;
  /** The three rows under the total. */
  settlement: AmountRow[];
  notice: (isLast: boolean) => Printable;
}

function memoire(print: InvoicePrint, form: MemoireForm): Html[] {
  const { invoice, doctor, patient, settings } = print;
  const code = cnsCodeImage({ ...form.code, software: settings.cnsSoftwareIdentifier, doctor, patient });
  const pages = pagesOf(print.lines);
  // The sum of the pages before the current one. It relies on `map` taking the pages in order:
  // with subtotals of 100 and 20 euros, page 2 reports 100. On a single page the report is 0 and
  // its cell stays blank.
  let carried = 0;
  return pages.map((lines, index) => {
    const page = index + 1;
    const isLast = page === pages.length;
    const subtotal = totalOf(lines);
    const report = carried;
    carried += subtotal;
    const head = formHead({
      ...{ doctor, patient, page, accident: print.accident },
      role: 'facturier',
      pages: pages.length,
      code: form.hasCode(page) && code,
      receiver: formBlockReceiver(print.receiver, ''),
    });
    // Built for every page but placed on the last alone. The total is the invoice's own amount,
    // not the sum of report and subtotal.
    const closing = [
      amountRows(160, [
        ['Report :', amountOrNothing(report)],
        ['Total :', euros(invoice.total_amount), true],
        ...form.settlement,
      ]),
      receiptAndSignature(form.receipt, settings.signature),
      prescriptionDetails(print),
    ];
    const content = [
      box([6, 0, 191, 72.5], {}, head),
      titleBar(print, form.receipt),
      actTable(lines, index * linesPerPage, print),
      amountRows(154, [['Sous Total :', amountOrNothing(subtotal)]]),
      isLast && closing,
      form.notice(isLast),
      dataNotice(),
    ];
    return formPage(content, 197.5);
  });
}

const amountOrNothing = (amount: Cents) => (amount ? euros(amount) : '');

/**
 * Must match the ten rows that `actTable` draws. With a higher number, lines past the tenth would
 * be missing from the table yet still count in the subtotal.
 */
const linesPerPage = 10;

/** The act lines by page; an invoice without any still has one. */
function pagesOf<Line>(lines: readonly Line[]): Line[][] {
  return Array.from({ length: countPages(lines.length, linesPerPage) }, (_, page) =>
    lines.slice(page * linesPerPage, (page + 1) * linesPerPage),
  );
}
