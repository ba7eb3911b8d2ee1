/*
 * Describes the state changes of invoices as data: which rows a change may touch, when it is
 * refused, and the SQL that it sets. `changeOfOne` and `changeOfMany` turn each description into
 * an operation, and both end in `applyChange`, which runs a single UPDATE. A refusal or a failed
 * check stops the whole call, while a row that doesn't meet `only` is passed over and merely
 * lowers the returned count. Since `only` is part of the UPDATE itself, a row is judged in the
 * state in which it is written.
 */
import { z } from 'zod';
import { type PaymentPart, paymentColumns } from '#shared/billing/payments.ts';
import type { Permission } from '#shared/permissions.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { filled, flag, listOf, moment, rowId, whole } from '../../core/calls/fields.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { invoiceStatusExpression } from '../history/history-kinds.ts';
import { cnsBankAccountIdOf } from '../payers/bank-accounts.ts';
import { otherPayer } from '../payers/payers.ts';
import { type Refusals, refuseInvoice, withHistory } from './change-history.ts';

/** One change of state: the invoices that it may touch, and what it writes. All others stay as they are. */
interface Change<Shape extends z.ZodRawShape> {
  input?: Shape;
  needs?: Permission;
  /**
   * Rows that don't meet this are skipped without an error, so a caller learns of it only from the
   * number of changes. Left out, it lets through every listed row that passes the test for
   * deletion.
   */
  only?: Sql | ((values: z.output<z.ZodObject<Shape>>) => Sql);
  /** Why the change is refused outright. */
  refusals?: Refusals;
  /** Refuses the change as a whole. */
  check?(db: Database, ids: number[]): void;
  /**
   * Goes right after SET. SQLite works out all the right-hand sides from the old row before it
   * assigns anything, so a change can clear a column and still write its former value to the
   * history, whatever the order.
   */
  set(values: z.output<z.ZodObject<Shape>>, db: Database): Sql;
  /** It deletes or restores. Anything else leaves deleted invoices as they are: a payment there would be lost. */
  ofDeleted?: true;
}

/** Rows of the history that aren't invoices have no id. */
const ids = listOf(rowId.nullable()).transform((listed) => listed.filter((id) => id !== null));
const bankAccountId = rowId.nullable().default(null);
const now = sql`datetime('now')`;
const isClassic = sql`is_pid = 0`;
const isPid = sql`is_pid = 1`;
/** The CNS pays direct payments, and the invoices of its own payers. */
const isPaidByCns = sql`(is_pid = 1 OR other_payer_id IN (SELECT id FROM other_payers WHERE is_cns = 1))`;
/**
 * The subquery calls the table `item`, so that `invoices.id` still means the row being updated.
 * For that reason the condition works only in a change on `invoices`, not on `pid_history`.
 */
const isOwed = sql`(
  SELECT ${invoiceStatusExpression} FROM invoices AS item LEFT JOIN other_payers AS payer ON payer.id = item.other_payer_id
  WHERE item.id = invoices.id) NOT IN ('paid', 'deleted')`;
/** The CNS owes all of an invoice that was handed to one of its payers: a patient's money would stand nowhere. */
const hasPatientPart = sql`(is_pid = 1 OR total_amount = 0 OR cns_amount < total_amount)`;
const shownPayment = z
  .object({ time: z.string(), paymentMethod: z.string().nullable(), bankAccountId: rowId.nullable() })
  .optional();
const payment = {
  time: moment,
  paymentMethod: filled,
  bankAccountId,
  /** Don't overwrite a payment that somebody else has recorded meanwhile. */
  unlessPaid: flag.default(false),
  /** Corrects this payment, as it stands in the invoice. */
  shown: shownPayment,
};

/**
 * Fits a payment by the patient as well as one by the CNS. The latter comes without a payment
 * method, which is why that field is optional here.
 */
type Correction = Pick<z.output<z.ZodObject<typeof payment>>, 'time' | 'shown'> & {
  paymentMethod?: string;
  bankAccountId: number | null;
};
/**
 * A correction meets the payment that it was made from. One that a colleague has removed must not come back as a new
 * one. After a lost answer the correction is there already.
 */
