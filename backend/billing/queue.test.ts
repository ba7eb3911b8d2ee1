/*
 * Checks how billing and the agenda's queue affect each other: which visits move on to payment,
 * what a patient still owes, which acts count as billed and which day is billed next. Each test
 * fills its own practice, partly through operations and partly by direct inserts where dates or
 * states must be exact. Days are mostly counted from today, because the queue's answers depend on
 * the current day.
 */
import { expect, test } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import { insert } from '../core/database.ts';
import { testOnlineBackend } from '../online/testing.ts';
import { billingPractice, invoiceOf } from './testing.ts';

test('a patient who is billed while he is being seen goes on to payment, unless he pays at a linked visit', async () => {
  const { ask, db } = billingPractice();
  await ask('choose-offline-agenda');
  const personId = (await ask('agenda-persons'))[0]!.id;
  const startDatetime = new Date().toISOString();
  // Books a visit that is in progress right now, under a temporary patient made from the card. The
  // fields are spread last, so a linked visit can replace the status.
  const book = async (cardId: number, fields: { parentAppointmentId?: number; status?: 'approved' } = {}) => {
    const { tempPatientId } = await ask('add-temp-patient-from-card', { localPatientId: cardId });
    const visit = {
      personId,
      startDatetime,
      patientTempId: tempPatientId,
      status: 'in_progress' as const,
      ...fields,
    };
    return (await ask('book-appointment', visit)).appointmentId;
  };
  // Patient 1 has two visits in progress, and only the second gets a linked visit below. That link
  // is the one difference between `billed` and `leaving`.
  const [billed, other, leaving] = [await book(1), await book(2), await book(1)];
  await book(1, { parentAppointmentId: leaving, status: 'approved' });
  await ask('add-facture-classique', { ...invoiceOf(['52.30']), requestKey: 'once' });
  // A reminder's fee bills no visit.
  db.run`UPDATE invoices SET patient_id = 2`;
  // The invoice belongs to patient 2 by now, so its fee does too. If a fee counted as billing, the
  // visit `other` would change to paying here.
  await ask('add-or-update-child-invoice', {
    parentInvoiceId: 1,
    data: { ...blankCodeLine('1'), desc: 'Frais', tarif: '10' },
  });
  const statuses = [billed, other, leaving].map(
    async (id) => (await ask('agenda-appointment', { id }))!.appointmentStatus,
  );
  expect(await Promise.all(statuses)).toEqual(['paying', 'in_progress', 'in_progress']);
});

test('in the online agenda, too, a billed patient goes on to payment', async () => {
  const { ask, db, doctor } = billingPractice();
  // The online agenda shares the database and the doctor with the practice, so the invoice below
  // is added through the same operation as in the offline test.
  const { backend } = await testOnlineBackend({ db, doctor });
  const { tempPatientId } = await ask('add-temp-patient-from-card', { localPatientId: 1 });
  const visit = { personId: backend.agenda.persons[0]!.id, startDatetime: new Date().toISOString() };
  await ask('book-appointment', { ...visit, patientTempId: tempPatientId, status: 'in_progress' });
  await ask('add-facture-classique', { ...invoiceOf(['52.30']), requestKey: 'once' });
  // Polling repeats the check until the new status has reached the online agenda, which may be
  // after the billing call has returned.
  await expect.poll(() => backend.agenda.appointments[0]).toMatchObject({ appointment_status: 'paying' });
});

