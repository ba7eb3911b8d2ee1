import { createInterface } from 'node:readline';
import { expect, test } from 'vitest';
import { buildProcess, startBackEnd } from '../../app/testing-build.ts';
import { billingPractice, invoiceOf } from '../testing.ts';

const KILLS = 15;

test('a back end killed at any moment leaves one invoice with one number for each that was sent', async () => {
  const { folder, db, ask } = billingPractice();
  await ask('change-billing-settings', { invoiceNumberFormat: 'year-number' });
  const program = await buildProcess();

  const confirmed = new Map<string, number>();
  let unconfirmedWrites = 0;
  let sent = 0;
  for (let kill = 0; kill <= KILLS; kill++) {
    sent += 100;
    const isLast = kill === KILLS;
    await runBackEnd(program, folder, {
      sent,
      confirmed,
      killAfter: isLast ? undefined : Math.random() * 40,
    });
    unconfirmedWrites += db.value<number>`SELECT count(*) FROM invoice_write_requests`! - confirmed.size;
  }

  const stored = db.all<{ key: string; id: number; number: string }>`
    SELECT request_key AS key, invoices.id, custom_invoice_number AS number
    FROM invoices LEFT JOIN invoice_write_requests ON invoice_id = invoices.id ORDER BY invoices.id`;
  expect(unconfirmedWrites).toBeGreaterThan(0);
  expect(stored).toHaveLength(sent);
  expect(new Map(stored.map(({ key, id }) => [key, id]))).toEqual(confirmed);
  expect(stored.map(({ number }) => Number(number.slice(4)))).toEqual(stored.map((_, index) => index + 1));
});

interface Run {
  sent: number;
  confirmed: Map<string, number>;
  /** Milliseconds after the first invoice was sent; without it, the work comes to its end. */
  killAfter: number | undefined;
}

/** Sends every invoice that isn't confirmed yet, each ten times at once, and may kill the back end while it writes. */
async function runBackEnd(
  program: string,
  folder: string,
  { sent, confirmed, killAfter }: Run,
): Promise<void> {
  const backEnd = await startBackEnd(program, folder);
  const keys = Array.from({ length: sent }, (_, index) => `invoice-${index}`);
  const payment = { paidByPatient: 5368, method: 'cash', bankAccountId: null };
  for (const requestKey of keys.filter((key) => !confirmed.has(key))) {
    const input = { ...invoiceOf(['53,68']), ...payment, requestKey };
    const question = `${JSON.stringify([requestKey, 'add-invoice-as-paid-by-patient', input])}\n`;
    backEnd.stdin.write(question.repeat(10));
  }
  if (killAfter === undefined) backEnd.stdin.end();
  else setTimeout(() => backEnd.kill('SIGKILL'), killAfter);
  for await (const answer of createInterface(backEnd.stdout)) {
    const [key, { invoiceId }] = JSON.parse(answer);
    expect(confirmed.get(key) ?? invoiceId).toBe(invoiceId);
    confirmed.set(key, invoiceId);
  }
}