const isShown = (part: PaymentPart, { shown, ...corrected }: Correction) => {
  // Without `shown` there is nothing to compare, and the payment is written over whatever stands
  // there.
  if (!shown) return sql`1`;
  const { paidAt, method, account } = paymentColumns[part];
  // A part without a column for the method is recognised by its time alone. If the payment was
  // removed, the column is NULL, `IN` doesn't hold, and the row is skipped.
  if (!method) return sql`${sql.named(paidAt)} IN (${shown.time}, ${corrected.time})`;
  const columns = sql`(${sql.named(paidAt)}, ${sql.named(method)}, ${sql.named(account)})`;
  const [before, after] = [shown, corrected].map(
    ({ time, paymentMethod, bankAccountId }) => sql`(${time}, ${paymentMethod ?? null}, ${bankAccountId})`,
  );
  // `IS` treats two NULLs as equal, which `=` doesn't, so a payment without an account is still
  // recognised. Say cash at 9:00 is corrected to 10:00: a row that has 9:00 is updated, one that
  // has 10:00 already is written again with the same values, and one that was emptied matches
  // neither.
  return sql`(${columns} IS ${before!} OR ${columns} IS ${after!})`;
};

const setPayment = ({ time, paymentMethod, bankAccountId }: z.output<z.ZodObject<typeof payment>>) =>
  sql`paid_by_patient_at = ${time}, payment_method = ${paymentMethod}, bank_account_id = ${bankAccountId}`;
/** A payment that is taken back stays in the change history. */
const withPaymentTakenBack = (part: PaymentPart) => {
  // These columns are read from the old row, although the same UPDATE sets some of them to NULL.
  // First and second payments both go under `paid_by_patient`; the amount and date in the entry
  // tell them apart.
  const { amount, paidAt, method, account } = paymentColumns[part];
  return withHistory(
    part === 'cns' ? 'paid_by_cns' : 'paid_by_patient',
    sql`json_object('amount', ${sql.named(amount)}, 'paid_at', ${sql.named(paidAt)}, 'payment_method', ${method ? sql.named(method) : sql`NULL`},
      'bank_account_id', ${sql.named(account)})`,
    sql`NULL`,
  );
};
const setCnsAccount = (db: Database) => sql`cns_bank_account_id = ${cnsBankAccountIdOf(db)}`;

