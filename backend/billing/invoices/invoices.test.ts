/*
 * Runs the billing calls against a practice with a real database and checks what they leave
 * behind. Tests act through `ask`, then compare the raw row from `stored` with the row that the
 * history shows through `listed`. Amounts are whole cents in the database, but texts with a
 * decimal comma in the acts. Two kinds of refusal recur: some calls reject with a code, others
 * answer `{ changes: 0 }` and leave the row alone.
 */
import { expect, test, vi } from 'vitest';
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { changeLine } from '#shared/billing/pricing.ts';
import { readActivityLog } from '../../core/calls/activity-log.ts';
import { getInvoiceRows } from '../history/find-invoices.ts';
import { billingPractice, invoiceOf } from '../testing.ts';

type Practice = ReturnType<typeof billingPractice>;
/**
 * The `!` only quiets the type checker: an id without a row still gives nothing at run time.
 */
const stored = ({ db }: Practice, id: number) => db.get<Invoice>`SELECT * FROM invoices WHERE id = ${id}`!;
/**
 * Goes through the history's own query, which supplies `invoice_status`. The result is undefined
 * once the history no longer returns the invoice.
 */
const listed = ({ db }: Practice, id: number) => getInvoiceRows(db, [id])[0];
const line = (tarif: string): CnsCodeLine => ({ ...blankCodeLine('1'), code: 'C1', desc: 'Acte', tarif });
const cash = { method: 'cash', bankAccountId: null };
const accident = { incidentDate: '2026-03-05', incidentNumber: 'U123456789' };

test('the latest choice under a key settles the invoice, until it has gone its way', async () => {
  const practice = billingPractice();
  const { db, ask } = practice;
  // The two acts make 53,68 + 12,50 = 66,18, hence the 6618 cents below.
  const invoice = { ...invoiceOf(['53,68', '12,50']), requestKey: 'key' };
  const first = await ask('add-facture-classique', { ...invoice, requestAttempt: 1 });
  // Sends the same acts under the same key, so that only the attempt and the payment differ.
  const choose = (requestAttempt: number, paidByPatient: number) =>
    ask('add-invoice-as-paid-by-patient', { ...invoice, requestAttempt, paidByPatient, ...cash });

  // Attempt 1 has already been settled as unpaid. Repeating it with a payment returns the same
  // invoice and changes nothing, so `paid_by_patient_at` stays null.
  expect(await choose(1, 6618)).toEqual(first);
  expect(stored(practice, first.invoiceId)).toMatchObject({ paid_by_patient_at: null, patient_amount: 6618 });
  // A higher attempt replaces the choice in the same row: the patient now pays 2000 of the 6618 on
  // account.
  expect(await choose(2, 2000)).toEqual(first);
  expect(stored(practice, first.invoiceId)).toMatchObject({ patient_amount: 2000, payment_method: 'cash' });
  expect(await ask('find-invoice-write', { requestKey: 'key' })).toEqual({
    ...first,
    patientId: 1,
    attempt: 2,
  });
  // An unknown key is an answer, not an error: the caller learns that nothing was written under
  // it.
  expect(await ask('find-invoice-write', { requestKey: 'other' })).toBeNull();

  // A key belongs to one patient's invoice. Using it for another patient is refused instead of
  // rewriting the first one's invoice.
  await expect(ask('add-facture-classique', { ...invoice, patient_id: 2 })).rejects.toThrow(
    'request_key_taken',
  );
  await ask('mark-invoices-as-deleted', { ids: [first.invoiceId] });
  // Also the same payment once more: it would stand nowhere.
  for (const paid of [6618, 2000]) await expect(choose(3, paid)).rejects.toThrow('invoice_moved_on');
  // Neither the repeats nor the refused calls added a row.
  expect(db.value`SELECT count(*) FROM invoices`).toBe(1);
  // The log may be written after the call has answered, so it is polled for up to a minute.
  // Exactly three entries are expected: the repeated attempt 1 and the refused calls leave none.
  // Sorting makes the order of writing irrelevant.
  await vi.waitFor(async () => {
    const log = await readActivityLog(new Date().toISOString().slice(0, 10), practice.doctor);
    expect(log.map(({ action }) => action).sort()).toEqual([
      'addClassicInvoice',
      'markInvoicesAsDeleted',
      'rewriteClassicInvoiceChoice',
    ]);
  }, 60_000);
});

