/*
 * Declares the calls on memos, each tying the checks of its input to the function that does the
 * work. Checked input reaches run together with the call: the handlers that read hand on only its
 * db, while those that change something pass the whole call. Creating, rebilling and billing the
 * patient declare once and also wrap their work in call.once, so the two belong together. Only the
 * payment for several documents has steps of its own: it opens a transaction and settles memos
 * first, then invoices through the billing module's operations.
 */
import { z } from 'zod';
import { invoiceChanges } from '../../billing/billing.ts';
import { count, day, filled, flag, listOf, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import { healthNetOperation, refuseHealthNet } from '../healthnet-operation.ts';
import { editMemo } from './edit-memo.ts';
import { findMemos, listPatientMemos, memoSegments, readAlerts } from './find-memos.ts';
import {
  billPatient,
  classMemo,
  createMemoFromSessions,
  deleteMemo,
  markDunning,
  payMemo,
  rebillMemo,
  unpayMemo,
} from './memos.ts';

/**
 * Spread into the inputs of both payment calls, so that neither can be made without a method and a
 * day. Creating a memo has its own looser pair, in which both may be null or absent.
 */
const payment = { paymentMethod: filled, paidAt: day };

/** The fee notes, from their sessions to the court. */
export const memoOperations = {
  /** A page of the list: a practice may have tens of thousands. */
  'find-healthnet-memos': healthNetOperation('memos', {
    reads: ['healthnet', 'patients'],
    input: {
      segment: oneOf(...memoSegments).default('all'),
      text: shortText.default(''),
      before: rowId.optional(),
      count: count(200),
    },
    run: (search, { db }) => findMemos(db, search),
  }),
  /** What patients owe. With a year, whatever was written for them in it. */
  'list-healthnet-patient-memos': healthNetOperation('patient-memos', {
    reads: ['healthnet', 'patients'],
    input: { year: count(0, 9999) },
    run: ({ year }, { db }) => listPatientMemos(db, year),
  }),
  'get-healthnet-alerts': healthNetOperation('alerts', {
    reads: 'healthnet',
    run: (_, { db }) => readAlerts(db),
  }),
  'create-healthnet-memo': healthNetOperation('memo-create', {
    once: true,
    input: {
      ordonnanceId: rowId,
      sessionIds: listOf(rowId, 200),
      mode: oneOf('TP', 'PD'),
      paymentMethod: filled.nullish(),
      paidAt: day.nullish(),
    },
    // The rest of the input, paymentMethod and paidAt, is gathered as payment, which hides the
    // constant of field checks of the same name inside this handler.
    run: ({ ordonnanceId, sessionIds, mode, ...payment }, call) =>
      call.once(() => createMemoFromSessions(call, ordonnanceId, sessionIds, mode, payment)),
  }),
  'edit-healthnet-memo': healthNetOperation('memo-edit', {
    input: {
      id: rowId,
      keepLineIds: listOf(rowId, 200),
      changes: listOf(
        z.object({ lineId: rowId, date: shortText.optional(), lieu: shortText.optional() }),
        200,
      ).default([]),
    },
    // Changes fall back to an empty list, so a call that only drops lines need send no more than
    // the ids to keep.
    run: ({ id, keepLineIds, changes }, call) => editMemo(call, id, keepLineIds, changes),
  }),
  'rebill-healthnet-memo': healthNetOperation('memo-rebill', {
    once: true,
    input: { id: rowId, lines: listOf(z.object({ lineId: rowId, date: day, code: shortText }), 200) },
    run: ({ id, lines }, call) => call.once(() => rebillMemo(call, id, lines)),
  }),
  'bill-healthnet-patient': healthNetOperation('memo-bill-patient', {
    once: true,
    input: { id: rowId, decisionDate: day },
    run: ({ id, decisionDate }, call) => call.once(() => billPatient(call, id, decisionDate)),
  }),
  'delete-healthnet-memo': healthNetOperation('memo-delete', {
    needs: 'invoice.delete',
    input: { id: rowId },
    run({ id }, call) {
      deleteMemo(call, id);
      // Reached only if deleteMemo didn't throw; its own result is not passed on.
      return { deleted: true };
    },
  }),
  'class-healthnet-memo': healthNetOperation('memo-class', {
    input: { id: rowId, classed: flag },
    run: ({ id, classed }, call) => classMemo(call, id, classed),
  }),

  'pay-healthnet-memo': healthNetOperation('memo-pay', {
    input: { id: rowId, ...payment },
    run: ({ id, ...payment }, call) => payMemo(call, id, payment),
  }),
  'unpay-healthnet-memo': healthNetOperation('memo-unpay', {
    input: { id: rowId },
    run: ({ id }, call) => unpayMemo(call, id),
  }),
  /** One payment for several documents of a patient: all are recorded, or none. */
  'pay-healthnet-documents': healthNetOperation('documents-pay', {
    input: {
      memoIds: listOf(rowId, 1000).default([]),
      invoiceIds: listOf(rowId, 1000).default([]),
      ...payment,
      /** How invoices name the method: its key, or "bank" with the account. */
      invoiceMethod: filled,
      bankAccountId: rowId.nullable().default(null),
    },
    // The memos' method and the invoices' method arrive as two fields because the two kinds of
    // document name it differently; the day is shared by both.
    run: ({ memoIds, invoiceIds, paymentMethod, paidAt, invoiceMethod, bankAccountId }, call) =>
      call.db.transaction(() => {
        for (const id of memoIds) payMemo(call, id, { paymentMethod, paidAt });
        for (const id of invoiceIds) {
          // The invoice operations call the day time, and take their own name of the method with
          // the bank account. This local payment hides the module's field checks.
          const payment = { time: paidAt, paymentMethod: invoiceMethod, bankAccountId, unlessPaid: true };
          // After a payment on account, this is the rest.
          const isRest = call.db
            .value`SELECT paid_by_patient_at IS NOT NULL AND patient_amount < total_amount FROM invoices WHERE id = ${id}`;
          // With a total of 100, a patient's part of 40 and a payment day already set, the query
          // is true and the second operation records the rest. Without a payment day, or with a
          // part equal to the total, the first one is used. A part that is NULL makes the
          // condition NULL, which also leads to the first.
          const pay = isRest ? 'change-invoice-paid-by-patient-at-2' : 'change-invoice-paid-by-patient-at';
          // The same call is handed on, so the invoice is written through the db whose transaction
          // is open here.
          const paid = invoiceChanges[pay].run({ id, ...payment }, call);
          // An invoice on which nothing changed refuses the whole payment. The refusal has to be
          // thrown inside the transaction: if memos 5 and 6 went through and invoice 9 changes no
          // row, the payments of 5 and 6 are undone too.
          if (!(paid as { changes: number }).changes) refuseHealthNet('memoPaid');
        }
        return { paid: true };
      }),
  }),
  'mark-healthnet-dunning': healthNetOperation('memo-dunning', {
    input: {
      ids: listOf(rowId),
      step: z.coerce.number().pipe(z.union([z.literal(1), z.literal(2), z.literal(3)])),
    },
    // The step is 1, 2 or 3 by now: the input turns "2" into 2 before comparing, and turns down 0
    // or 4.
    run: ({ ids, step }, call) => ({ marked: markDunning(call, ids, step) }),
  }),
};
