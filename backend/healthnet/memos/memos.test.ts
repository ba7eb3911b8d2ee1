import { expect, test } from 'vitest';
import { blankCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { invoiceOf } from '../../billing/testing.ts';
import { insert } from '../../core/database.ts';
import { authorisedCourse, dietitianPractice } from '../testing.ts';

const today = localDay();
const daysAgo = (days: number) => addDays(today, -days);

/** A course with sessions on three days. */
async function heldCourse() {
  const practice = dietitianPractice();
  const { id: ordonnanceId } = await authorisedCourse(practice, 1, daysAgo(9));
  const add = (days: number) => practice.ask('add-healthnet-session', { ordonnanceId, date: daysAgo(days) });
  await add(8);
  await add(5);
  const { sessions } = await add(2);
  return { ...practice, ordonnanceId, sessionIds: sessions.map(({ id }) => id) };
}

test('sessions are billed once, in the order of their acts, at the rate of the title', async () => {
  const { ask, ordonnanceId, sessionIds } = await heldCourse();
  const bill = (ids: number[]) => ask('create-healthnet-memo', { ordonnanceId, sessionIds: ids, mode: 'TP' });
  await expect(bill([sessionIds[1]!])).rejects.toMatchObject({ code: 'healthnet:memoBlocked' });
  await expect(bill([sessionIds[0]!, sessionIds[0]!])).rejects.toMatchObject({
    code: 'healthnet:memoSessions',
  });
  const memo = await bill(sessionIds.slice(0, 2));
  expect(memo).toMatchObject({ number: 1, taux: 88, titre: 'DIE202601010001' });
  expect(
    memo.lines.map(({ reference, code, brut, net, part }) => [reference, code, brut, net, part]),
  ).toEqual([
    ['1-1', 'ZD11', 50, 44, 6],
    ['1-2', 'ZD12', 50, 44, 6],
  ]);
  await expect(bill(sessionIds.slice(1))).rejects.toMatchObject({ code: 'healthnet:memoSessions' });
  await expect(ask('delete-healthnet-session', { id: sessionIds[0]! })).rejects.toMatchObject({
    code: 'healthnet:locked',
  });

  await ask('delete-healthnet-memo', { id: memo.id });
  expect(await bill(sessionIds)).toMatchObject({ number: 2, lines: { length: 3 } });
});

test.each(['1985031500017', '9999999900017'])(
  'a patient without a matricule, whose card has %s instead, pays himself',
  async (matricule) => {
    const { ask, db, ordonnanceId, sessionIds } = await heldCourse();
    db.run`UPDATE patients SET matricule = ${matricule} WHERE id = 1`;
    const bill = (mode: 'TP' | 'PD') => ask('create-healthnet-memo', { ordonnanceId, sessionIds, mode });
    await expect(bill('TP')).rejects.toMatchObject({ code: 'healthnet:matricule' });
    expect(await bill('PD')).toMatchObject({ lines: { length: 3 } });
  },
);

test('editing a memo moves its sessions too, and frees what is taken out', async () => {
  const { ask, ordonnanceId, sessionIds } = await heldCourse();
  const { id, lines } = await ask('create-healthnet-memo', { ordonnanceId, sessionIds, mode: 'TP' });
  const lineIds = lines.map((line) => line.id);
  const edit = (keepLineIds: number[], date?: string) =>
    ask('edit-healthnet-memo', { id, keepLineIds, changes: date ? [{ lineId: lineIds[0]!, date }] : [] });
  await expect(edit([])).rejects.toMatchObject({ code: 'healthnet:invalid' });
  await expect(edit(lineIds.slice(1))).rejects.toMatchObject({ code: 'healthnet:memoBlocked' });
  await expect(edit(lineIds, daysAgo(5))).rejects.toMatchObject({ code: 'healthnet:sessionNotAllowed' });
  expect(await edit(lineIds.slice(0, 2), daysAgo(7))).toMatchObject({ lines: [{ date: daysAgo(7) }, {}] });
  const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
  expect(ordonnances[0]!.sessions.map(({ date, memoId }) => [date, memoId])).toEqual([
    [daysAgo(7), id],
    [daysAgo(5), id],
    [daysAgo(2), null],
  ]);
});

test('an indemnity is the patient’s alone, and a payment is never overwritten', async () => {
  const { ask, ordonnanceId } = await heldCourse();
  const indemnity = (code: string, date: string, amount?: number) =>
    ask('add-healthnet-indemnity', { ordonnanceId, code, date, amount });
  await expect(indemnity('DCP2', today)).rejects.toMatchObject({ code: 'healthnet:indemnityNotAllowed' });
  const { sessions } = await indemnity('DCP2', daysAgo(2), 1000);
  await expect(indemnity('DCP2', daysAgo(2))).rejects.toMatchObject({
    code: 'healthnet:indemnityNotAllowed',
  });
  const { id, amount } = sessions.find(({ isIndemnity }) => isIndemnity)!;
  expect(amount).toBe(10);
  const bill = (mode: 'TP' | 'PD') => ask('create-healthnet-memo', { ordonnanceId, sessionIds: [id], mode });
  await expect(bill('TP')).rejects.toMatchObject({ code: 'healthnet:memoMode' });
  const memo = await bill('PD');
  const pay = (paidAt: string) =>
    ask('pay-healthnet-memo', { id: memo.id, paymentMethod: 'Espèces', paidAt });
  await expect(pay(daysAgo(3))).rejects.toMatchObject({ code: 'healthnet:date' });
  expect(await pay(today)).toMatchObject({ paidAt: today });
  await expect(pay(daysAgo(1))).rejects.toMatchObject({ code: 'healthnet:memoPaid' });
});

test('the rest of an invoice that is paid in part is collected with the others', async () => {
  const { ask, db } = await heldCourse();
  const invoice = { doctor_id: 1, patient_id: 1, created_at: today, is_pid: 0, data: '[]' };
  const first = { total_amount: 5000, cns_amount: 0, patient_amount: 2000, paid_by_patient_at: daysAgo(3) };
  const id = insert(db, 'invoices', { ...invoice, ...first });
  const payment = { invoiceIds: [id], paymentMethod: 'Espèces', invoiceMethod: 'cash', paidAt: today };
  await ask('pay-healthnet-documents', payment);
  expect(db.get`SELECT patient_amount_2, substr(paid_by_patient_at, 1, 10) AS day FROM invoices`).toEqual({
    patient_amount_2: 3000,
    day: daysAgo(3),
  });
  await expect(ask('pay-healthnet-documents', payment)).rejects.toMatchObject({ code: 'healthnet:memoPaid' });
});

test('what a child’s parents pay themselves is owed, though the CNS would cover all of it', async () => {
  const { ask, db, ordonnanceId, sessionIds } = await heldCourse();
  db.run`UPDATE cns_ordonnances SET reply = json_set(reply, '$.taux', 100)`;
  const { id } = await ask('create-healthnet-memo', { ordonnanceId, sessionIds, mode: 'PD' });
  const { memos } = await ask('find-healthnet-memos', { segment: 'unpaid' });
  expect(memos.map((memo) => memo.id)).toEqual([id]);
});

test('the patients’ documents are those that are owed, or all of a year', async () => {
  const { ask, ordonnanceId, sessionIds } = await heldCourse();
  const bill = (at: number) =>
    ask('create-healthnet-memo', { ordonnanceId, sessionIds: [sessionIds[at]!], mode: 'TP' });
  const [paid, owed, deleted] = [await bill(0), await bill(1), await bill(2)];
  await ask('pay-healthnet-memo', { id: paid.id, paymentMethod: 'Espèces', paidAt: today });
  await ask('delete-healthnet-memo', { id: deleted.id });
  const listed = async (year?: number) =>
    (await ask('list-healthnet-patient-memos', { year })).memos.map(({ id }) => id);
  expect(await listed()).toEqual([owed.id]);
  expect(await listed(Number(today.slice(0, 4)))).toEqual([deleted.id, owed.id, paid.id]);
  expect(await listed(2020)).toEqual([]);
});

test('a visit joins the session of its day or brings one, which goes with it until it is billed', async () => {
  const { ask, ordonnanceId } = await heldCourse();
  const visit = async (date: string) => {
    const stored = await ask('insert-consultation-data', {
      patientId: 1,
      data: { 1: 'Bilan' },
      createdAt: `${date} 10:00:00`,
      cnsOrdonnanceId: ordonnanceId,
    });
    return stored!.lastInsertRowid;
  };
  const sessions = async () =>
    (await ask('get-healthnet-patient', { patientId: 1 })).ordonnances[0]!.sessions.map((session) => [
      session.date,
      session.consultationId,
    ]);
  const [joined, brought] = [await visit(daysAgo(2)), await visit(today)];
  expect((await sessions()).slice(2)).toEqual([
    [daysAgo(2), joined],
    [today, brought],
  ]);
  // The one that the visit has brought moves with it, but not to a day that has a session.
  const move = (date: string) =>
    ask('update-consultation-data', { id: brought, createdAt: `${date} 10:00:00` });
  await move(daysAgo(1));
  await move(daysAgo(2));
  expect((await sessions()).slice(2)).toEqual([
    [daysAgo(2), joined],
    [daysAgo(1), brought],
  ]);
  await ask('delete-consultation-data', { id: joined });
  await ask('delete-consultation-data', { id: brought });
  expect((await sessions()).slice(2)).toEqual([[daysAgo(2), null]]);
});

test('a session on a classic invoice is billed nowhere else, until the invoice is deleted', async () => {
  const { ask, ordonnanceId, sessionIds } = await heldCourse();
  const invoice = {
    ...invoiceOf(['50,00']),
    sources: [{ kind: 'healthnetSession', id: sessionIds[0]! }],
    requestKey: 'key',
  };
  const { invoiceId } = await ask('add-facture-classique', invoice);
  expect(await ask('add-facture-classique', { ...invoice, requestAttempt: 2 })).toEqual({ invoiceId });
  await expect(ask('add-facture-classique', { ...invoice, requestKey: 'other' })).rejects.toMatchObject({
    code: 'source_gone',
  });
  const bill = () => ask('create-healthnet-memo', { ordonnanceId, sessionIds, mode: 'TP' });
  await expect(bill()).rejects.toMatchObject({ code: 'healthnet:memoSessions' });
  await expect(ask('unlink-healthnet-sessions', { invoiceId })).rejects.toMatchObject({
    code: 'healthnet:locked',
  });
  await ask('mark-invoices-as-deleted', { ids: [invoiceId] });
  const second = await ask('add-facture-classique', { ...invoice, requestKey: 'second' });
  const ids = [invoiceId, second.invoiceId];
  await ask('mark-invoices-as-deleted', { ids: [second.invoiceId] });
  await expect(ask('remove-deleted-at-from-invoices', { ids })).rejects.toMatchObject({
    code: 'healthnet:memoSessions',
  });
  const { id } = await bill();
  const restore = () => ask('remove-deleted-at-from-invoices', { ids: [invoiceId] });
  await expect(restore()).rejects.toMatchObject({ code: 'healthnet:memoSessions' });
  await ask('delete-healthnet-memo', { id });
  await restore();
  // The first answer got lost.
  await restore();
  await expect(bill()).rejects.toMatchObject({ code: 'healthnet:memoSessions' });
});

test('a session whose act is taken off an invoice can be billed to the CNS again', async () => {
  const { ask, ordonnanceId, sessionIds } = await heldCourse();
  const line = (code: string, dateOfService: string, tarif = '50,00') => {
    return { ...blankCodeLine('1'), code, dateOfService, tarif };
  };
  const held = [line('ZD11', daysAgo(8)), line('ZD12', daysAgo(5)), line('ZD13', daysAgo(2))] as const;
  const [first, second, third] = held;
  const invoice = {
    ...{ patient_id: 1, data: writeClassicData(held), totalAmount: totalOf(held), requestKey: 'key' },
    sources: sessionIds.map((id) => ({ kind: 'healthnetSession', id })),
  };
  const { invoiceId } = await ask('add-facture-classique', invoice);
  const onInvoice = async () => {
    const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
    return ordonnances[0]!.sessions.map(({ privateInvoiceId }) => privateInvoiceId === invoiceId);
  };
  expect(await onInvoice()).toEqual([true, true, true]);
  // The user went back from a payment whose answer got lost.
  const fewer = { data: writeClassicData([first, second]), totalAmount: 10000, sources: [] };
  await ask('add-facture-classique', { ...invoice, ...fewer, requestAttempt: 2 });
  expect(await onInvoice()).toEqual([true, true, false]);

  const correct = async (...codes: (typeof first)[]) => {
    await ask('update-invoice-codes', { invoiceId, codes });
    return onInvoice();
  };
  expect(await correct(line('ZD11', daysAgo(7)), { ...second, tarif: '40,00' })).toEqual([true, true, false]);
  expect(await correct(first, line('C1', daysAgo(5)), third)).toEqual([true, true, true]);
  expect(await correct(first, third)).toEqual([true, false, true]);
  await ask('create-healthnet-memo', { ordonnanceId, sessionIds: [sessionIds[1]!], mode: 'TP' });
  await ask('mark-invoices-as-deleted', { ids: [invoiceId] });
  await ask('remove-deleted-at-from-invoices', { ids: [invoiceId] });
  expect(await onInvoice()).toEqual([true, false, true]);
});

test('of two sessions on one day, only the one whose act is taken off an invoice becomes free', async () => {
  const { ask, db, ordonnanceId } = await heldCourse();
  const { sessions } = await ask('add-healthnet-indemnity', { ordonnanceId, code: 'DCP2', date: daysAgo(2) });
  const day = sessions.filter(({ date }) => date === daysAgo(2));
  const line = (code: string) => ({ ...blankCodeLine('1'), code, dateOfService: daysAgo(2), tarif: '50,00' });
  const [act, indemnity] = [line('ZD13'), line('DCP2')];
  const { invoiceId } = await ask('add-facture-classique', {
    ...{ patient_id: 1, data: writeClassicData([act, indemnity]), totalAmount: 10000, requestKey: 'key' },
    sources: day.map(({ id }) => ({ kind: 'healthnetSession', id })),
  });
  const correct = async (...codes: (typeof act)[]) => {
    await ask('update-invoice-codes', { invoiceId, codes });
    return db.all<{ id: number }>`SELECT id FROM cns_sessions WHERE private_invoice_id = ${invoiceId}`.length;
  };
  expect(await correct(line('C1'), indemnity)).toBe(2);
  expect(await correct(indemnity)).toBe(1);
  // A second course has the same indemnity on this day.
  db.run`INSERT INTO cns_sessions (ordonnance_id, patient_id, session_date, acte, is_indemnity)
    SELECT ordonnance_id, patient_id, session_date, acte, 1 FROM cns_sessions WHERE acte = 'DCP2'`;
  expect(await correct(indemnity, act)).toBe(2);
  expect(await correct(indemnity, indemnity)).toBe(2);
  expect(await correct(indemnity)).toBe(1);
});
