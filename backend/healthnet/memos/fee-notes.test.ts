/*
 * Follows memos through the parts of the program that deal with invoices: the day's list, the
 * matching of bank payments and the report. Each test bills sessions in a practice of its own,
 * then asks the operations as a client would. Amounts are in cents, and a memo appears there under
 * its negated id, which sets it apart from an invoice.
 */
import { expect, test } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import { exchangePractice } from '../testing-exchange.ts';

test('a memo stands in the report, among the day’s patients and in the bank statement', async () => {
  const { ask, cns, billed } = await exchangePractice({
    pays: ({ code, net }) => (code === 'ZD12' ? 0 : net),
  });
  const today = localDay();
  const memo = await billed(1, [8, 0]);
  const { rows } = await ask('get-day-consultations-invoices', { day: today });
  expect(rows).toMatchObject([
    { toInvoice: false, courseSessions: [{ acte: 'ZD12', position: 2, total: 6, memoNumber: memo.number }] },
  ]);

  const payment = { message: `Mémoire ${memo.number} Muller`, payerName: 'MULLER ELISE', amountCents: 1200 };
  const [match] = await ask('match-bank-payments', { payments: [payment] });
  expect(match!.invoice).toMatchObject({ invoiceId: -memo.id, amountCents: 1200 });
  const record = () =>
    ask('apply-bank-payments', {
      payments: [{ invoiceId: match!.invoice!.invoiceId, part: 'patient', day: today }],
      bankAccountId: 101,
    });
  expect(await record()).toEqual({ recorded: [true] });
  // The memo is already paid, so the second attempt is refused, and that comes back as `false`
  // instead of an error.
  expect(await record()).toEqual({ recorded: [false] });

  const report = async () => {
    const [period] = await ask('get-report-totals', { from: addDays(today, -1), to: today, cut: 'free' });
    return { owed: period!.printed.sum, paid: period!.paid.sum };
  };
  expect(await report()).toEqual({ owed: 8800, paid: 1200 });
  await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  // The CNS paid 44.00 for one act and nothing for `ZD12`. With the patient's 12.00 that makes
  // 56.00, and the unpaid 44.00 is no longer owed.
  expect(await report()).toEqual({ owed: 0, paid: 5600 });
});

test('a transfer that pays a memo and was noted by hand is not proposed for the next one', async () => {
  const { ask, billed } = await exchangePractice();
  const today = localDay();
  // Both memos leave the same patient 6.00 to pay, so the amount alone can't tell them apart.
  const [paid, open] = [await billed(1, [8]), await billed(1, [5])];
  const transfer = { message: 'Merci', payerName: 'MULLER ELISE', amountCents: 600, day: today };
  for (const [paymentMethod, isTransfer] of [
    ['BIL', true],
    ['Überweisung', true],
    ['Espèces', false],
  ] as const) {
    await ask('pay-healthnet-memo', { id: paid.id, paymentMethod, paidAt: today });
    const [match] = await ask('match-bank-payments', { payments: [transfer] });
    const found = [match!.alreadyPaid?.invoiceId, match!.invoice?.invoiceId];
    expect(found, paymentMethod).toEqual(isTransfer ? [-paid.id, undefined] : [undefined, -open.id]);
    await ask('unpay-healthnet-memo', { id: paid.id });
  }
});
