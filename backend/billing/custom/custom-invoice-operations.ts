/*
 * Declares the calls that list, create, change, settle and delete custom invoices and their
 * recipients. Reading goes through two helpers that take their condition as an SQL fragment.
 * Creating and updating an invoice share one function that checks the recipient and computes the
 * amounts. Every change to an existing invoice runs through one guarded UPDATE, which also
 * announces and logs it. Deleting only sets deleted_at, so the rows stay in their tables.
 */
import { z } from 'zod';
import { type CustomInvoice, customTotal } from '#shared/billing/invoices/custom-invoices.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { day, filled, listOf, moment, rowId } from '../../core/calls/fields.ts';
import { type Database, insert, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { nextNumber } from '../../db/numbers.ts';

interface Recipient {
  id: number;
  name: string;
  address: string;
  created_at: string;
  updated_at: string | null;
}

/**
 * The GET calls declare this key and the writes announce it, so both sides must use the same one.
 */
const reads = 'customInvoices';
const recipient = { name: filled, address: filled };
/**
 * Zero and negative numbers are refused, so an item can't serve as a discount; fractions such as
 * 0.5 pass.
 */
const positive = z.number().positive().max(1_000_000);
const item = z.object({ date: day, quantity: positive, unitPrice: positive });
/**
 * Create and update both take these fields, and columnsOf passes them on as columns, so a new
 * field needs a column of the same name. As bank_account_id defaults to null, an update that
 * leaves it out clears the account.
 */
const invoice = {
  recipient_id: rowId,
  bank_account_id: rowId.nullable().default(null),
  issue_date: day,
  intro_text: z.string().max(10_000),
  quantity_header: filled,
  unit_price_header: filled,
  items: listOf(item, 1000).refine((items) => items.length > 0),
};

/** Invoices to organisations, such as for an on-call duty. They have their own numbers and aren't in the history. */
export const customInvoiceOperations = {
  'get-custom-invoice-recipients': operation('GET custom-invoice-recipients', {
    needs: 'user',
    reads,
    run: (_, { db }) => recipientsWhere(db, sql`deleted_at IS NULL`),
  }),
  'create-custom-invoice-recipient': operation('POST custom-invoice-recipients', {
    needs: 'user',
    once: true,
    status: 201,
    input: recipient,
    run: (card, call) =>
      call.once(() => {
        const id = insert(call.db, 'custom_invoice_recipients', card);
        announce(reads, call.doctor);
        return recipientsWhere(call.db, sql`id = ${id}`)[0]!;
      }),
  }),
  'update-custom-invoice-recipient': operation('PUT custom-invoice-recipients/:id', {
    needs: 'user',
    input: { id: rowId, ...recipient },
    stored: ({ id }, { db }) => recipientsWhere(db, sql`id = ${id} AND deleted_at IS NULL`)[0],
    run: ({ id, name, address }, { db, doctor }) => {
      db.run`
        UPDATE custom_invoice_recipients SET name = ${name}, address = ${address}, updated_at = datetime('now')
        WHERE id = ${id} AND deleted_at IS NULL`;
      announce(reads, doctor);
      return recipientsWhere(db, sql`id = ${id}`)[0] ?? refuse('recipient_not_found');
    },
  }),
  'delete-custom-invoice-recipient': operation('DELETE custom-invoice-recipients/:id', {
    needs: 'user',
    input: { id: rowId },
    refusals: { RECIPIENT_IN_USE: [409, { error: 'RECIPIENT_IN_USE' }] },
    run: ({ id }, { db, doctor }) => {
      // Only invoices that aren't deleted count here. A recipient in use has to stay, because
      // columnsOf would refuse the next update of an invoice whose recipient is deleted.
      if (invoicesWhere(db, sql`recipient_id = ${id}`).length) refuse('RECIPIENT_IN_USE');
      const { changes } =
        db.run`UPDATE custom_invoice_recipients SET deleted_at = datetime('now') WHERE id = ${id}`;
      announce(reads, doctor);
      return { changes };
    },
  }),

  'get-custom-invoices': operation('GET custom-invoices', {
    needs: 'user',
    reads,
    run: (_, { db }) => invoicesWhere(db, sql`1`),
  }),
  'get-custom-invoice': operation('GET custom-invoices/:id', {
    needs: 'user',
    reads,
    input: { id: rowId },
    refusals: { invoice_not_found: [404, { error: 'NOT_FOUND' }] },
    run: ({ id }, { db }) => getCustomInvoice(db, id),
  }),
  'create-custom-invoice': operation('POST custom-invoices', {
    needs: 'user',
    once: true,
    status: 201,
    input: invoice,
    run: (given, call) =>
      call.once(() => {
        const { db } = call;
        // The spread is evaluated first, so an unknown recipient is refused before a number is
        // asked for. The maximum includes deleted invoices, whose numbers therefore still count;
        // in an empty table it is null.
        const id = insert(db, 'custom_invoices', {
          ...columnsOf(db, given),
          invoice_number: nextNumber(
            db,
            'custom invoices',
            db.value`SELECT max(invoice_number) FROM custom_invoices`,
          ),
        });
        announce(reads, call.doctor);
        logActivity(call, 'invoices', 'createCustomInvoice', { customInvoiceId: id });
        return getCustomInvoice(db, id);
      }),
  }),
  'update-custom-invoice': operation('PUT custom-invoices/:id', {
    needs: 'user',
    input: { id: rowId, ...invoice },
    stored: ({ id }, { db }) => invoicesWhere(db, sql`item.id = ${id}`)[0],
    // Replaces all the fields that a caller may give, while invoice_number and paid_at stay as
    // they are. The recipient is checked before the invoice, since columnsOf runs as an argument
    // of change.
    run: ({ id, ...given }, call) => {
      change(call, 'updateCustomInvoice', id, sql.set(columnsOf(call.db, given)));
      return getCustomInvoice(call.db, id);
    },
  }),
  'mark-custom-invoice-paid': operation('PUT custom-invoices/:id/paid', {
    needs: 'user',
    input: { id: rowId, paid_at: moment.nullish() },
    // A moment that is given wins, then the one already stored, then now. Marking an invoice as
    // paid twice without a moment thus keeps the first payment date.
    run: ({ id, paid_at }, call) =>
      change(
        call,
        'markCustomInvoicePaid',
        id,
        sql`paid_at = coalesce(${paid_at}, paid_at, datetime('now'))`,
      ),
  }),
  'unmark-custom-invoice-paid': operation('PUT custom-invoices/:id/unpaid', {
    needs: 'user',
    input: { id: rowId },
    // An invoice that is already unpaid is accepted too, as change only asks whether the row
    // exists.
    run: ({ id }, call) => change(call, 'unmarkCustomInvoicePaid', id, sql`paid_at = NULL`),
  }),
  'delete-custom-invoice': operation('DELETE custom-invoices/:id', {
    needs: 'invoice.delete',
    input: { id: rowId },
    // Needs another permission than the rest. A second deletion is refused, because change no
    // longer finds the row.
    run: ({ id }, call) => change(call, 'deleteCustomInvoice', id, sql`deleted_at = datetime('now')`),
  }),
};

/** The amounts are computed here; those that a caller sends are ignored. */
function columnsOf(db: Database, { items, ...given }: z.output<z.ZodObject<typeof invoice>>) {
  if (!recipientsWhere(db, sql`id = ${given.recipient_id} AND deleted_at IS NULL`).length)
    refuse('recipient_not_found');
  // customTotal counts in cents, and the table holds units: 24150 is stored as 241.5. The total is
  // computed from all items at once, not by adding up the stored amounts.
  return {
    ...given,
    items: JSON.stringify(items.map((item) => ({ ...item, amount: customTotal([item]) / 100 }))),
    total_amount: customTotal(items) / 100,
  };
}

/**
 * The fragment goes into the SET clause as it is. Refusing comes before announcing and logging, so
 * a call for a missing or deleted invoice leaves no entry in the log.
 */
function change(call: Call, action: string, id: number, set: Sql): { changes: number } {
  const { changes } = call.db.run`UPDATE custom_invoices SET ${set} WHERE id = ${id} AND deleted_at IS NULL`;
  if (!changes) refuse('invoice_not_found');
  announce(reads, call.doctor);
  logActivity(call, 'invoices', action, { customInvoiceId: id });
  return { changes };
}

const getCustomInvoice = (db: Database, id: number) =>
  invoicesWhere(db, sql`item.id = ${id}`)[0] ?? refuse('invoice_not_found');

/**
 * Both tables have an id, so conditions must write item.id. The condition follows an AND without
 * brackets: an OR in it would let deleted invoices through. Deleted recipients are still joined,
 * which keeps the name and address on their invoices.
 */
const invoicesWhere = (db: Database, which: Sql) => db.all<CustomInvoice>`
  SELECT item.id, recipient_id, bank_account_id, invoice_number, issue_date, intro_text, quantity_header,
    unit_price_header, items, total_amount, paid_at, item.created_at, name AS recipient_name, address AS recipient_address
  FROM custom_invoices AS item JOIN custom_invoice_recipients AS recipient ON recipient.id = recipient_id
  WHERE item.deleted_at IS NULL AND ${which} ORDER BY invoice_number DESC`;

/**
 * Unlike invoicesWhere, this adds no check of deleted_at; a caller that wants only current
 * recipients has to ask for it.
 */
const recipientsWhere = (db: Database, which: Sql) => db.all<Recipient>`
  SELECT id, name, address, created_at, updated_at FROM custom_invoice_recipients
  WHERE ${which} ORDER BY name COLLATE NOCASE`;
