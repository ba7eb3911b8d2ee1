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
  expect(await record()).toEqual({ recorded: [false] });

  const report = async () => {
    const [period] = await ask('get-report-totals', { from: addDays(today, -1), to: today, cut: 'free' });
    return { owed: period!.printed.sum, paid: period!.paid.sum };
  };
  expect(await report()).toEqual({ owed: 8800, paid: 1200 });
  await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  expect(await report()).toEqual({ owed: 0, paid: 5600 });
});
