/*
 * Checks the reckoning around an invoice's payment, in whole cents: how the total splits into paid
 * and open shares, who owes a classic invoice, which payment methods a place offers and how a
 * typed amount is read. The invoices are spread from one another, unpaid into deposit into second,
 * so a change to an early one moves the later cases. The payment methods likewise start from one
 * row that is switched on in all four places.
 */
import { expect, test } from 'vitest';
import { invoiceOf } from './invoices/invoice.ts';
import {
  classicShares,
  invoiceBalance,
  invoicePaymentState,
  isAmountBeingTyped,
  paymentChoices,
  typedAmount,
} from './payments.ts';

const unpaid = {
  total_amount: 10000,
  patient_amount: 10000,
  cns_amount: 0,
  paid_by_patient_at: null,
  paid_by_cns_at: null,
  patient_amount_2: null,
  paid_by_patient_at_2: null,
};
/**
 * The first payment of 6000 replaces the patient's amount, so the open 4000 shows only as the
 * difference from the total.
 */
const deposit = { ...unpaid, patient_amount: 6000, paid_by_patient_at: '2026-03-01 10:00:00' };
const second = { ...deposit, patient_amount_2: 4000, paid_by_patient_at_2: '2026-03-20 10:00:00' };
const direct = {
  ...unpaid,
  patient_amount: 1200,
  cns_amount: 8800,
  paid_by_patient_at: '2026-03-01 10:00:00',
};

// A balance reads: paid by the patient, paid by the CNS, open for the patient, open for the CNS.
// On account, 10000 less 6000 leaves 4000 to pay; once the second part closes it, acompte is 0
// again and aPayer the full 10000. The empty state of the direct cases matches any object, so
// there only the balance is really tested.
test.each([
  ['unpaid', unpaid, [0, 0, 10000, 0], { acquitted: false, paidAt: null, acompte: 0, aPayer: 10000 }],
  [
    'on account',
    deposit,
    [6000, 0, 4000, 0],
    { acquitted: false, paidAt: null, acompte: 6000, aPayer: 4000 },
  ],
  [
    'in two parts',
    second,
    [10000, 0, 0, 0],
    { acquitted: true, paidAt: '2026-03-20 10:00:00', acompte: 0, aPayer: 10000 },
  ],
  [
    'in one',
    { ...deposit, patient_amount: 10000 },
    [10000, 0, 0, 0],
    { acquitted: true, paidAt: '2026-03-01 10:00:00' },
  ],
  ['nothing to pay', { ...deposit, patient_amount: 0 }, [0, 0, 10000, 0], { acquitted: true, acompte: 0 }],
  ['directly', direct, [1200, 0, 0, 8800], {}],
  ['directly, all of it', { ...direct, paid_by_cns_at: '2026-04-01 10:00:00' }, [1200, 8800, 0, 0], {}],
  ['directly, the patient not yet', { ...direct, paid_by_patient_at: null }, [0, 0, 1200, 8800], {}],
])('an invoice paid %s', (_, invoice, balance, state) => {
  // The amounts are compared by position, so the order of the properties that invoiceBalance
  // returns matters here.
  const amounts = Object.values(invoiceBalance(invoice));
  expect(amounts).toEqual(balance);
  expect(amounts.reduce((sum, amount) => sum + amount)).toBe(invoice.total_amount);
  expect(invoicePaymentState(invoice)).toMatchObject(state);
});

test('a payer of the CNS takes the whole of a classic invoice, another payer leaves it to the patient', () => {
  expect(classicShares(6550)).toEqual({ patientAmount: 6550, cnsAmount: 0, totalAmount: 6550 });
  expect(classicShares(6550, { is_cns: 0 })).toEqual({
    patientAmount: 6550,
    cnsAmount: 0,
    totalAmount: 6550,
  });
  expect(classicShares(6550, { is_cns: 1 })).toEqual({
    patientAmount: 0,
    cnsAmount: 6550,
    totalAmount: 6550,
  });
});

const row = {
  id: 0,
  name: null,
  label: null,
  bank_id: null,
  history_pid: 1,
  history_classic: 1,
  new_pid: 1,
  new_classic: 1,
};

