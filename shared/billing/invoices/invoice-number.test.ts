/*
 * Pins, for each format, the number an invoice shows and the reference its transfer is matched by,
 * then the way back from letters to an id, all under one doctor's key.
 */
import { expect, test } from 'vitest';
import {
  decodeNumber,
  type InvoiceNumberFormat,
  invoiceNumber,
  transferReference,
} from './invoice-number.ts';

const anna = { letters_key: '9876543210' };
const invoice = {
  invoice_id: 42,
  invoice_custom_number: null,
  invoice_created_at: '2026-03-05 10:00:00',
  patient_matricule: 1985031512345,
};

test.each<[InvoiceNumberFormat, string, string]>([
  ['number', '42', '42'],
  ['year-number', '42', '42'],
  ['matricule-date', '1985031512345-050326', '1985031512345-050326'],
  // Letters that patients already hold: they must never change.
  ['encrypted-number', 'VMGEDM', '1985031512345-050326'],
])('in the format "%s" an invoice is number %s and is paid under %s', (format, number, reference) => {
  expect(invoiceNumber(invoice, format, anna)).toBe(number);
  expect(transferReference(invoice, format, anna)).toBe(reference);
  // As it stands in another database under another id.
  const moved = { ...invoice, invoice_id: 43, invoice_custom_number: number };
  // With the letters stored as the custom number, decodeNumber still finds an id in them, so the
  // reference stays matricule and day although the row's own id is now 43.
  expect(transferReference(moved, format, anna)).toBe(reference);
  // Nine digits fail the pattern of six or more letters, so even the letter format takes this
  // number as its own reference.
  const custom = { ...invoice, invoice_custom_number: '202600042' };
  expect([invoiceNumber(custom, format, anna), transferReference(custom, format, anna)]).toEqual([
    '202600042',
    '202600042',
  ]);
});

test('the letters of an invoice lead back to it, and other words to none', () => {
  expect(decodeNumber(' vmgedm ', anna)).toBe(42);
  // "muller" has the right shape and is rejected only by the Hashids decoding; the other two fail
  // the pattern. Under toEqual the holes of Array(3) equal undefined.
  expect(['muller', 'VMGEDM7', '42'].map((typed) => decodeNumber(typed, anna))).toEqual(Array(3));
});
