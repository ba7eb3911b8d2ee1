/*
 * Matches bank transfers with open invoices and records the payments. A statement is first
 * matched, which changes nothing; the user's choice then comes back through apply-bank-payments,
 * which checks each transfer against the database again. Fee notes travel the same way under
 * negated ids and are paid by their own feature. Both operations that write announce the change to
 * the invoices and log what was done.
 */
import { z } from 'zod';
import { banks } from '#shared/billing/bank/banks.ts';
import { paymentColumns } from '#shared/billing/payments.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { amount, day, filled, listOf, oneOf, rowId, shortText, whole } from '../../core/calls/fields.ts';
import { isDemoDoctor } from '../../core/data/demo-practice.ts';
import { sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { operation } from '../../core/operation.ts';
import { refuse, refuses } from '../../core/refusal.ts';
import { accounts } from '../accounts/accounts-operations.ts';
import { noteDebts, payNote } from '../accounts/fee-notes.ts';
import { historyKinds } from '../history/history-kinds.ts';
import { checkPayable } from '../invoices/invoice-changes.ts';
import { cnsBankAccountIdOf } from '../payers/bank-accounts.ts';
import { candidatesAmong, paidSince, searchCandidates } from './candidates.ts';

/**
 * Shared by matching and applying, so that a list that could be matched can also be applied in one
 * call.
 */
const MOST_TRANSFERS = 10_000;

export const bankOperations = {
  /** Proposes an invoice for each transfer. Nothing of the statement is stored. */
  'match-bank-payments': operation('POST invoices/bank/match', {
    needs: 'user',
    largeInput: true,
    input: {
      payments: listOf(
        z.object({
          message: shortText,
          payerName: shortText,
          amountCents: amount,
          day: day.nullish(),
        }),
        MOST_TRANSFERS,
      ),
    },
    // The debts on fee notes are read here and passed along, since a worker knows no extensions.
    run: ({ payments }, { db }) => accounts.match(db.file, payments, noteDebts(db, paidSince())),
  }),
  'search-bank-candidates': operation('GET invoices/bank/candidates', {
    needs: 'user',
    reads: 'invoices',
    input: { q: shortText },
    run: ({ q }, { db }) => searchCandidates(db, q),
  }),
  'get-sample-bank-statement': operation('GET invoices/bank/sample', {
    needs: 'user',
    input: { bank: z.enum(banks) },
    // Any doctor but the demo's gets not_found. The module with the samples is loaded only when
    // one is asked for.
    async run({ bank }, { db, doctor }) {
      if (!isDemoDoctor(doctor)) return refuse('not_found');
      return (await import('../demo/bank-statements.ts')).sampleBankStatement(db, bank);
    },
  }),
  /** Records transfers on their booking days. Returns for each whether it was: a paid part is never overwritten. */
  'apply-bank-payments': operation('PUT invoices/bank/paid', {
    needs: 'user',
    once: true, // else a repetition finds its own payments, and the transfers look as if they had come twice
    input: {
      payments: listOf(
        // A fee note has a negated id.
        z.object({ invoiceId: whole, part: oneOf('patient', 'second', 'cns'), day }),
        MOST_TRANSFERS,
      ),
      bankAccountId: rowId.nullable(),
    },
    run: ({ payments, bankAccountId }, call) =>
      call.once(() => {
        const { db } = call;
        const cnsAccount = cnsBankAccountIdOf(db);
        // Taken one by one, with the open part read anew each time: if a list names the same part
        // twice, the second finds it paid and returns false.
        const recorded = payments.map(({ invoiceId, part, day }) => {
          // Id -42 stands for fee note 42. It must leave here, before the id is looked up among
          // the invoices. The part plays no role for a note.
          if (invoiceId < 0) return payNote(call, -invoiceId, day, bankAccountId);
          const open = candidatesAmong(db, sql.list([invoiceId])).find(
            (each) => each.part === part && !each.paidAt,
          );
          // The transfer of an invoice that the CNS may be paying stays in the list until that is settled.
          if (!open || refuses(() => checkPayable(db, [invoiceId]))) return false;
          // The amount stored is the one still open, as the input carries none. A CNS part goes to
          // the CNS account, whatever account was chosen for the others. A part without a column
          // for its method leaves that assignment out.
          const { amount, paidAt, method, account } = paymentColumns[part];
          db.run`
            UPDATE invoices SET ${sql.named(amount)} = ${open.amountCents}, ${sql.named(paidAt)} = ${day},
              ${sql.named(account)} = ${part === 'cns' ? cnsAccount : bankAccountId},
              ${method ? sql`${sql.named(method)} = 'bank',` : sql.none} updated_at = datetime('now')
            WHERE id = ${invoiceId}`;
          return true;
        });
        announce('invoices', call.doctor);
        // `recorded` has one entry for each transfer, in the same order, so the index links the
        // two: [true, false, true] logs the first and the third.
        const marked = payments.filter((_, at) => recorded[at]);
        logActivity(call, 'invoices', 'applyBankPayments', { payments: marked, bankAccountId });
        return { recorded };
      }),
  }),
  /** For programs that read the bank themselves: a credit of the CNS that quotes a memoire. */
  'mark-as-paid-by-cns-by-amount': operation('PUT invoices/cns-paid-by-amount', {
    needs: 'user',
    input: { amount, cnsInvoiceID: filled, txId: filled },
    // One transaction holds both updates, so that the invoice and its bank row change together. A
    // refusal comes before either of them.
    run: ({ amount, cnsInvoiceID, txId }, call) =>
      call.db.transaction(() => {
        const { db } = call;
        const { isOpen, columns } = historyKinds.invoice;
        // The amount must match to the cent, and the memoire's id is compared as text, as it
        // arrives. Of several matches the lowest id wins: if invoices 12 and 15 both fit, the
        // first credit settles 12 and the next one 15, because 12 then has its date.
        const id =
          db.value<number>`
            SELECT id FROM invoices AS item WHERE ${isOpen!} AND paid_by_cns_at IS NULL AND cns_amount = ${amount}
              AND CAST(${columns.invoice_memoire_id} AS TEXT) = ${cnsInvoiceID} ORDER BY id LIMIT 1` ??
          refuse('invoice_not_found');
        const cnsBankAccountId = cnsBankAccountIdOf(db);
        const invoice = db.run`
          UPDATE invoices SET paid_by_cns_at = datetime('now'), cns_bank_account_id = ${cnsBankAccountId},
            updated_at = datetime('now') WHERE id = ${id}`;
        // Only the lowest row with this tx_id is linked. If there is none, min(id) is NULL and
        // matches nothing: the invoice stays marked as paid, and the log shows 0 changes here.
        const transaction = db.run`
          UPDATE bank_invoices SET invoice_id = ${id}
          WHERE id = (SELECT min(id) FROM bank_invoices WHERE tx_id = ${txId})`;
        announce('invoices', call.doctor);
        logActivity(call, 'invoices', 'markAsPaidByCnsByAmountAndCnsInvoiceId', {
          amount,
          cnsInvoiceId: cnsInvoiceID,
          transactionId: txId,
          matchedInvoiceId: id,
          cnsBankAccountId,
          invoiceUpdateChanges: invoice.changes,
          bankInvoiceUpdateChanges: transaction.changes,
        });
      }),
  }),
};