test('each place offers its methods and the accounts that have a name', () => {
  const methods = [
    { ...row, name: 'cash' },
    { ...row, name: 'cns', new_classic: 0 },
    { ...row, bank_id: 101 },
    { ...row, bank_id: 102 },
    { ...row, bank_id: 103, new_classic: 0 },
    { ...row, name: 'own-1', label: 'Chèque' },
  ];
  // Account 102 has a blank for a name and 104 has no row among the methods, so neither list
  // offers them. 103 is left out just where its new_classic is 0.
  const accounts = [
    { id: 101, short: 'BIL' },
    { id: 102, short: ' ' },
    { id: 103, short: 'CCPL' },
    { id: 104, short: 'BCEE' },
  ];
  // The own method is the last row of the input and yet precedes the bank: named methods come
  // first, then accounts.
  expect(paymentChoices(methods, accounts, 'new_classic')).toEqual([
    { method: 'cash', bankAccountId: null, label: undefined },
    { method: 'own-1', bankAccountId: null, label: 'Chèque' },
    { method: 'bank', bankAccountId: 101, label: 'BIL' },
  ]);
  expect(paymentChoices(methods, accounts, 'new_pid').map((choice) => choice.label ?? choice.method)).toEqual(
    ['cash', 'cns', 'Chèque', 'BIL', 'CCPL'],
  );
});

test('a transfer without an account is offered for money that has arrived, until an account has a name', () => {
  const methods = [
    { ...row, name: 'cash' },
    { ...row, bank_id: 101 },
    { ...row, bank_id: 102 },
  ];
  // The account named CNS has no row among the methods, so its name doesn't count and the plain
  // transfer is still offered.
  const accounts = [{ id: 1, short: 'CNS' }, { id: 101 }, { id: 102, short: ' ' }];
  const transfer = { method: 'bank', bankAccountId: null };
  // Cash heads these lists; dropping it leaves what each case is about.
  const other = (...parameters: Parameters<typeof paymentChoices>) => paymentChoices(...parameters).slice(1);

  for (const place of ['history_classic', 'history_pid'] as const)
    expect(other(methods, accounts, place)).toEqual([transfer]);
  for (const place of ['new_classic', 'new_pid'] as const)
    expect(other(methods, accounts, place)).toEqual([]);
  // The fourth argument brings the plain transfer to a place for new invoices too.
  expect(other(methods, accounts, 'new_classic', true)).toEqual([transfer]);

  const named = accounts.with(1, { id: 101, short: 'BIL' });
  expect(other(methods, named, 'history_classic')).toMatchObject([{ bankAccountId: 101 }]);
  // A named account that is switched off for this place still counts as named, so the plain
  // transfer doesn't return in its stead.
  const switchedOff = methods.with(1, { ...row, bank_id: 101, history_classic: 0 });
  expect(other(switchedOff, named, 'history_classic')).toEqual([]);
  // The plain transfer needs accounts as well as methods: with either list empty, it isn't
  // offered.
  expect(other(methods, [], 'history_classic')).toEqual([]);
  expect(paymentChoices([], accounts, 'history_classic')).toEqual([]);
  // An own method labelled as a bank transfer takes the place of the plain one. toMatchObject also
  // compares the length of an array, so own-1 must stand alone.
  const own = [...methods, { ...row, name: 'own-1', label: 'Virement bancaire' }];
  expect(other(own, accounts, 'history_classic')).toMatchObject([{ method: 'own-1' }]);
});

test('the invoice of a joined row is reckoned with like any other', () => {
  // Prefixes the columns as a join does. The patient_id added below lacks the prefix and must not
  // reach the result.
  const row = Object.fromEntries(
    Object.entries(deposit).map(([column, value]) => [`invoice_${column}`, value]),
  );
  expect(invoiceOf({ ...row, patient_id: 7 })).toEqual(deposit);
});

test('an amount is read as people type it', () => {
  // A dot before three final digits groups thousands, so 1.234 is 123400 cents, while in 12.50 it
  // is the decimal sign.
  for (const [typed, amount] of [
    ['12,5', 1250],
    ['12.50', 1250],
    [',50', 50],
    ['1.234,50', 123450],
    ['1.234', 123400],
  ] as const) {
    // Each beginning of the text must pass too, such as "1." on the way to 1.234 or the lone comma
    // of ",50"; otherwise the amount could not be typed to its end.
    const steps = [...typed].map((_, end) => typed.slice(0, end + 1));
    expect(steps.every(isAmountBeingTyped)).toBe(true);
    expect(typedAmount(typed)).toBe(amount);
  }
  // None of these may pass: three digits after a comma, a comma that groups thousands, a letter, a
  // minus sign.
  expect(['12,345', '1,234.5', 'a', '-5'].some(isAmountBeingTyped)).toBe(false);
});
