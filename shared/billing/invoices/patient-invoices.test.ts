/*
 * Sends one mixed list of rows through the normalizer and checks which survive, in what order and
 * under which keys, and how a stored act is read.
 */
import { expect, test } from 'vitest';
import type { InvoiceHistoryRow } from './invoice-history.ts';
import { normalizePatientInvoiceOverview } from './patient-invoices.ts';

test('invoices and estimates of all doctors stand in one list, each under a key of its own', () => {
  // Both ids start as null, and the one that a case sets makes its row an invoice or an estimate.
  // The preview sets neither and is dropped.
  const row = (changes: object) =>
    ({
      estimation_id: null,
      invoice_id: null,
      pid_history_id: null,
      invoice_type: 'Classique',
      invoice_created_at: '2026-03-04 10:00:00',
      invoice_total_amount: 5235,
      invoice_data: '[{"code":"C1","number":"2","tarif":"52,35","dent":"11"}]',
      ...changes,
    }) as unknown as InvoiceHistoryRow;
  const overview = normalizePatientInvoiceOverview([
    row({ invoice_id: 7 }),
    row({ estimation_id: 7 }),
    row({ invoice_id: 7, doctorCode: '90000002', doctorDisplayName: 'Dr Paul Kremer' }),
    row({ invoice_id: 8, invoice_status: 'paid' }),
    row({ invoice_id: 10, invoice_status: 'deleted' }),
    row({ invoice_id: 9, pid_history_id: 1 }),
    row({ invoice_preview_id: 3 }),
    row({ invoice_id: 2, invoice_created_at: '2026-05-01 08:00:00' }),
  ]);
  // The May invoice leads. The rest share one moment, so id 8 precedes the 7s, which tie and keep
  // their input order because sort is stable.
  expect(overview.map(({ key }) => key)).toEqual([
    'own:invoice:2',
    'own:invoice:8',
    'own:invoice:7',
    'own:devis:7',
    '90000002:invoice:7',
  ]);
  // The tarif 52,35 becomes 5235 cents and isn't multiplied by the count of 2.
  expect(overview[0]?.lines).toMatchObject([{ code: 'C1', count: 2, tooth: '11', amount: 5235 }]);
});