/** Every state change of an invoice. Each returns the number of changed rows. */
export const invoiceChanges = {
  // Sending and reminders: each needs the previous step, and a second call doesn't move its date.
  'mark-invoices-as-mail-sent': changeOfMany('PUT invoices/mail-sent', 'markInvoicesAsMailSent', {
    // A paid invoice that is printed at the desk counts as sent too.
    input: { unlessPaid: flag.default(false) },
    only: ({ unlessPaid }) =>
      sql`${isClassic} AND mail_at IS NULL AND ${unlessPaid ? isOwed : sql`deleted_at IS NULL`}`,
    set: () => sql`mail_at = ${now}`,
  }),
  'mark-invoices-as-rappel1-sent': changeOfMany('PUT invoices/rappel1-sent', 'markInvoicesAsRappel1Sent', {
    only: sql`${isClassic} AND mail_at IS NOT NULL AND rappel1_at IS NULL AND ${isOwed}`,
    set: () => sql`rappel1_at = ${now}`,
  }),
  'mark-invoices-as-rappel2-sent': changeOfMany('PUT invoices/rappel2-sent', 'markInvoicesAsRappel2Sent', {
    only: sql`${isClassic} AND mail_at IS NOT NULL AND rappel1_at IS NOT NULL AND rappel2_at IS NULL AND ${isOwed}`,
    set: () => sql`rappel2_at = ${now}`,
  }),
  'mark-invoices-as-final-sent': changeOfMany('PUT invoices/final-sent', 'markInvoicesAsFinalSent', {
    only: sql`${isClassic} AND mail_at IS NOT NULL AND rappel1_at IS NOT NULL AND rappel2_at IS NOT NULL
      AND tribunal_at IS NULL AND ${isOwed}`,
    set: () => sql`tribunal_at = ${now}`,
  }),
  'change-invoices-mail-at': changeOfMany('PUT invoices/change-mail-at-by-ids', 'updateInvoicesMailAt', {
    input: { time: moment.nullable() },
    only: isClassic,
    // A null time takes the sending back: the reminders then pass the invoice over, and it can be
    // marked as sent again. Reminder dates that are already set stay.
    set: ({ time }) => sql`mail_at = ${time}`,
  }),

  // What the patient pays.
  'mark-invoice-as-paid-by-patient': changeOfOne(
    'PUT invoices/:id/paid-patient',
    'markInvoiceAsPaidByPatient',
    {
      input: { method: filled, bankAccountId },
      check: checkPayable,
      only: hasPatientPart,
      set: ({ method, bankAccountId }) =>
        sql`paid_by_patient_at = ${now}, payment_method = ${method}, bank_account_id = ${bankAccountId}`,
    },
  ),
  'change-invoice-paid-by-patient-at': changeOfOne(
    'PUT invoices/:id/change-paid-by-patient',
    'changeInvoicePaidByPatientAt',
    {
      input: payment,
      check: checkPayable,
      // With `unlessPaid` only an empty payment is filled in, and `shown` isn't looked at.
      only: ({ unlessPaid, ...payment }) =>
        sql`${hasPatientPart} AND ${unlessPaid ? sql`paid_by_patient_at IS NULL` : isShown('patient', payment)}`,
      set: setPayment,
    },
  ),
  'change-pid-invoice-paid-by-patient-at': changeOfOne(
    'PUT invoices/:id/change-pid-paid-by-patient',
    'changePIDInvoicePaidByPatientAt',
    { input: payment, only: (payment) => sql`${isPid} AND ${isShown('patient', payment)}`, set: setPayment },
  ),
  // A second payment is the rest of a first one.
  'change-invoice-paid-by-patient-at-2': changeOfOne(
    'PUT invoices/:id/change-paid-by-patient-2',
    'changeInvoicePaidByPatientAt2',
    {
      input: payment,
      // A first payment that covers the total leaves nothing for a second. `unlessPaid` protects a
      // second payment that is there already; without it, that payment may be replaced, provided
      // that it matches `shown` where this is given.
      only: ({ unlessPaid, ...payment }) => sql`${isClassic} AND paid_by_patient_at IS NOT NULL
        AND patient_amount < total_amount AND (paid_by_patient_at_2 IS NULL OR NOT ${unlessPaid})
        AND ${isShown('second', payment)}`,
      // The amount isn't asked for but follows from the first payment: of 8000 with 3000 paid, the
      // second is 5000. `patient_amount` keeps the 3000.
      set: ({ time, paymentMethod, bankAccountId }) => sql`
        patient_amount_2 = total_amount - patient_amount, paid_by_patient_at_2 = ${time},
        payment_method_2 = ${paymentMethod}, bank_account_id_2 = ${bankAccountId}`,
    },
  ),
  'reset-invoice-paid-by-patient-at-2': changeOfOne(
    'PUT invoices/:id/reset-paid-by-patient-2',
    'resetInvoicePaidByPatientAt2',
    {
      only: sql`${isClassic} AND paid_by_patient_at_2 IS NOT NULL`,
      set: () => sql`patient_amount_2 = NULL, paid_by_patient_at_2 = NULL, payment_method_2 = NULL,
        bank_account_id_2 = NULL, ${withPaymentTakenBack('second')}`,
    },
  ),
  // The patient owes all of it again, or the payer whom the invoice names.
  'reset-invoice-paid-by-patient-at': changeOfOne(
    'PUT invoices/:id/reset-paid-by-patient',
    'resetInvoicePaidByPatientAt',
    {
      only: sql`${isClassic} AND paid_by_patient_at IS NOT NULL AND paid_by_patient_at_2 IS NULL`,
      // A second payment has to be taken back first, since `only` skips the invoice while one
      // exists. The share grows back to what the CNS doesn't owe: with a total of 8000, 3000 paid
      // and no share of the CNS, `patient_amount` is 8000 again, while the history keeps the 3000.
      // Without another payer the subquery finds no row, and `payment_method` becomes NULL.
      set: () => sql`paid_by_patient_at = NULL, bank_account_id = NULL, patient_amount = total_amount - cns_amount,
        payment_method = (SELECT lower(short_name) FROM other_payers WHERE id = other_payer_id),
        ${withPaymentTakenBack('patient')}`,
    },
  ),
  // The patient owes his part of a direct payment again.
  'reset-pid-invoice-paid-by-patient-at': changeOfOne(
    'PUT invoices/:id/reset-pid-paid-by-patient',
    'resetPIDInvoicePaidByPatientAt',
    {
      refusals: { invoice_not_pid: isClassic, nothing_to_pay: sql`patient_amount <= 0` },
      only: sql`paid_by_patient_at IS NOT NULL`,
      // Unlike for a classic invoice, `patient_amount` stays, because taking back the payment
      // doesn't alter the patient's share. A direct payment that he hasn't paid isn't refused but
      // counts as 0 changes.
      set: () => sql`paid_by_patient_at = NULL, payment_method = NULL, bank_account_id = NULL,
        ${withPaymentTakenBack('patient')}`,
    },
  ),

  // What the CNS pays.
  'mark-invoice-as-paid-by-cns': changeOfOne('PUT invoices/:id/paid-cns', 'markInvoiceAsPaidByCNS', {
    only: isPaidByCns,
    set: (_, db) => sql`paid_by_cns_at = ${now}, ${setCnsAccount(db)}`,
  }),
  'change-invoice-paid-by-cns-at': changeOfOne(
    'PUT invoices/:id/change-paid-by-cns',
    'changeInvoicePaidByCNSAt',
    {
      input: { time: moment, bankAccountId, unlessPaid: payment.unlessPaid, shown: shownPayment },
      only: ({ unlessPaid, ...payment }) =>
        sql`${isPaidByCns} AND ${unlessPaid ? sql`paid_by_cns_at IS NULL` : isShown('cns', payment)}`,
      // An account that is given comes first. A correction without one keeps the account that is
      // recorded, and only a payment that has none falls back to the current account for the CNS.
      // So with account 3 stored and none given, `shown` decides between keeping 3 and taking the
      // current one.
      set: (
        { time, bankAccountId, shown },
        db,
      ) => sql`paid_by_cns_at = ${time}, cns_bank_account_id = coalesce(
        ${bankAccountId}, iif(${!!shown}, cns_bank_account_id, NULL), ${cnsBankAccountIdOf(db)})`,
    },
  ),
  'reset-invoice-paid-by-cns-at': changeOfOne(
    'PUT invoices/:id/reset-paid-by-cns',
    'resetInvoicePaidByCnsAt',
    {
      only: sql`paid_by_cns_at IS NOT NULL`,
      // `cns_bank_account_id` isn't cleared; the next payment by the CNS sets it anew.
      set: () => sql`paid_by_cns_at = NULL, ${withPaymentTakenBack('cns')}`,
    },
  ),
  'bulk-mark-invoices-as-paid-by-cns-by-ids': changeOfMany(
    'PUT invoices/bulk-mark-invoices-as-paid-by-cns-by-ids',
    'bulkChangeInvoicesPaidByCNSByIds',
    {
      input: { time: moment },
      only: sql`${isPid} AND paid_by_cns_at IS NULL`,
      set: ({ time }, db) => sql`paid_by_cns_at = ${time}, ${setCnsAccount(db)}`,
    },
  ),
  'bulk-mark-invoices-as-paid-by-cns-at-as-paid-by-patient-at': changeOfMany(
    'PUT invoices/bulk-mark-invoices-as-paid-by-cns-at-as-paid-by-patient-at',
    'bulkChangeInvoicesPaidByCNSAsPaidByPatientAtByIds',
    {
      only: sql`${isPid} AND paid_by_cns_at IS NULL`,
      // Each invoice gets its own date: the day on which the patient paid his part, or, where he
      // has paid nothing, the day of the invoice.
      set: (_, db) => sql`paid_by_cns_at = coalesce(paid_by_patient_at, created_at), ${setCnsAccount(db)}`,
    },
  ),

  'change-invoice-created-at': changeOfOne('PUT invoices/:id/change-created-at', 'changeInvoiceCreatedAt', {
    needs: 'invoice.edit_created_at',
    input: { newTime: moment },
    refusals: { invoice_is_pid: isPid, invoice_at_cns: sql`econnector_response IS NOT NULL` },
    check: (db, invoiceIds) => runHooks('invoices-changing', db, { invoiceIds }),
    set: ({ newTime }) =>
      sql`created_at = ${newTime}, ${withHistory('created_at', sql`created_at`, sql`${newTime}`)}`,
  }),
  // Who owes an unpaid invoice; none, or 0, stands for the patient himself.
  'change-invoice-payer': changeOfOne('PUT invoices/:id/change-payer', 'changeInvoicePayer', {
    input: { newPayerId: whole.nullish() },
    refusals: {
      invoice_is_pid: isPid,
      invoice_paid: sql`paid_by_patient_at IS NOT NULL OR paid_by_cns_at IS NOT NULL`,
    },
    check: (db, invoiceIds) => runHooks('invoices-changing', db, { invoiceIds }),
    // The total goes to one side as a whole. For 8000, a payer of the CNS gives 0 for the patient
    // and 8000 for the CNS; any other payer, or none, gives 8000 and 0. While an invoice is
    // unpaid, `payment_method` holds the payer's short name in lower case, so the history takes
    // the former payer from there.
    set({ newPayerId }, db) {
      const payer = newPayerId ? otherPayer(db, newPayerId) : undefined;
      const name = payer?.short_name.toLowerCase();
      return sql`other_payer_id = ${payer?.id}, payment_method = ${name},
        patient_amount = iif(${payer?.is_cns}, 0, total_amount), cns_amount = iif(${payer?.is_cns}, total_amount, 0),
        ${withHistory('payer', sql`payment_method`, sql`${name}`)}`;
    },
  }),

  // Deletion: first the invoice is only marked and can be restored, then it leaves every list.
  'mark-invoices-as-deleted': changeOfMany('PUT invoices/delete', 'markInvoicesAsDeleted', {
    needs: 'invoice.delete',
    check: checkDeletable,
    ofDeleted: true,
    set: () => sql`deleted_at = ${now}`,
  }),
  'remove-deleted-at-from-invoices': changeOfMany(
    'PUT invoices/remove-deleted-at',
    'removeDeletedAtFromInvoice',
    {
      check: (db, invoiceIds) => runHooks('invoices-restoring', db, { invoiceIds }),
      ofDeleted: true,
      // Removes only the first of the two marks. An invoice with `fully_deleted_at` stays out of
      // reach of the changes that ask for a live one.
      set: () => sql`deleted_at = NULL`,
    },
  ),
  'mark-invoices-as-fully-deleted': changeOfMany('PUT invoices/fully-delete', 'markInvoicesAsFullyDeleted', {
    needs: 'invoice.delete',
    check: checkDeletable,
    ofDeleted: true,
    set: () => sql`fully_deleted_at = ${now}`,
  }),
  'mark-pid-history-as-deleted': changeOfMany('PUT pid-history/delete', 'markPidHistoryAsDeleted', {
    needs: 'invoice.delete',
    ofDeleted: true,
    set: () => sql`deleted_at = ${now}`,
  }),
  'remove-deleted-at-from-pid-history': changeOfMany(
    'PUT pid-history/remove-deleted-at',
    'removeDeletedAtFromPidHistory',
    { ofDeleted: true, set: () => sql`deleted_at = NULL` },
  ),
  'mark-pid-history-as-fully-deleted': changeOfMany(
    'PUT pid-history/fully-delete',
    'markPidHistorysAsFullyDeleted',
    { needs: 'invoice.delete', ofDeleted: true, set: () => sql`fully_deleted_at = ${now}` },
  ),
};