// Payers 1 and 2 put the whole 1000 cents into the CNS amount. Payer 6 is the one that the test
// creates, and there the same sum stands as the patient's amount.
test.each([
  { payerId: 1, patient: 0, cns: 1000, method: 'social', type: 'Social' },
  { payerId: 2, patient: 0, cns: 1000, method: 'aaa', type: 'AAA' },
  { payerId: 6, patient: 1000, cns: 0, method: 'foyer', type: 'Foyer' },
])('a payer of the CNS owes all of it, any other as the patient would: $type', async (payer) => {
  const practice = billingPractice();
  await practice.ask('create-payer', { short_name: 'Foyer', address: '' });
  const invoice = invoiceOf(['10,00'], accident);
  const { invoiceId } = await practice.ask('add-invoice-as-other-payer', {
    ...invoice,
    payerId: payer.payerId,
  });
  expect(await practice.ask('get-invoice', { id: invoiceId })).toMatchObject({
    invoice_patient_amount: payer.patient,
    invoice_cns_amount: payer.cns,
    invoice_payment_method: payer.method,
  });
  expect(listed(practice, invoiceId)).toMatchObject({
    invoice_type: payer.type,
    invoice_status: 'invoice_not_sent',
  });
  expect(readInvoiceData(stored(practice, invoiceId).data)?.accident).toEqual(accident);

  // With a CNS amount of 0 there is nothing for the CNS to pay, so the call changes no row.
  const paid = await practice.ask('mark-invoice-as-paid-by-cns', { id: invoiceId });
  expect(paid.changes).toBe(payer.cns ? 1 : 0);
});

