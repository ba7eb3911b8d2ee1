/*
 * Checks which sentences warningOfClaimed gives for different lists of invoices, matching the
 * French default texts by pattern. The rows come from one base without a statement or direct
 * payment, and each kind overrides what matters to it.
 */
import { expect, test } from 'vitest';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import '../../data/text.ts';
import { warningOfClaimed } from './at-cns.ts';

/**
 * The cast allows a row with only some of its fields. A further field read by the warning would be
 * undefined here.
 */
const invoice = (surname: string, more: Partial<InvoiceHistoryRow>) =>
  ({
    patient_surname: surname,
    patient_name: 'Anne',
    patient_matricule: 1976051390821,
    invoice_created_at: '2026-12-29 10:00:00',
    invoice_cns_amount: 0,
    invoice_is_pid: 0,
    invoice_statement_id: null,
    ...more,
  }) as InvoiceHistoryRow;
const direct = (surname: string) => invoice(surname, { invoice_is_pid: 1, invoice_cns_amount: 4460 });
const paidByPatient = invoice('Reuter', { invoice_is_pid: 1 });
const usual = invoice('Weber', { invoice_cns_amount: 4460 });
const claimed = invoice('Thill', { invoice_cns_amount: 4460, invoice_statement_id: 12 });

// In the last case one of three rows is on a statement, so the counted sentence is expected and
// not the one with the statement's number.
test.each([
  [[usual], /^$/],
  [[paidByPatient], /^$/],
  [[claimed], /^Elle figure sur le relevé CNS n° 12\. [^.]*refusée\.$/],
  [
    [direct('Kieffer'), usual, paidByPatient],
    /^La CNS a validé ce paiement direct\s: Kieffer Anne, 1976051390821, 29\/12\/2026\. Elle le paie quand même.*\.$/,
  ],
  [
    [direct('Kieffer'), claimed, direct('Muller')],
    /^1 facture figure .* ces paiements directs\s: Kieffer Anne, [^;]*\s; Muller Anne, [^;]*\. Elle les paie .*\.$/,
  ],
])('before %# is deleted, what the CNS pays all the same is named', (rows, warning) => {
  expect(warningOfClaimed(rows)).toMatch(warning);
});