/** A memoire that the CNS holds is cancelled there instead. Older versions deleted some, and those may go for good. */
function checkDeletable(db: Database, invoiceIds: number[]): void {
  // The CASE makes sure that `json_type` sees only valid JSON, as SQLite raises an error for
  // anything else and doesn't promise the order in which it evaluates the parts of an AND. A
  // missing answer gives NULL and doesn't count. Only the JSON value true does, not a text that
  // says so. One such invoice refuses the whole list.
  const invoiceId = db.value<number>`
    SELECT id FROM invoices WHERE id IN ${sql.list(invoiceIds)} AND deleted_at IS NULL AND fully_deleted_at IS NULL
      AND CASE WHEN json_valid(econnector_response) THEN json_type(econnector_response, '$.statut') = 'true' END`;
  if (invoiceId) refuse('invoice_at_cns', { invoiceId });
  runHooks('invoices-changing', db, { invoiceIds });
}

/**
 * `by` lets a hook tell a payment from the other changes that it is asked about.
 */
export function checkPayable(db: Database, invoiceIds: number[]): void {
  runHooks('invoices-changing', db, { invoiceIds, by: 'payment' });
}

function changeOfOne<Shape extends z.ZodRawShape>(
  route: `PUT invoices/:id/${string}`,
  action: string,
  change: Change<Shape>,
) {
  return operation(route, {
    needs: change.needs ?? 'user',
    input: { ...change.input, id: rowId } as Shape & { id: typeof rowId },
    run: (input, call) => {
      // The id is split off, so that `values` holds just the fields that the change declares. They
      // go on to `only`, to `set` and into the log.
      const { id, ...values } = input as unknown as { id: number };
      // Only a change with `refusals` reports a missing or deleted invoice as not found. For the
      // others such an id passes this point and, unless the check refuses it, ends as 0 changes.
      if (change.refusals) refuseInvoice(call.db, id, change.refusals);
      change.check?.(call.db, [id]);
      return applyChange(call, 'invoices', action, [id], change, values as never, { invoiceId: id });
    },
  });
}

