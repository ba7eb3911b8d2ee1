/*
 * Sends one invoice several times under the same request key and checks that a single row remains,
 * settled as the latest attempt says.
 */
import { expect, test } from 'vitest';
import { listBillingHistory } from './history.ts';
import { billingPractice, invoiceOf } from './testing.ts';

test('an invoice sent again is the same invoice, settled by the latest choice', async () => {
  const { db, ask } = billingPractice();
  const invoice = { ...invoiceOf(['53,68', '12,50']), requestKey: 'key' };
  const first = await ask('add-facture-classique', { ...invoice, requestAttempt: 1 });
  expect(await ask('add-facture-classique', { ...invoice, requestAttempt: 1 })).toEqual(first);
  // Another task with the same key updates the first invoice instead of adding one. The 6618 cents
  // are 53,68 plus 12,50, the whole total, hence 'paid'.
  const paid = await ask('add-invoice-as-paid-by-patient', {
    ...invoice,
    requestAttempt: 2,
    paidByPatient: 6618,
    method: 'cash',
    bankAccountId: null,
  });
  expect(paid).toEqual(first);
  expect(await ask('find-invoice-write', { requestKey: 'key' })).toEqual({
    ...first,
    patientId: 1,
    attempt: 2,
  });
  // An unknown key yields null, not an error.
  expect(await ask('find-invoice-write', { requestKey: 'other' })).toBeNull();
  expect(listBillingHistory(db, {}).rows).toMatchObject([
    { invoice_id: first.invoiceId, invoice_status: 'paid', invoice_payment_method: 'cash' },
  ]);
  expect(db.value`SELECT count(*) FROM invoices`).toBe(1);
  expect(await ask('get-invoice', { id: first.invoiceId })).toMatchObject({
    invoice_total_amount: 6618,
    patient_surname: 'Muller',
  });
});