test('a payment on account and the rest pay an invoice of 43 acts, and can be taken back one by one', async () => {
  const practice = billingPractice();
  const { ask } = practice;
  // The acts cost 0,10 to 42,10. Their whole euros add up to 903 and the 43 times 0,10 to 4,30, so
  // the total is 907,30 or 90,730 cents.
  const invoice = invoiceOf(Array.from({ length: 43 }, (_, index) => `${index},10`));
  const { invoiceId: id } = await ask('add-invoice-as-paid-by-patient', {
    ...invoice,
    paidByPatient: 60_000,
    ...cash,
  });
  expect(invoice.totalAmount).toBe(90_730);
  const status = () => listed(practice, id)?.invoice_status;
  const rest = { id, time: '2026-04-01', paymentMethod: 'bank', bankAccountId: 101 };

  // 60,000 of 90,730 cents are paid, which is not enough for the status to become paid.
  expect(status()).toBe('invoice_not_sent');
  await ask('change-invoice-paid-by-patient-at-2', rest);
  // The second payment is not given an amount: it takes the rest, 90,730 − 60,000 = 30,730.
  expect(stored(practice, id)).toMatchObject({
    patient_amount_2: 30_730,
    paid_by_patient_at_2: '2026-04-01',
  });
  expect(status()).toBe('paid');
  expect(readInvoiceData((await ask('get-invoice', { id })).invoice_data)?.lines).toHaveLength(43);

  // Payments come off in reverse order. The first can't be taken back while the second stands, and
  // once both are gone the patient owes the full 90,730 again.
  expect(await ask('reset-invoice-paid-by-patient-at', { id })).toEqual({ changes: 0 });
  await ask('reset-invoice-paid-by-patient-at-2', { id });
  await ask('reset-invoice-paid-by-patient-at', { id });
  expect(stored(practice, id)).toMatchObject({
    patient_amount: 90_730,
    paid_by_patient_at: null,
    payment_method: null,
  });
  // Entries stand in the order of the changes: the bank payment went first, then the cash. The
  // reset that changed nothing left no entry, since the lengths must match too.
  expect(JSON.parse(stored(practice, id)!.changes_history!)).toMatchObject([
    { field: 'paid_by_patient', old_value: { paid_at: '2026-04-01', bank_account_id: 101 } },
    { field: 'paid_by_patient', old_value: { payment_method: 'cash' } },
  ]);
  // Two people note the money at the same moment.
  const now = { ...rest, unlessPaid: true };
  // Both calls start before either is awaited. `unlessPaid` lets the first one through and makes
  // the second change nothing, so the method stays 'bank'.
  const two = ['bank', 'card'].map((paymentMethod) =>
    ask('change-invoice-paid-by-patient-at', { ...now, paymentMethod }),
  );
  expect(await Promise.all(two)).toEqual([{ changes: 1 }, { changes: 0 }]);
  expect(stored(practice, id)?.payment_method).toBe('bank');
  // One corrects the day while a colleague takes the payment back: it doesn't come again.
  const shown = {
    time: stored(practice, id)!.paid_by_patient_at!,
    paymentMethod: 'bank',
    bankAccountId: 101,
  };
  // `shown` is the payment that the user had on screen when correcting it.
  const corrected = { ...rest, time: '2026-04-03', paymentMethod: 'cash', bankAccountId: null, shown };
  const correct = () => ask('change-invoice-paid-by-patient-at', corrected);
  // The second call still sends the old `shown`, but the row already holds the corrected payment,
  // so a repeated save counts as done.
  expect([await correct(), await correct()]).toEqual([{ changes: 1 }, { changes: 1 }]);
  expect(stored(practice, id)).toMatchObject({ paid_by_patient_at: '2026-04-03', payment_method: 'cash' });
  await ask('reset-invoice-paid-by-patient-at', { id });
  // After the reset the row holds neither the shown nor the corrected payment, and the correction
  // must not bring one back.
  expect(await correct()).toEqual({ changes: 0 });
  // Nothing was paid yet that a second payment could complete.
  expect(await ask('change-invoice-paid-by-patient-at-2', rest)).toEqual({ changes: 0 });
  // An invoice can't be created as paid with a payment of 0.
  await expect(
    ask('add-invoice-as-paid-by-patient', { ...invoice, paidByPatient: 0, ...cash }),
  ).rejects.toThrow('payment_out_of_range');
});

test('an act of last year is billed at the index of its day, today at the new one', async () => {
  const { ask } = billingPractice();
  // Two indexes with different starting days let the price reveal which one was used.
  await ask('update-cns-index', {
    nomenclature: 90,
    history: [
      { valid_from: '2025-01-01', cns_index: '5,0000' },
      { valid_from: '2026-01-01', cns_index: '6,0000' },
    ],
  });
  const pricing = {
    codes: await ask('fetch-cns-codes-indexed-by-code-data', {}),
    indexes: await ask('get-cns-indexes', {}),
  };
  // The tariffs fit a factor of 10 for this code: 10 × 6,0000 = 60,00 and 10 × 5,0000 = 50,00.
  const act = changeLine(blankCodeLine('1'), { code: 'C1' }, pricing);
  // Moving the act to the last day before the new index prices it again. The first `act` is
  // compared afterwards, so it must not be altered by this call.
  const backdated = changeLine(act, { dateOfService: '2025-12-31' }, pricing);
  expect([act.tarif, backdated.tarif]).toEqual(['60,00', '50,00']);
});

test('a number that an invoice has on paper is found, whatever gave it', async () => {
  const { ask } = billingPractice();
  const bill = (customInvoiceNumber: string | null) =>
    ask('add-facture-classique', { ...invoiceOf(['50,00']), customInvoiceNumber });
  // The invoices are made one after another, so their ids are 1, 2 and 3. The first has no custom
  // number and is found by its id.
  const invoices = [await bill(null), await bill('A 7'), await bill('9')];
  const holderOf = async (number: string) =>
    (await ask('find-invoice-by-number', { number }))?.invoice_id ?? null;
  // '3' finds nothing although an invoice has that id, because its paper says '9'. Spaces around a
  // number are ignored, but a part of one such as 'A' doesn't match.
  const found = await Promise.all(['1', ' A 7 ', '9', '3', 'A'].map(holderOf));
  expect(found).toEqual([...invoices.map(({ invoiceId }) => invoiceId), null, null]);
});