/** Of invoices, or of the direct payments that failed, as the route says. */
function changeOfMany<Shape extends z.ZodRawShape>(
  route: `PUT ${'invoices' | 'pid-history'}/${string}`,
  action: string,
  change: Change<Shape>,
) {
  // The beginning of the route chooses the table as well as the name under which the ids are
  // logged, so a new route for failed direct payments must begin in the same way.
  const [table, name] = route.startsWith('PUT pid-history')
    ? (['pid_history', 'pidHistoryIds'] as const)
    : (['invoices', 'invoiceIds'] as const);
  return operation(route, {
    needs: change.needs ?? 'user',
    input: { ...change.input, ids } as Shape & { ids: typeof ids },
    run: (input, call) => {
      const { ids, ...values } = input as unknown as { ids: number[] };
      // Check and update share a transaction: what the check has found still holds when the rows
      // are written, and an error leaves none of them changed.
      return call.db.transaction(() => {
        change.check?.(call.db, ids);
        return applyChange(call, table, action, ids, change, values as never, { [name]: ids });
      });
    },
  });
}

function applyChange<Shape extends z.ZodRawShape>(
  call: Pick<Call, 'db' | 'doctor' | 'user'>,
  table: 'invoices' | 'pid_history',
  action: string,
  changed: number[],
  { only = sql`1`, set, ofDeleted }: Change<Shape>,
  values: z.output<z.ZodObject<Shape>>,
  logged: object,
): { changes: number } {
  const { db, doctor } = call;
  const which = typeof only === 'function' ? only(values) : only;
  // Deleting and restoring must reach rows that carry a mark already, so they go without this
  // test.
  const isLive = ofDeleted ? sql`1` : sql`deleted_at IS NULL AND fully_deleted_at IS NULL`;
  // The time of the last change is written for invoices only; a row of `pid_history` gets just
  // what `set` says.
  const touched = table === 'invoices' ? sql`, updated_at = ${now}` : sql.none;
  const { changes } = db.run`
    UPDATE ${sql.named(table)} SET ${set(values, db)}${touched} WHERE id IN ${sql.list(changed)} AND ${isLive} AND ${which}`;
  // Nothing is announced when no row was touched, but the attempt is still logged, with
  // `rowsAffected` 0.
  if (changes) announce('invoices', doctor);
  logActivity(call, 'invoices', action, { ...logged, ...values, rowsAffected: changes });
  return { changes };
}
