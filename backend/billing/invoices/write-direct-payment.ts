/*
 * Writes direct payments, the invoices with is_pid = 1, either as a new row or by converting an
 * unpaid classic one. Both ways pass through writeOnce, which runs the write at most once per
 * request key and tells the rest of the program only when something was written. A conversion must
 * be checked before its UPDATE, because that changes the very columns the check reads. An attempt
 * that the CNS refused goes to pid_history instead and creates no invoice.
 */
import { z } from 'zod';
import type { InvoiceShares } from '#shared/billing/payments.ts';
import type { Cents } from '#shared/money.ts';
import { moveBilledVisitOn } from '../../agenda/agenda.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { amount, filled, flag, rowId } from '../../core/calls/fields.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, insert, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { cnsBankAccountIdOf, currentDoctorId } from '../payers/bank-accounts.ts';
import { refuseClaimed } from '../statements/claims.ts';
import { refuseInvoice, withHistory } from './change-history.ts';
import { classicData } from './invoice-fields.ts';
import { newInvoiceNumber } from './invoice-number.ts';
import { knownPatient } from './known-patient.ts';
import { type InvoiceWriteRequest, writeInvoiceOnce } from './write-once.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

export interface PidInvoice extends InvoiceWriteRequest, InvoiceShares {
  /** Written by `writeDirectPaymentData`. */
  data: string;
  paymentMethod: string;
  bankAccountId: number | null;
  v2: boolean;
  details: string | null;
  /** When the patient paid, if the invoice is only written later. */
  paidAt?: string;
}

/**
 * What a request leaves out gets a definite value here: v2 becomes false, bankAccountId and
 * details become null. The write functions can therefore store all three as they are.
 */
export const pidInvoiceFields = {
  patient_id: rowId,
  data: classicData,
  totalAmount: amount,
  patientAmount: amount,
  cnsAmount: amount,
  paymentMethod: filled,
  bankAccountId: rowId.nullable().default(null),
  v2: flag.nullish().transform(Boolean),
  details: z.string().nullable().default(null),
};

/** Writes a direct payment once per request key. The patient has paid his part. Returns the invoice's id. */
export function addPIDInvoice(call: Here, invoice: PidInvoice): number {
  const { db } = call;
  return writeOnce(call, 'addPIDInvoice', invoice, () => {
    // Taken inside the callback, so a repeated request key never gets this far and asks for no
    // second number.
    const { format, number } = newInvoiceNumber(db);
    // The same moment fills created_at and paid_by_patient_at, so an invoice written later with a
    // paidAt is also dated to that payment.
    return db.run`
      INSERT INTO invoices (
        doctor_id, patient_id, created_at, is_pid, data, total_amount, patient_amount, cns_amount,
        paid_by_patient_at, payment_method, bank_account_id, cns_bank_account_id,
        v2, details, invoice_number_format, custom_invoice_number
      ) VALUES (
        ${currentDoctorId(db)}, ${knownPatient(db, invoice.patient_id)}, ${momentOf(invoice)}, 1, ${invoice.data},
        ${invoice.totalAmount}, ${invoice.patientAmount}, ${invoice.cnsAmount},
        ${momentOf(invoice)}, ${invoice.paymentMethod}, ${invoice.bankAccountId}, ${cnsBankAccountIdOf(db)},
        ${invoice.v2}, ${invoice.details}, ${format}, ${number}
      )`.id;
  });
}

