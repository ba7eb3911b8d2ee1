import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { AAA_PAYER_ID, classicShares } from '#shared/billing/payments.ts';
import type { Cents } from '#shared/money.ts';
import { moveBilledVisitOn } from '../../agenda/agenda.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { Database } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { currentDoctorId } from '../payers/bank-accounts.ts';
import { otherPayer } from '../payers/payers.ts';
import { claimingStatement } from '../statements/claims.ts';
import { newInvoiceNumber } from './invoice-number.ts';
import { knownPatient } from './known-patient.ts';
import {
  correctSources,
  givenSources,
  type NamedSources,
  refuseGoneSources,
  settleSources,
} from './line-sources.ts';
import { type InvoiceWriteRequest, writeInvoiceOnce } from './write-once.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

export interface ClassicInvoice extends InvoiceWriteRequest, NamedSources {
  /** Written by `writeClassicData`. */
  data: string;
  totalAmount: Cents;
  v2: boolean;
  details: string | null;
  customInvoiceNumber: string | null;
  /** The invoice that this one adds an act to. */
  parentInvoiceId?: number;
  isAnotherVisit?: boolean;
}

/** How a classic invoice is settled; nobody has paid while neither is given. */
export interface Settlement {
  /** The patient pays all of it now, or a part on account. */
  payment?: { paidByPatient: Cents; method: string; bankAccountId: number | null };
  /** Somebody else owes it. */
  payerId?: number;
}

/** Writes a classic invoice once per request key. A later attempt under the key changes lines and settlement. */
export function writeClassicInvoice(
  call: Here,
  invoice: ClassicInvoice,
  settlement: Settlement = {},
): { invoiceId: number } {
  const { db } = call;
  const { patient_id: patientId } = invoice;
  const terms = termsOf(db, invoice, settlement);
  const { invoiceId, repeated, rewritten } = writeInvoiceOnce(
    db,
    invoice,
    () => {
      const sources = givenSources(db, invoice);
      refuseGoneSources(db, patientId, sources);
      if (!invoice.parentInvoiceId) {
        runHooks('invoice-adding', db, { patientId, sources, isAnotherVisit: invoice.isAnotherVisit });
      }
      const id = insertInvoice(db, invoice, terms);
      settleSources(call, patientId, sources, id);
      return id;
    },
    (id) => {
      const sources = givenSources(db, invoice);
      refuseGoneSources(db, patientId, sources, id);
      const isRewritten = rewriteInvoice(call, id, patientId, terms);
      settleSources(call, patientId, sources, id);
      return isRewritten;
    },
  );
  if (repeated && !rewritten) return { invoiceId };
  announce('invoices', call.doctor);
  if (!invoice.parentInvoiceId) moveBilledVisitOn(call, patientId);
  const { data, ...logged } = terms;
  logActivity(call, 'invoices', rewritten ? 'rewriteClassicInvoiceChoice' : actionOf(invoice, settlement), {
    invoiceId,
    parentInvoiceId: invoice.parentInvoiceId,
    patientId,
    ...logged,
    v2: invoice.v2,
    detailsProvided: invoice.details !== null,
    customInvoiceNumber: invoice.customInvoiceNumber,
  });
  return { invoiceId };
}

function actionOf({ parentInvoiceId }: ClassicInvoice, { payment, payerId }: Settlement): string {
  if (parentInvoiceId) return 'addOrUpdateChildInvoice';
  if (payment) return 'addInvoiceAsPaidByPatient';
  if (payerId === AAA_PAYER_ID) return 'addInvoiceAsAAA';
  return payerId ? 'addInvoiceAsOtherPayer' : 'addClassicInvoice';
}

/** What a later attempt may change of an invoice. */
interface Terms {
  data: string;
  totalAmount: Cents;
  patientAmount: Cents;
  cnsAmount: Cents;
  paid: boolean;
  paymentMethod: string | null;
  bankAccountId: number | null;
  otherPayerId: number | null;
}

