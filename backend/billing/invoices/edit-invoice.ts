/*
 * Replaces the act lines of an existing invoice, and bills a single further act as a child of
 * another invoice. Both ways of editing meet in `replaceLines`, which works out the new shares,
 * writes data, amounts and history in one transaction, and then has the sources of the lines
 * corrected. What may be edited is decided before that by each entry point, except for the answer
 * of the CNS, which `replaceLines` checks itself. A new child goes to `writeClassicInvoice`
 * instead.
 */
import { type CnsCodeLine, isFilled, totalOf } from '#shared/billing/act-line.ts';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { classicShares, type InvoiceShares } from '#shared/billing/payments.ts';
import type { Cents } from '#shared/money.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { LARGEST_AMOUNT } from '../../core/calls/fields.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { listOtherPayers } from '../payers/payers.ts';
import { refuseInvoice, withHistory } from './change-history.ts';
import { correctSources } from './line-sources.ts';
import { writeClassicInvoice } from './write-classic.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/**
 * Corrects the act lines of a classic invoice that hasn't been sent. `before` is the data that the editor started
 * from, so that somebody else's correction isn't overwritten.
 */
export function updateInvoiceCodes(call: Here, id: number, lines: CnsCodeLine[], before?: string): void {
  const stored = call.db.value<string | null>`SELECT data FROM invoices WHERE id = ${id}` ?? null;
  // The first answer was lost, and the editor saves once more.
  if (before && before !== stored && stored === withLines(stored, billable(lines))) return;
  // The first condition that holds gives the code, so an invoice that was both sent and changed is
  // refused as sent. A comparison with NULL is never true in SQL, so an invoice without data isn't
  // refused as changed.
  refuseInvoice(call.db, id, {
    invoice_is_pid: sql`is_pid = 1`,
    invoice_at_cns: sql`econnector_response IS NOT NULL`,
    invoice_sent: sql`mail_at IS NOT NULL`,
    invoice_changed: sql`${before} <> data`,
  });
  logActivity(call, 'invoices', 'updateInvoiceCodes', replaceLines(call, id, lines));
}

/** Who pays, what was paid and the accident stay as they are; only what is still owed follows the new total. */
function replaceLines(call: Here, id: number, edited: CnsCodeLine[]) {
  const { db, doctor } = call;
  const lines = billable(edited);
  // The invoice is read in the same transaction that writes it, so shares, history and sources all
  // start from one state. A refusal on the way undoes everything.
  const change = db.transaction(() => {
    const invoice = db.get<Invoice>`SELECT * FROM invoices WHERE id = ${id}` ?? refuse('invoice_not_found');
    // `addOrUpdateChildInvoice` comes here without having looked at the answer of the CNS, so this
    // check is the one that protects a child invoice.
    if (invoice.econnector_response !== null) refuse('invoice_at_cns', { invoiceId: id });
    runHooks('invoices-changing', db, { invoiceIds: [id] });
    const { patientAmount, cnsAmount, totalAmount } = sharesAfter(db, invoice, totalOf(lines));
    const data = withLines(invoice.data, lines);
    const before = linesOf(invoice.data);
    // Read back from the new data and not taken from `lines`, so that both states have passed
    // through the same reader before they are compared.
    const after = linesOf(data);
    const [oldCodes, newCodes] = [before, after].map((each) => each.map(summary));
    db.run`
      UPDATE invoices SET data = ${data}, total_amount = ${totalAmount},
        patient_amount = ${patientAmount}, cns_amount = ${cnsAmount}, updated_at = datetime('now'),
        ${withHistory('codes', sql`json(${JSON.stringify(oldCodes)})`, sql`json(${JSON.stringify(newCodes)})`)}
      WHERE id = ${id}`;
    correctSources(call, { invoiceId: id, patientId: invoice.patient_id, before, after });
    return {
      invoiceId: id,
      oldCodes,
      newCodes,
      oldTotalAmount: invoice.total_amount,
      newTotalAmount: totalAmount,
    };
  });
  // Stands after the transaction, so a correction that was refused or rolled back is not
  // announced.
  announce('invoices', doctor);
  return change;
}

