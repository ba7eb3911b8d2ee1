/*
 * Runs warningOfPaid on a few made-up rows and matches its French wording.
 */
import { expect, test } from 'vitest';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import '../../data/text.ts';
import { warningOfPaid } from './recorded-payments.ts';

const invoice = (more: Partial<InvoiceHistoryRow>) =>
  ({ invoice_patient_amount: 6370, invoice_cns_amount: 0, ...more }) as InvoiceHistoryRow;
const paid = invoice({ invoice_paid_by_patient_at: '2026-12-30' });
const unpaid = invoice({});
/**
 * Dated as paid by the patient, but for an amount of 0, so it must not count as money received.
 */
const ofChild = invoice({
  invoice_is_pid: 1,
  invoice_patient_amount: 0,
  invoice_cns_amount: 6370,
  invoice_paid_by_patient_at: '2026-12-30 10:00:00',
});

// Two payments of 6370 cents add up to 12740, shown as 127,40, and the plural names no day.
test.each([
  [[unpaid, ofChild], /^$/],
  [[paid, unpaid], /^Déjà payé, le 30\/12\/2026\s: 63,70 €\. Ce paiement disparaîtra des comptes\.$/],
  [[paid, paid], /^Déjà payé\s: 127,40 €\. Ces 2 paiements /],
])('before %# is deleted, the money that would leave the accounts is named', (rows, warning) => {
  expect(warningOfPaid(rows)).toMatch(warning);
});