function termsOf(
  db: Database,
  { data, totalAmount }: ClassicInvoice,
  { payment, payerId }: Settlement,
): Terms {
  const open = { data, paid: false, paymentMethod: null, bankAccountId: null, otherPayerId: null };
  if (payment) {
    const { paidByPatient, method, bankAccountId } = payment;
    // A payment of nothing would print as paid in full.
    if (paidByPatient > totalAmount || (!paidByPatient && totalAmount)) refuse('payment_out_of_range');
    return {
      ...open,
      totalAmount,
      patientAmount: paidByPatient,
      cnsAmount: 0,
      paid: true,
      paymentMethod: method,
      bankAccountId,
    };
  }
  if (!payerId) return { ...open, ...classicShares(totalAmount) };
  const payer = otherPayer(db, payerId);
  return {
    ...open,
    ...classicShares(totalAmount, payer),
    paymentMethod: payer.short_name.toLowerCase(),
    otherPayerId: payer.id,
  };
}

function insertInvoice(db: Database, invoice: ClassicInvoice, terms: Terms): number {
  const patientId = knownPatient(db, invoice.patient_id);
  const { format, number } = newInvoiceNumber(db, invoice.customInvoiceNumber);
  return db.run`
    INSERT INTO invoices (
      doctor_id, patient_id, created_at, is_pid, data, total_amount, patient_amount, cns_amount,
      paid_by_patient_at, payment_method, bank_account_id, other_payer_id,
      v2, details, invoice_number_format, custom_invoice_number, parent_id
    ) VALUES (
      ${currentDoctorId(db)}, ${patientId}, datetime('now'), 0, ${terms.data}, ${terms.totalAmount},
      ${terms.patientAmount}, ${terms.cnsAmount}, iif(${terms.paid}, datetime('now'), NULL),
      ${terms.paymentMethod}, ${terms.bankAccountId}, ${terms.otherPayerId}, ${invoice.v2}, ${invoice.details},
      ${format}, ${number}, ${invoice.parentInvoiceId}
    )`.id;
}

/** An invoice that has gone its way since, by the history or the CNS, isn't settled a second time from here. */
function rewriteInvoice(call: Here, id: number, patientId: number, terms: Terms): boolean {
  const { db } = call;
  const written = db.get<{ data: string; isAsBefore: number }>`
    SELECT data, data = ${terms.data} AND total_amount = ${terms.totalAmount} AND patient_amount = ${terms.patientAmount}
      AND cns_amount = ${terms.cnsAmount} AND (paid_by_patient_at IS NOT NULL) = ${terms.paid}
      AND payment_method IS ${terms.paymentMethod} AND bank_account_id IS ${terms.bankAccountId}
      AND other_payer_id IS ${terms.otherPayerId} AND deleted_at IS NULL AND fully_deleted_at IS NULL AS isAsBefore
    FROM invoices WHERE id = ${id}`;
  if (written?.isAsBefore) return false;
  runHooks('invoices-changing', db, { invoiceIds: [id] });
  const { changes } = db.run`
    UPDATE invoices AS item SET data = ${terms.data}, total_amount = ${terms.totalAmount},
      patient_amount = ${terms.patientAmount}, cns_amount = ${terms.cnsAmount},
      paid_by_patient_at = iif(${terms.paid}, coalesce(paid_by_patient_at, datetime('now')), NULL),
      payment_method = ${terms.paymentMethod}, bank_account_id = ${terms.bankAccountId},
      other_payer_id = ${terms.otherPayerId}, updated_at = datetime('now')
    WHERE id = ${id} AND is_pid = 0 AND deleted_at IS NULL AND fully_deleted_at IS NULL AND mail_at IS NULL
      AND paid_by_cns_at IS NULL AND paid_by_patient_at_2 IS NULL AND econnector_response IS NULL
      AND ${claimingStatement} IS NULL`;
  if (!changes) refuse('invoice_moved_on', { invoiceId: id });
  const [before = [], after = []] = [written?.data, terms.data].map((data) => readInvoiceData(data)?.lines);
  correctSources(call, { invoiceId: id, patientId, before, after });
  return true;
}
