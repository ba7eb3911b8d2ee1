/*
 * Sends nonsensical inputs to operations and expects `invalid_input` with the field at fault, then
 * checks that an action is logged before it is answered.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { billingPractice, invoiceOf } from '../billing/testing.ts';
import type { operations } from './operations.ts';

const invoice = invoiceOf(['90,00']);
/**
 * Turning this code into text throws a TypeError, because its `toString` is a number.
 */
const oddLine = { code: { toString: 1 } };
/**
 * Objects nested 20,000 deep, far beyond the depth of 100 that `checkInputSize` allows.
 */
const nested = JSON.parse(`${'{"a":'.repeat(20_000)}1${'}'.repeat(20_000)}`);
const card = { surname: 'Reuter', name: 'Ana', noMatricule: true };

// The second column is the path of the refused field: 'codes.0.code' is the code of the first
// line. A date such as 2026-02-30 has the right form but names no real day.
test.each<[keyof typeof operations, string, object]>([
  ['create-patient', 'birthDate', { ...card, birthDate: '2026-02-30' }],
  ['update-patient', 'birthDate', { id: 1, ...card, birthDate: '2026-02-30' }],
  ['create-patient', 'surname', { ...card, birthDate: '2026-02-03', surname: 'a'.repeat(5000) }],
  ['add-facture-classique', 'totalAmount', { ...invoice, totalAmount: 2 ** 53 - 1 }],
  ['add-facture-classique', 'data', { ...invoice, data: '[]' }],
  ['add-facture-classique', 'data', { ...invoice, data: '{"codesCNS":[{}]}' }],
  ['add-facture-classique', 'data', { ...invoice, data: JSON.stringify([oddLine]) }],
  ['update-invoice-codes', 'codes.0.code', { invoiceId: 1, codes: [oddLine] }],
  ['update-invoice-codes', 'codes.0.suffixes', { invoiceId: 1, codes: [{ suffixes: [oddLine.code] }] }],
  ['update-invoice-codes', 'tarif', { invoiceId: 1, codes: [{ code: 'C1', tarif: '90071992547409' }] }],
  ['add-or-update-child-invoice', 'data.code', { parentInvoiceId: 1, data: oddLine }],
  ['insert-consultation-data', 'accidentDate', { patientId: 1, accidentDate: '2026-02-30' }],
  ['add-certificate-schengen-by-patient-id', 'data', { patientId: 1, data: nested }],
  ['mark-invoices-as-deleted', 'ids', { ids: Array(1_000_000).fill(1) }],
])('%s refuses a nonsensical %s', async (name, field, input) => {
  const { ask } = billingPractice();
  await ask('add-facture-classique', invoice);
  await expect(ask(name, input as never)).rejects.toMatchObject({ code: 'invalid_input', detail: { field } });
});

test('an action is in the activity log by the time it is answered', async () => {
  const { ask, folder, doctor } = billingPractice();
  await ask('add-facture-classique', invoice);
  // The folder is named after the day in UTC, as `toISOString` gives it.
  const file = join(folder, 'logs', doctor, new Date().toISOString().slice(0, 10), 'log.txt');
  // Read without any wait, so an entry written only after the answer could be missed.
  expect(readFileSync(file, 'utf8')).toContain('addClassicInvoice');
});