/** Returns the filled lines, provided that they make a valid invoice. */
function billable(typed: CnsCodeLine[]): CnsCodeLine[] {
  const lines = typed.filter(isFilled);
  if (!lines.length) refuse('invoice_without_acts');
  const total = totalOf(lines);
  // Written as a negation so that NaN is refused too: it fails both comparisons, while `total < 0
  // || total > LARGEST_AMOUNT` would let it through.
  if (!(total >= 0 && total <= LARGEST_AMOUNT)) refuse('invalid_input', { field: 'tarif' });
  return lines;
}

/**
 * Carries the accident over into the new data. `updateInvoiceCodes` compares this text with the
 * stored one to recognise a repeated save, so the same lines must give the same text.
 */
const withLines = (data: string | null, lines: CnsCodeLine[]) =>
  writeClassicData(lines, readInvoiceData(data)?.accident);

const linesOf = (data: string | null) => readInvoiceData(data)?.lines ?? [];

const summary = ({ code, desc, tarif, number, dateOfService }: CnsCodeLine) => ({
  code,
  desc,
  tarif,
  number,
  dateOfService,
});

/** Refuses a total that contradicts a recorded payment. A first payment stays, and the rest becomes due. */
function sharesAfter(db: Database, invoice: Invoice, totalAmount: Cents): InvoiceShares {
  const { patient_amount: patientAmount, cns_amount: cnsAmount } = invoice;
  // With an equal total the shares stay even on a paid invoice, so a code or a date can still be
  // corrected there.
  if (totalAmount === invoice.total_amount) return { patientAmount, cnsAmount, totalAmount };
  if (invoice.paid_by_cns_at || invoice.paid_by_patient_at_2)
    refuse('invoice_paid', { invoiceId: invoice.id });
  if (!invoice.paid_by_patient_at) {
    const payer = listOtherPayers(db).find(({ id }) => id === invoice.other_payer_id);
    return classicShares(totalAmount, payer);
  }
  // With a total of 8000 and a first payment of 3000, a new total of 10000 keeps the 3000 and
  // leaves 7000 due. A new total of 2000 is refused, since more than that has been received.
  if (patientAmount + cnsAmount > totalAmount) refuse('invoice_paid', { invoiceId: invoice.id });
  return { patientAmount, cnsAmount, totalAmount };
}

export interface ChildInvoice {
  childInvoiceId: number | null;
  parentInvoiceId: number;
  data: CnsCodeLine;
  requestKey: string | null;
}

/** Bills one more act as a child invoice. Saving it again changes only its act. */
export function addOrUpdateChildInvoice(call: Here, child: ChildInvoice): { invoiceId: number } {
  const { childInvoiceId, parentInvoiceId, data: line, requestKey } = child;
  if (childInvoiceId) {
    // `IS NOT` also holds when `parent_id` is NULL, so an invoice that is no child at all is
    // refused, just like the child of another parent.
    refuseInvoice(call.db, childInvoiceId, { invoice_not_found: sql`parent_id IS NOT ${parentInvoiceId}` });
    const change = replaceLines(call, childInvoiceId, [line]);
    logActivity(call, 'invoices', 'addOrUpdateChildInvoice', { ...change, parentInvoiceId, isUpdate: true });
    return { invoiceId: childInvoiceId };
  }
  // The child's patient comes from the parent and not from the caller, so the two can't differ.
  const patientId = call.db.value<number>`
    SELECT patient_id FROM invoices WHERE id = ${parentInvoiceId} AND fully_deleted_at IS NULL`;
  return writeClassicInvoice(call, {
    parentInvoiceId,
    patient_id: patientId ?? refuse('invoice_not_found', { invoiceId: parentInvoiceId }),
    data: writeClassicData(billable([line])),
    totalAmount: totalOf([line]),
    v2: false,
    details: null,
    customInvoiceNumber: null,
    requestKey,
  });
}