test('the queue names what a patient owes, by the open amount', async () => {
  const { ask, db } = billingPractice();
  const classic = { is_pid: 0, total_amount: 10000, patient_amount: 10000, cns_amount: 0 };
  const direct = { is_pid: 1, total_amount: 10000, patient_amount: 1200, cns_amount: 8800 };
  const paid = { paid_by_patient_at: '2026-01-02' };
  // Only the first three leave something for the patient to pay: all 10000, then 10000 - 6000 =
  // 4000 after a first part, then his own share of 1200 without the 8800 of the CNS. The others
  // are paid in full, owed by another payer, worth nothing or deleted.
  const invoices = [
    classic,
    { ...classic, patient_amount: 6000, ...paid },
    direct,
    { ...classic, ...paid },
    { ...classic, patient_amount: 6000, ...paid, patient_amount_2: 4000, paid_by_patient_at_2: '2026-01-03' },
    { ...direct, ...paid },
    { ...classic, patient_amount: 0, cns_amount: 10000, other_payer_id: 1 },
    { ...classic, patient_amount: 0, total_amount: 0 },
    { ...classic, deleted_at: '2026-01-02' },
  ];
  // Days run backwards from 2026-01-09, so the newest comes first and the expected ids are in
  // insertion order. This has room for nine invoices: a tenth would get day 00.
  for (const [at, invoice] of invoices.entries())
    insert(db, 'invoices', {
      doctor_id: 1,
      patient_id: 1,
      created_at: `2026-01-0${9 - at}`,
      data: '[]',
      ...invoice,
    });
  const [card, other] = await ask('queue-patient-summaries', { ids: [1, 2] });
  expect(card!.unpaidInvoices.map(({ id, patientAmount }) => [id, patientAmount])).toEqual([
    [1, 10000],
    [2, 4000],
    [3, 1200],
  ]);
  // A patient without invoices still has a card, with an empty list instead of a missing one.
  expect(other!.unpaidInvoices).toEqual([]);
});