test('reminders follow one another, and a removed invoice comes back as it was', async () => {
  const practice = billingPractice();
  const { db, ask } = practice;
  const { invoiceId } = await ask('add-facture-classique', invoiceOf(['10,00']));
  const ids = [invoiceId];
  const status = () => listed(practice, invoiceId)?.invoice_status;

  // A reminder needs an invoice that has been sent; before that the call changes nothing.
  expect(await ask('mark-invoices-as-rappel1-sent', { ids })).toEqual({ changes: 0 });
  await ask('mark-invoices-as-mail-sent', { ids });
  expect(status()).toBe('invoice_sent');
  // Moves the sending 31 days back instead of waiting. The status follows from the dates when the
  // row is read, so no further call is needed for it to become due.
  db.run`UPDATE invoices SET mail_at = datetime('now', '-31 days')`;
  expect(status()).toBe('ready_for_rappel1');
  await ask('mark-invoices-as-rappel1-sent', { ids });
  // A first reminder is recorded once; the repeat leaves its date alone.
  expect(await ask('mark-invoices-as-rappel1-sent', { ids })).toEqual({ changes: 0 });

  // `updated_at` is left out of the comparison, as deleting and restoring may touch it. All the
  // other columns must come back unchanged.
  const { updated_at: _, ...before } = stored(practice, invoiceId);
  await ask('mark-invoices-as-deleted', { ids });
  expect(status()).toBe('deleted');
  const paid = { id: invoiceId, time: '2026-03-01', paymentMethod: 'cash' };
  // A deleted invoice takes no payment, and the call says so by its count rather than by an error.
  expect(await ask('change-invoice-paid-by-patient-at', paid)).toEqual({ changes: 0 });
  await ask('remove-deleted-at-from-invoices', { ids });
  expect(stored(practice, invoiceId)).toMatchObject(before);
  await ask('mark-invoices-as-fully-deleted', { ids });
  // After the full deletion the invoice is gone from the history, and reading it by id is refused.
  expect(status()).toBeUndefined();
  await expect(ask('get-invoice', { id: invoiceId })).rejects.toThrow('invoice_not_found');
});

