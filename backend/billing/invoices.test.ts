import { expect, test } from 'vitest';
import { billingPractice, invoiceOf } from './testing.ts';

test('an invoice sent again is the same invoice, settled by the latest choice', () => {
  const { db, ask } = billingPractice();
  const invoice = { ...invoiceOf(['53,68', '12,50']), requestKey: 'key' };
  const first = ask('add-facture-classique', { ...invoice, requestAttempt: 1 });
  expect(ask('add-facture-classique', { ...invoice, requestAttempt: 1 })).toEqual(first);
  const paid = ask('add-invoice-as-paid-by-patient', {
    ...invoice,
    requestAttempt: 2,
    paidByPatient: 6618,
    method: 'cash',
    bankAccountId: null,
  });
  expect(paid).toEqual(first);
  expect(ask('find-invoice-write', { requestKey: 'key' })).toEqual({ ...first, patientId: 1, attempt: 2 });
  expect(ask('find-invoice-write', { requestKey: 'other' })).toBeNull();
  expect(ask('get-invoices', {}).rows).toMatchObject([
    { invoice_id: first.invoiceId, invoice_status: 'paid', invoice_payment_method: 'cash' },
  ]);
  expect(db.value`SELECT count(*) FROM invoices`).toBe(1);
  expect(ask('get-invoice', { id: first.invoiceId })).toMatchObject({
    invoice_total_amount: 6618,
    patient_surname: 'Muller',
  });
});