/** Turns an unpaid classic invoice into a direct payment. It keeps its date and number. */
export function convertInvoiceToPID(
  call: Here,
  id: number,
  given: Omit<PidInvoice, 'patient_id'> & { patient_id?: number },
): number {
  const { db } = call;
  // writeOnce needs the patient to compare with the one stored under the request key and to move
  // the visit on. A patient_id given by the caller isn't trusted blindly: checkConvertible
  // compares it with the row.
  const patient_id =
    given.patient_id ??
    db.value<number>`SELECT patient_id FROM invoices WHERE id = ${id}` ??
    refuse('invoice_not_found', { invoiceId: id });
  return writeOnce(call, 'convertInvoiceToPID', { ...given, patient_id }, () => {
    // Checked inside the callback, because a retry finds the invoice already converted. Outside
    // it, the retry would be refused with invoice_is_pid instead of getting its id back.
    checkConvertible(db, id, patient_id);
    // The other payer and the mailing, rappel and tribunal dates are emptied, so nothing of the
    // classic invoice's collection stays on the row. created_at and the number columns aren't set
    // and so keep their values.
    db.run`
      UPDATE invoices SET is_pid = 1, data = ${given.data}, total_amount = ${given.totalAmount},
        patient_amount = ${given.patientAmount}, cns_amount = ${given.cnsAmount},
        paid_by_patient_at = ${momentOf(given)}, payment_method = ${given.paymentMethod}, other_payer_id = NULL,
        bank_account_id = ${given.bankAccountId}, cns_bank_account_id = ${cnsBankAccountIdOf(db)},
        mail_at = NULL, rappel1_at = NULL, rappel2_at = NULL, tribunal_at = NULL,
        v2 = ${given.v2}, details = ${given.details}, updated_at = datetime('now'),
        ${withHistory('type', sql`'Classique'`, sql`'PID'`)}
      WHERE id = ${id}`;
    return id;
  });
}

/**
 * A given paidAt is stored as it stands, while the fallback is evaluated by the database, in UTC
 * as YYYY-MM-DD HH:MM:SS.
 */
const momentOf = ({ paidAt }: Pick<PidInvoice, 'paidAt'>) => paidAt ?? sql`datetime('now')`;

/**
 * Another patient's invoice is answered with invoice_not_found. A payment by either side, patient
 * or CNS, is enough to rule a conversion out.
 */
export function checkConvertible(db: Database, id: number, patientId: number): void {
  refuseInvoice(db, id, {
    invoice_not_found: sql`patient_id <> ${patientId}`,
    invoice_is_pid: sql`is_pid = 1`,
    invoice_paid: sql`paid_by_patient_at IS NOT NULL OR paid_by_cns_at IS NOT NULL`,
    invoice_at_cns: sql`econnector_response IS NOT NULL`,
  });
  refuseClaimed(db, id);
  // Runs after the checks, and names the conversion so that a hook can tell it from other changes
  // to an invoice.
  runHooks('invoices-changing', db, { invoiceIds: [id], by: 'conversion' });
}

/** Records a direct payment that the CNS refused, now or at the given moment. Returns the row's id. */
export function insertPidHistory(
  { db, doctor }: DoctorData,
  attempt: {
    patient_id: number;
    pid_id: string;
    data: string;
    patient_amount: Cents;
    cns_amount: Cents;
    created_at?: string;
  },
): number {
  const { patient_id, pid_id, data, patient_amount, cns_amount, created_at } = attempt;
  // The row belongs to no invoice, hence invoice_id 0. The total is derived from the shares: 1000
  // and 4368 cents give 5368. No request key guards this insert, so each call adds a row.
  const id = insert(db, 'pid_history', {
    invoice_id: 0,
    patient_id: knownPatient(db, patient_id),
    doctor_id: currentDoctorId(db),
    pid_id,
    created_at: created_at ?? sql`datetime('now')`,
    data,
    patient_amount,
    cns_amount,
    total_amount: patient_amount + cns_amount,
    status: 'failed',
  });
  announce('invoices', doctor);
  return id;
}

function writeOnce(call: Here, action: string, invoice: PidInvoice, write: () => number): number {
  // No rewrite callback is passed, so a known key returns the stored invoice unchanged, even with
  // a higher requestAttempt.
  const { invoiceId, repeated } = writeInvoiceOnce(call.db, invoice, write);
  if (repeated) return invoiceId;
  // Reached only after writeInvoiceOnce has returned, so a refused write is neither announced nor
  // logged.
  announce('invoices', call.doctor);
  moveBilledVisitOn(call, invoice.patient_id);
  // The act data, the text of the details and the request key are taken out of what is logged; of
  // the details, only their presence is recorded.
  const { patient_id: patientId, data, details, requestKey, ...logged } = invoice;
  logActivity(call, 'invoices', action, {
    invoiceId,
    patientId,
    ...logged,
    detailsProvided: details !== null,
  });
  return invoiceId;
}