test('corrected acts leave payments, payer and accident as they are', async () => {
  const practice = billingPractice();
  const { ask } = practice;
  // Replaces all the acts of the invoice. Without `before`, the call doesn't say which acts the
  // user had seen.
  const edit = (invoiceId: number, ...tarifs: string[]) =>
    ask('update-invoice-codes', { invoiceId, codes: tarifs.map(line) });

  const onAccount = await ask('add-invoice-as-paid-by-patient', {
    ...invoiceOf(['50,00']),
    paidByPatient: 2000,
    ...cash,
  });
  // 30,00 + 0,50 gives a total of 3050, while the 2000 paid on account stay. The next edit would
  // bring the total down to 1000, less than what was paid, and is refused.
  await edit(onAccount.invoiceId, '30,00', '0,50');
  expect(stored(practice, onAccount.invoiceId)).toMatchObject({ total_amount: 3050, patient_amount: 2000 });
  await expect(edit(onAccount.invoiceId, '10,00')).rejects.toThrow('invoice_paid');

  const atWork = await ask('add-invoice-as-other-payer', { ...invoiceOf(['50,00'], accident), payerId: 2 });
  // 12,50 + 7,5 makes 2000 cents, all of it still owed by the CNS. The short '7,5' is stored as
  // '7,50'.
  await edit(atWork.invoiceId, '12,50', '7,5');
  const row = stored(practice, atWork.invoiceId);
  expect(row).toMatchObject({ total_amount: 2000, patient_amount: 0, cns_amount: 2000 });
  expect(readInvoiceData(row.data)).toMatchObject({
    accident,
    lines: [{ tarif: '12,50' }, { tarif: '7,50' }],
  });
  // The change keeps both the old and the new acts, in a single entry.
  expect(JSON.parse(row.changes_history!)).toMatchObject([
    { field: 'codes', old_value: [{ tarif: '50,00' }], new_value: [{ tarif: '12,50' }, { tarif: '7,50' }] },
  ]);
  // Two people correct the acts that both of them have before them.
  const before = (await ask('get-invoice', { id: atWork.invoiceId })).invoice_data!;
  // Sends the acts as they stood when the user opened the invoice, so a change made meanwhile can
  // be noticed.
  const correct = (tarif: string) =>
    ask('update-invoice-codes', { invoiceId: atWork.invoiceId, codes: [line(tarif)], before });
  await correct('15,00');
  // The answer was lost, and the same person saves again.
  await correct('15,00');
  // The invoice now holds 15,00, which is neither what this user saw nor what he sends. The repeat
  // above went through because its acts were already the stored ones.
  await expect(correct('16,00')).rejects.toThrow('invoice_changed');
  // Once mailed, the invoice no longer takes other acts, even without `before`.
  await ask('mark-invoices-as-mail-sent', { ids: [atWork.invoiceId] });
  await expect(edit(atWork.invoiceId, '1,00')).rejects.toThrow('invoice_sent');
});

test('a child invoice saved again keeps its payment and its day, and its parent stands in the list once', async () => {
  const practice = billingPractice();
  const { db, ask } = practice;
  const parent = await ask('add-facture-classique', invoiceOf(['10,00']));
  const child = { parentInvoiceId: parent.invoiceId, data: line('5,00') };
  const { invoiceId: id } = await ask('add-or-update-child-invoice', { ...child, requestKey: 'child' });
  // The same key returns the child that exists instead of adding another.
  expect(await ask('add-or-update-child-invoice', { ...child, requestKey: 'child' })).toEqual({
    invoiceId: id,
  });
  // Gives the child an old day, so that a later save which set a new one would show.
  db.run`UPDATE invoices SET created_at = '2026-01-01 10:00:00' WHERE id = ${id}`;
  await ask('mark-invoice-as-paid-by-patient', { id, ...cash });

  // `childInvoiceId` makes this an update. The total rises to 800, while the 500 already paid, the
  // method and the day stay.
  await ask('add-or-update-child-invoice', { ...child, childInvoiceId: id, data: line('8,00') });
  expect(stored(practice, id)).toMatchObject({
    parent_id: parent.invoiceId,
    created_at: '2026-01-01 10:00:00',
    payment_method: 'cash',
    patient_amount: 500,
    total_amount: 800,
  });
  // With neither a key nor a child id, the call adds a second child. The parent must still fill
  // one row of the history, which names the newer child.
  const second = await ask('add-or-update-child-invoice', child);
  expect(getInvoiceRows(db, [parent.invoiceId]).map((row) => row.invoice_child_id)).toEqual([
    second.invoiceId,
  ]);
});

