/*
 * Fills a practice's database with four invoices and a preview, then checks the order, sums,
 * filters and text search of `findInvoices`, and that `getInvoiceRows` turns its keys back into
 * rows. The steps share one database, so later expectations depend on everything written before.
 */
import { expect, test } from 'vitest';
import { invoiceHistoryRowKey } from '#shared/billing/invoices/invoice-history.ts';
import { printedShortDay, utcMoment } from '#shared/dates.ts';
import { billingPractice, invoiceOf } from '../testing.ts';
import { findInvoices, getInvoiceRows, type InvoiceSearch } from './find-invoices.ts';

test('a list has its order and its sums, without what was removed, and gives any of its rows', async () => {
  const { db, ask } = billingPractice();
  const write = async (patient_id: number, tarif: string) =>
    (await ask('add-facture-classique', { ...invoiceOf([tarif]), patient_id })).invoiceId;
  const muller = await write(1, '53,68');
  const thill = await write(2, '100,00');
  const removed = await write(2, '12,00');
  // Paying 4000 of 7000 cents leaves 3000 due.
  const deposit = { paidByPatient: 4000, method: 'cash', bankAccountId: null };
  const { invoiceId: partly } = await ask('add-invoice-as-paid-by-patient', {
    ...invoiceOf(['70,00']),
    ...deposit,
  });
  const { invoiceId: added } = await ask('add-invoice-preview', {
    patientId: 1,
    codesCNS: [],
    totalAmount: 900,
  });
  await ask('mark-invoices-as-deleted', { ids: [removed] });
  const preview = `preview:${added.lastInsertRowId}`;
  const find = (search: Partial<InvoiceSearch> = {}) =>
    findInvoices(db, { order: 'number', descending: true, ...search });

  // The removed invoice and the preview keep their keys but add nothing to the sums.
  expect(find()).toEqual({
    keys: [partly, removed, thill, muller, preview],
    total: 5368 + 10000 + 7000,
    due: 5368 + 10000 + 3000,
  });
  // With no counted row left, the total falls back to the sum of all rows found.
  const onlyRemoved = find({ filters: [{ id: 'invoice_status', value: ['deleted'] }] });
  expect(onlyRemoved).toEqual({ keys: [removed], total: 1200, due: 0 });
  expect(find({ order: 'due' }).keys.slice(0, 3)).toEqual([thill, muller, partly]);
  // The first three places belong to the other patient's two invoices and preview.
  const byName = find({ order: 'patient', descending: false }).keys;
  expect(new Set(byName.slice(3))).toEqual(new Set([thill, removed]));
  const typed = (value: string) => find({ filters: [{ id: 'text', value }] }).keys;
  for (const name of ['mull elise', 'MULLER, Élise']) expect(typed(name)).toEqual([partly, muller, preview]);
  expect(typed(`thill ${removed}`)).toEqual([removed]);
  // Spaces between digits are dropped, so this is looked for as 19621107 at the start of the
  // matricule.
  expect(typed('1962 11 07')).toEqual([removed, thill]);
  // An amount is no number.
  expect(typed('1962,11')).toEqual([]);
  // The invoices were created just now, so today's date as six digits finds them, while 010120
  // means 1 January 2020 and finds none.
  const day = printedShortDay(utcMoment()).replaceAll('/', '');
  expect(typed(`1962110754321-${day}`)).toEqual([removed, thill]);
  expect(typed('1962110754321-010120')).toEqual([]);

  const rows = getInvoiceRows(db, [preview, thill]);
  expect(new Set(rows.map(invoiceHistoryRowKey))).toEqual(new Set([preview, thill]));
});
