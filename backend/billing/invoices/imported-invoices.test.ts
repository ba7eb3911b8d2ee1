/*
 * Checks the import of earlier invoices against a test database: what a written row keeps or
 * drops, and which ids count as free for a block of imports. The second test depends on its order,
 * since each step moves the numbers that the next one reads.
 */
import { expect, test } from 'vitest';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { takeOver } from '../../db/take-over.ts';
import { billingPractice, invoiceOf } from '../testing.ts';
import {
  findFreeInvoiceIdRange,
  importContext,
  insertImportedInvoice,
  setNextInvoiceId,
} from './imported-invoices.ts';

test('an imported invoice keeps its dates, number and payments, and only a direct payment an account of the CNS', () => {
  const { db, doctor } = billingPractice();
  // Fills in a plain unpaid invoice of patient 1. `own` is spread last, so a test names only the
  // fields that matter to it.
  const write = (own: object, id?: number) => {
    const { data, totalAmount } = invoiceOf(['80,00']);
    const shares = { patientAmount: totalAmount, cnsAmount: 0, totalAmount };
    const invoice = { patientId: 1, createdAt: '2009-03-05 00:00:00', isPid: 0, data, ...shares, ...own };
    return insertImportedInvoice({ db, doctor }, invoice, importContext(db), id);
  };
  const stored = (id: number) => db.get<Invoice>`SELECT * FROM invoices WHERE id = ${id}`;

  const paid = write(
    {
      customInvoiceNumber: '09/117',
      mailAt: '2009-03-06 00:00:00',
      rappel1At: '2009-05-01 00:00:00',
      patientAmount: 3000,
      paidByPatientAt: '2009-03-05 00:00:00',
      paymentMethod: 'cash',
      patientAmount2: 5000,
      paidByPatientAt2: '2009-05-04 00:00:00',
      cnsBankAccountId: 1,
    },
    4711,
  );
  // The account given above comes back as null because the invoice isn't a direct payment.
  expect(stored(paid)).toMatchObject({
    id: 4711,
    doctor_id: 1,
    created_at: '2009-03-05 00:00:00',
    custom_invoice_number: '09/117',
    rappel1_at: '2009-05-01 00:00:00',
    patient_amount: 3000,
    paid_by_patient_at_2: '2009-05-04 00:00:00',
    cns_bank_account_id: null,
    updated_at: null,
    v2: 0,
  });
  // The test practice's account for the CNS is the second.
  expect(stored(write({ isPid: 1 }))).toMatchObject({ id: 4712, cns_bank_account_id: 2 });
  expect(stored(write({ isPid: 1, cnsBankAccountId: 1 }))).toMatchObject({ cns_bank_account_id: 1 });
  expect(() => write({ patientId: 99 })).toThrow('patient_not_found');
});

test('imported invoices take no number that a patient may hold since an older copy took over', async () => {
  const { db, ask } = billingPractice();
  const write = async () => (await ask('add-facture-classique', invoiceOf(['10,00']))).invoiceId;
  await write();
  takeOver(db, null);
  const last = await write();
  expect(last).toBeGreaterThan(10_000);
  // The jump before `last` starts too low to count, and no later invoice closes a gap after it.
  expect(findFreeInvoiceIdRange(db, 10)).toBeNull();
  setNextInvoiceId(db, last + 5000);
  await write();
  // The next invoice got `last + 5000`, which leaves 4999 ids between the two. Ten invoices need
  // 1010, with the 1000 that must stay spare.
  expect(findFreeInvoiceIdRange(db, 10)).toBe(last + 1);
});