test('another payer takes over what nobody has paid, and the change is kept', async () => {
  const practice = billingPractice();
  const { ask } = practice;
  // Payer 1 owes the whole 5000, so the patient's own amount is 0.
  const { invoiceId: id } = await ask('add-invoice-as-other-payer', { ...invoiceOf(['50,00']), payerId: 1 });
  // A window that still shows the patient as the payer gets his money. It would count as 0 €.
  const late = { id, time: '2026-03-02', paymentMethod: 'cash', unlessPaid: true };
  expect(await ask('change-invoice-paid-by-patient-at', late)).toEqual({ changes: 0 });
  // Two windows note the CNS's payment: the first one's day stays.
  await ask('change-invoice-paid-by-cns-at', { id, time: '2026-03-01', unlessPaid: true });
  // `late` carries another day, but `unlessPaid` keeps the one noted first.
  expect(await ask('change-invoice-paid-by-cns-at', late)).toEqual({ changes: 0 });
  // The payment has to be taken back first: the payer of a paid invoice can't be changed, as the
  // last step shows.
  await ask('reset-invoice-paid-by-cns-at', { id });
  await ask('change-invoice-payer', { id, newPayerId: 0 });
  // The 5000 cents move from the CNS to the patient, and the payer and the method are cleared.
  const row = stored(practice, id);
  expect(row).toMatchObject({
    patient_amount: 5000,
    cns_amount: 0,
    payment_method: null,
    other_payer_id: null,
  });
  // Both steps are kept in order. The two calls that changed nothing left no entry.
  expect(JSON.parse(row.changes_history!)).toMatchObject([
    { field: 'paid_by_cns', old_value: { amount: 5000, paid_at: '2026-03-01' } },
    { field: 'payer', old_value: 'social', new_value: null },
  ]);
  await ask('mark-invoice-as-paid-by-patient', { id, ...cash });
  await expect(ask('change-invoice-payer', { id, newPayerId: 1 })).rejects.toThrow('invoice_paid');
});

test('the patient can owe his part of a direct payment again', async () => {
  const practice = billingPractice();
  const { db, ask } = practice;
  // Writes the row straight into the table, already paid by the patient, with a fixed CNS part of
  // 4000.
  const insert = (patientAmount: number) =>
    db.run`
    INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, data, patient_amount, cns_amount, total_amount,
      paid_by_patient_at, payment_method)
    VALUES (1, 1, '2026-01-01', 1, '{"codesCNS":[]}', ${patientAmount}, 4000, ${4000 + patientAmount}, '2026-01-01', 'card')`
      .id;
  const id = insert(500);
  // Only the patient's 500 become due again; the CNS part is untouched.
  await ask('reset-pid-invoice-paid-by-patient-at', { id });
  expect(listed(practice, id)).toMatchObject({
    invoice_status: 'pid_not_checked',
    invoice_pid_patient_due: 1,
  });
  expect(JSON.parse(stored(practice, id).changes_history!)).toMatchObject([
    {
      field: 'paid_by_patient',
      old_value: { paid_at: '2026-01-01', payment_method: 'card' },
      new_value: null,
    },
  ]);
  await ask('mark-invoice-as-paid-by-cns', { id });
  // The call named no bank account, so one was filled in.
  expect(stored(practice, id).cns_bank_account_id).toBe(2);
  // The CNS has paid, but the patient's part is still open, so the invoice doesn't count as paid.
  expect(listed(practice, id)?.invoice_status).toBe('pid_patient_due');
  // With a patient's part of 0 there is nothing that he could owe again.
  await expect(ask('reset-pid-invoice-paid-by-patient-at', { id: insert(0) })).rejects.toThrow(
    'nothing_to_pay',
  );
  // The day of a direct payment can't be moved.
  await expect(ask('change-invoice-created-at', { id, newTime: '2026-02-01' })).rejects.toThrow(
    'invoice_is_pid',
  );
});

test('an invoice that was mailed is not rewritten under its request key', async () => {
  const practice = billingPractice();
  const { ask } = practice;
  const paid = {
    ...invoiceOf(['90,00']),
    ...cash,
    paidByPatient: 9000,
    requestKey: 'key',
    requestAttempt: 1,
  };
  const { invoiceId } = await ask('add-invoice-as-paid-by-patient', paid);
  await ask('mark-invoices-as-mail-sent', { ids: [invoiceId] });
  // A higher attempt would normally replace the choice. Here it must not, or the mailed 9000 would
  // turn into 0 in the books.
  const again = { ...invoiceOf(['0,00']), requestKey: 'key', requestAttempt: 2 };
  await expect(ask('add-facture-classique', again)).rejects.toThrow('invoice_moved_on');
  expect(stored(practice, invoiceId)).toMatchObject({ total_amount: 9000, payment_method: 'cash' });
});