test.each([
  ['an old invoice', -9, true, null],
  ['today’s own invoice', 0, false, ['C1']],
])('a reminder’s fee on %s bills no visit', async (_, days, toInvoice, invoicedCodes) => {
  const { ask, db } = billingPractice();
  const today = localDay();
  const { invoiceId: parentInvoiceId } = await ask('add-facture-classique', invoiceOf(['52.30']));
  // This changes every invoice in the table, so it must run before the fee is added. The fee then
  // keeps today's date even if its parent is nine days old.
  db.run`UPDATE invoices SET created_at = ${`${addDays(today, days)} 10:00:00`}`;
  const fee = { ...blankCodeLine('1'), desc: 'Frais de rappel', tarif: '10' };
  await ask('add-or-update-child-invoice', { parentInvoiceId, data: fee });
  const row = async () => (await ask('get-day-consultations-invoices', { day: today })).rows[0];
  // The fee or invoice alone already puts the patient in today's list, but without a consultation
  // there is nothing to bill.
  expect(await row()).toMatchObject({ toInvoice: false });
  db.run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (1, '{}', ${`${today} 09:00:00`})`;
  // Now there is a visit today. It waits for billing if today has only the fee, and doesn't if the
  // parent invoice itself is of today.
  expect(await row()).toMatchObject({ toInvoice });
  const [card] = await ask('queue-patient-summaries', { ids: [1] });
  expect(card!.invoicedCodes?.map(({ code }) => code) ?? null).toEqual(invoicedCodes);
});

test('whether an earlier visit is billed is told without what was done on other days', async () => {
  const { ask, db } = billingPractice();
  const today = localDay();
  const [visit, next] = [addDays(today, -8), addDays(today, -6)];
  const amounts = { total_amount: 1, patient_amount: 1, cns_amount: 0 };
  // All four invoices are created now and differ only in the day of the act, so the choice below
  // can't come from the invoice dates.
  for (const [code, dateOfService] of Object.entries({ C1: visit, C2: next, C3: today, C4: '' }))
    insert(db, 'invoices', {
      ...{ doctor_id: 1, patient_id: 1, is_pid: 0, created_at: utcMoment(), ...amounts },
      data: JSON.stringify([{ code, dateOfService }]),
    });
  const [card] = await ask('queue-patient-summaries', { ids: [1], since: visit, actDays: [visit] });
  // C2 is left out, as its day was not asked for. C3 stays because it was done today, and C4
  // because it names no day.
  expect(card!.invoicedCodes!.map(({ code }) => code)).toEqual(['C1', 'C3', 'C4']);
});

test('an act that was done on another day than it was billed is named with that day', async () => {
  const { ask, db } = billingPractice();
  const today = localDay();
  const [before, yesterday] = [addDays(today, -2), addDays(today, -1)];
  const bill = (...acts: [code: string, dateOfService: string][]) => {
    const data = JSON.stringify(acts.map(([code, dateOfService]) => ({ code, dateOfService })));
    const amounts = { total_amount: 1, patient_amount: 1, cns_amount: 0 };
    insert(db, 'invoices', { doctor_id: 1, patient_id: 1, created_at: utcMoment(), data, ...amounts });
  };
  const listed = async () => {
    const [card] = await ask('queue-patient-summaries', { ids: [1] });
    return card!.invoicedCodes!.map(({ code, quantity, day }) => [code, quantity, day]);
  };
  // Three acts share the code C4, so they come back as one entry with quantity 3 and the later of
  // their two days. C2 was done on the day of billing and C3 has no day, so both are named without
  // one.
  bill(['C1', yesterday], ['C2', today], ['C3', ''], ['C4', before], ['C4', yesterday], ['C4', before]);
  const others = [
    ['C2', 1, ''],
    ['C3', 1, ''],
    // A series that is billed by the month. Today's session may still wait.
    ['C4', 3, yesterday],
  ];
  expect(await listed()).toEqual([['C1', 1, yesterday], ...others]);
  // Today's visit is billed now, too.
  bill(['C1', today]);
  // One of the two C1 acts was done today, which is enough to drop the day from the entry. The
  // quantity still counts both.
  expect(await listed()).toEqual([['C1', 2, ''], ...others]);
});

test('what is billed next belongs to a visit that was finished today for an earlier day, and else to today', async () => {
  const { ask, db } = billingPractice();
  const today = localDay();
  const [earlier, since] = [addDays(today, -2), addDays(today, -1)];
  // The visit is dated 18:30 on its day. Extra values say when it was stored, or where it came
  // from.
  const visit = (day: string, values = {}) => ({
    consultation_data: { data: '{"1":"Toux"}', created_at: `${day} 18:30:00`, ...values },
  });
  const now = { inserted_at: utcMoment() };
  // Yesterday at noon lies after the earlier visit, so this preview, and the invoice built from
  // it, count as made since.
  const preview = { doctor_id: 1, data: '[]', total_amount: 1, created_at: `${since} 12:00:00` };
  const invoice = { ...preview, is_pid: 0, patient_amount: 1, cns_amount: 0 };
  // One day before the earlier visit: an invoice of that time can't have billed it, so the visit
  // still decides the day.
  const before = `${addDays(earlier, -1)} 12:00:00`;
  // The local id must equal the id given to the colleague's visit below, as this row is tied to
  // the visit and not to a patient.
  const author = { table_name: 'consultation_data', local_id: 900, doctor_code: '2' };
  const draft = { consultation_data_type_id: 1, text: 'Vaccin' };
  // Each case has its name, the expected day and the rows to insert. Most vary the first one, a
  // visit of two days ago that was stored today, by a single circumstance that makes today the
  // answer.
  const cases: [name: string, day: string, ...rows: Record<string, Record<string, string | number>>[]][] = [
    ['finished today', earlier, visit(earlier, now)],
    ['stored in time', today, visit(earlier, { inserted_at: `${earlier} 18:00:00` })],
    ['of today', today, visit(today, now)],
    ['imported', today, visit(earlier, { ...now, batch_id: 1 })],
    ['of a colleague', today, visit(earlier, { ...now, id: 900 }), { exchange_authors: author }],
    ['followed by a visit', today, visit(earlier, now), visit(since)],
    ['written on, and left for later', today, visit(earlier, now), { auto_savings: draft }],
    ['billed since', today, visit(earlier, now), { invoices: invoice }],
    ['prepared since', today, visit(earlier, now), { invoices_preview: preview }],
    ['billed before', earlier, visit(earlier, now), { invoices: { ...invoice, created_at: before } }],
  ];
  // Every case gets its own patient, named after it, so all can be asked for at once without
  // touching each other. The index keeps the matricules distinct.
  const ids = cases.map(([surname, , ...rows], index) => {
    const id = insert(db, 'patients', {
      title: '',
      name: '',
      address: '',
      surname,
      matricule: 1985031512400 + index,
    });
    for (const row of rows)
      for (const [table, values] of Object.entries(row))
        insert(db, table, table === 'exchange_authors' ? values : { patient_id: id, ...values });
    return id;
  });
  const cards = await ask('queue-patient-summaries', { ids });
  // Cards are matched by id, so the order of the answer doesn't matter.
  const found = ids.map((id) => cards.find((card) => card.id === id));
  expect(found.map((card) => [card?.surname, card?.visitDay])).toEqual(
    cases.map(([name, day]) => [name, day]),
  );
});
