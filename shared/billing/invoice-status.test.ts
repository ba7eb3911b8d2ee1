/*
 * Checks the status derived from an invoice's dates and amounts against a fixed clock. Two base
 * invoices, a classic one and a direct payment, are overridden row by row, so each row states just
 * the fields that lead to its status. The rows cover the reminder chain, payers of the CNS and
 * direct payments; estimates have a test of their own.
 */
import { expect, test } from 'vitest';
import { estimationStatus, invoiceStatus, isPidPatientDue } from './invoice-status.ts';

/**
 * Fixed and passed in, since the reminder limit is counted back from it: 30 days before gives
 * 2026-12-01.
 */
const now = new Date('2026-12-31T09:00:00Z');
/**
 * The patient's share equals the total, so `paid_by_patient_at` alone makes it paid; with a share
 * of 6000 the reminders go on until a second payment covers the other 4000.
 */
const classic = {
  is_pid: 0,
  total_amount: 10000,
  patient_amount: 10000,
  patient_amount_2: null,
  paid_by_patient_at: null,
  paid_by_patient_at_2: null,
  paid_by_cns_at: null,
  mail_at: null,
  rappel1_at: null,
  rappel2_at: null,
  tribunal_at: null,
  deleted_at: null,
};
/**
 * The patient has paid his 1200 but the CNS nothing yet, so without overrides it is
 * 'pid_not_checked'.
 */
const direct = { ...classic, is_pid: 1, patient_amount: 1200, paid_by_patient_at: '2026-12-01 09:00:00' };
/**
 * Compared as text with '2026-12-01': the longer text sorts after its own prefix, so even midnight
 * of that day isn't due yet.
 */
const recent = '2026-12-01 00:00:00'; // thirty days before
/**
 * One second earlier falls on the day before the limit, and the next reminder is due.
 */
const old = '2026-11-30 23:59:59';

test.each([
  ['invoice_not_sent', {}],
  ['invoice_sent', { mail_at: recent }],
  ['invoice_sent', { mail_at: '2026-12-01' }],
  ['ready_for_rappel1', { mail_at: old }],
  ['rappel1_sent', { mail_at: old, rappel1_at: recent }],
  ['ready_for_rappel2', { mail_at: old, rappel1_at: old }],
  ['rappel2_sent', { mail_at: old, rappel1_at: old, rappel2_at: recent }],
  ['ready_for_final', { mail_at: old, rappel1_at: old, rappel2_at: old }],
  ['tribunal_sent', { mail_at: old, rappel1_at: old, rappel2_at: old, tribunal_at: old }],
  ['paid', { mail_at: old, rappel1_at: old, paid_by_patient_at: recent }],
  ['ready_for_rappel1', { mail_at: old, paid_by_patient_at: recent, patient_amount: 6000 }],
  [
    'paid',
    { paid_by_patient_at: old, patient_amount: 6000, paid_by_patient_at_2: recent, patient_amount_2: 4000 },
  ],
  ['deleted', { deleted_at: recent, paid_by_patient_at: recent }],
])('a classic invoice is %s with %j', (status, dates) => {
  expect(invoiceStatus({ ...classic, ...dates }, false, now)).toBe(status);
});

// Neither a reminder nor a payment by the patient changes the status here; only `mail_at` and
// `paid_by_cns_at` count.
test.each([
  ['invoice_not_sent', {}],
  ['invoice_sent', { mail_at: old, rappel1_at: old }],
  ['invoice_sent', { mail_at: old, paid_by_patient_at: recent }],
  ['paid', { mail_at: old, paid_by_cns_at: recent }],
])('an invoice for a payer of the CNS is %s with %j', (status, dates) => {
  expect(invoiceStatus({ ...classic, patient_amount: 0, ...dates }, true, now)).toBe(status);
});

// Status and debt are checked separately because they can differ: until the CNS has paid, the
// status stays 'pid_not_checked' even if the patient owes his part. A share of 0 or a deleted
// invoice leaves nothing due.
test.each([
  ['pid_not_checked', false, {}],
  ['pid_not_checked', true, { paid_by_patient_at: null }],
  ['pid_patient_due', true, { paid_by_patient_at: null, paid_by_cns_at: recent }],
  ['paid', false, { paid_by_cns_at: recent }],
  ['paid', false, { paid_by_patient_at: null, patient_amount: 0, paid_by_cns_at: recent }],
  ['deleted', false, { paid_by_patient_at: null, deleted_at: recent }],
])('a direct payment is %s, the patient owing his part: %s, with %j', (status, due, dates) => {
  expect(invoiceStatus({ ...direct, ...dates }, false, now)).toBe(status);
  expect(isPidPatientDue({ ...direct, ...dates })).toBe(due);
});

test('an estimate is sent before it is converted', () => {
  const estimation = { deleted_at: null, mail_at: null, converted_to_invoice_id: null };
  expect(estimationStatus(estimation)).toBe('Devis');
  expect(estimationStatus({ ...estimation, converted_to_invoice_id: '[4]' })).toBe('estimation_converted');
  // Being sent outranks being converted, so the mail date hides the conversion.
  expect(estimationStatus({ ...estimation, converted_to_invoice_id: '[4]', mail_at: old })).toBe(
    'estimation_sent',
  );
});
