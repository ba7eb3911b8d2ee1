/*
 * Checks the billing figures and estimates against small practices whose numbers can be added up
 * by hand. Some tests insert invoice rows directly and call the reading functions on the database;
 * others go through ask, as a client would, and then look at the answers or the stored columns.
 * Amounts in invoice rows are in cents, while the acts inside their data carry text such as
 * '100,00'. Invoice ids follow the order of insertion, and several tests refer to invoices by
 * these ids.
 */
import { expect, test, vi } from 'vitest';
import { chartBuckets } from '#shared/billing/accounts/dashboard.ts';
import { reportYears } from '#shared/billing/accounts/report.ts';
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import { customInvoiceDefaults } from '#shared/billing/invoices/custom-invoices.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { localDay } from '#shared/dates.ts';
import { type Columns, insert, sql } from '../../core/database.ts';
import { findInvoices } from '../history/find-invoices.ts';
import { billingPractice, invoiceOf } from '../testing.ts';
import { getDashboard } from './dashboard.ts';
import { exportedReport, reportTotals } from './report.ts';
import { countBilledCodes, getDayOverview } from './tracking.ts';

/**
 * Each argument becomes one invoice and overrides the defaults, which are 100,00 owed wholly by
 * patient 1, written on 5 March 2025 and not paid. An empty object therefore stands for a plain
 * open invoice.
 */
function practiceWith(...invoices: Columns[]) {
  const practice = billingPractice();
  for (const invoice of invoices) {
    insert(practice.db, 'invoices', {
      ...{
        doctor_id: 1,
        patient_id: 1,
        created_at: '2025-03-05 10:00:00',
        is_pid: 0,
        data: invoiceOf(['100,00']).data,
      },
      ...{ total_amount: 10000, patient_amount: 10000, cns_amount: 0, ...invoice },
    });
  }
  // Gives one value per invoice in the order of insertion. Deleted invoices are included, so
  // positions stay the same after a deletion.
  const column = (name: string) =>
    practice.db.all<Columns>`SELECT * FROM invoices ORDER BY id`.map((row) => row[name]);
  return { ...practice, column };
}

/**
 * 4000 of the 10000 are paid, which leaves 6000 open until a second payment is set.
 */
const deposit = { patient_amount: 4000, paid_by_patient_at: '2025-03-05 10:00:00', payment_method: 'cash' };
/**
 * The patient's 1200 are paid and the 8800 of the CNS stay open until paid_by_cns_at is set;
 * together they make up the 10000.
 */
const direct = {
  is_pid: 1,
  patient_amount: 1200,
  cns_amount: 8800,
  paid_by_patient_at: '2025-03-05 10:00:00',
};
const ofCns = { other_payer_id: 2, patient_amount: 0, cns_amount: 10000 };
const year = { from: '2025-01-01', to: '2025-12-31', cut: 'month' } as const;

// Six live invoices of 10000 make 60000. Paid in March are 4000 + 4000 + 1200 + 1200 = 10400, and
// in April 6000 + 8800 + 8800 + 10000 = 33600. Open remain 6000 of the second invoice, 8800 of the
// fourth and 1200 of the fifth, so 16000. The seventh is deleted, and its 4000 must not appear in
// any of the sums.
test('dashboard, history, report and export agree to the cent', () => {
  const { db } = practiceWith(
    { ...deposit, patient_amount_2: 6000, paid_by_patient_at_2: '2025-04-01' },
    { ...deposit, mail_at: '2025-03-06 10:00:00' },
    { ...direct, paid_by_cns_at: '2025-04-02 10:00:00' },
    direct,
    { ...direct, paid_by_patient_at: null, paid_by_cns_at: '2025-04-02 10:00:00' },
    { ...ofCns, paid_by_cns_at: '2025-04-02 10:00:00' },
    { ...deposit, deleted_at: '2025-03-06 10:00:00', patient_id: 2 },
  );
  const { days, patientsOfYear, unpaid } = getDashboard(db, '2025-04-30');
  const { total, due } = findInvoices(db, { order: 'date', descending: true });
  // The year is cut into months, so skipping two leaves March first.
  const [march, april] = reportTotals(db, year).slice(2);
  expect([march!.paid, april!.paid]).toEqual([
    { count: 4, sum: 10400 },
    { count: 4, sum: 33600 },
  ]);
  // The chart of a year that ends in April 2025 has 13 bars, and those from index 11 on are March
  // and April. They must equal the payments of the report.
  expect(
    chartBuckets(days, 'payments', 'year', '2025-04-30')
      .slice(11)
      .map(({ amount }) => amount),
  ).toEqual([10400, 33600]);
  expect([total - due, march!.printed.sum]).toEqual([44000, due]);
  expect(chartBuckets(days, 'invoices', 'month', '2025-03-31')).toContainEqual({
    label: '2025-03-05',
    amount: total,
  });
  // Only the second invoice was mailed, so it alone is ready for a reminder. It counts there with
  // its full 10000, not with the 6000 still open.
  expect([patientsOfYear, unpaid]).toEqual([2, [{ status: 'ready_for_rappel1', count: 1, amount: 10000 }]]);

  // A surname that starts with an equals sign would be run as a formula by a spreadsheet, and its
  // quotes would end the CSV field early.
  db.run`UPDATE patients SET surname = '=1+"2"'`;
  const csv = exportedReport(db, year, { accounts: [], labels: [['cash', 'Espèces']] })!;
  // Drops the header line and the outer quotes of each row, then splits between fields. Doubled
  // quotes inside a field are left as they are, which is why the expected surname still has them.
  const rows = csv
    .trim()
    .split('\n')
    .slice(1)
    .map((line) => line.slice(1, -1).split('";"'));
  // Removing the comma turns '100,00' into 10000, so that the columns add up in whole cents and
  // can be compared with the database.
  const sum = (column: number) => rows.reduce((sum, row) => sum + Number(row[column]!.replace(',', '')), 0);
  // Columns 8 and 11 together hold what was paid and column 9 what is open. The surname comes out
  // with an apostrophe in front, which makes a spreadsheet take it as text.
  expect([sum(8) + sum(11), sum(9), rows[0]![2]]).toEqual([44000, due, `'=1+""2""`]);
});

test('what is paid on New Year’s night stands in the accountant’s table under the new year', () => {
  // Stored times are in UTC. At one hour ahead, 23:30 on 31 December is 00:30 on 1 January, so the
  // payment belongs to 2025 although its stored text says 2024.
  const night = '2024-12-31 23:30:00';
  const second = { patient_amount_2: 6000, paid_by_patient_at_2: '2025-04-01' };
  const { db } = practiceWith({ ...deposit, ...second, created_at: night, paid_by_patient_at: night });
  const csv = exportedReport(db, year, { accounts: [], labels: [] })!;
  // Finds the quoted fields that begin with a year. The second payment was stored as a bare day
  // and stays one, as a shift between time zones would have given it a time.
  expect(csv.match(/"20\d\d-[^"]*"/g)).toEqual([
    '"2025-01-01 00:30:00"',
    '"2025-01-01 00:30:00"',
    '"2025-04-01"',
  ]);
});

test('in January, the accountant’s table can be of last year, also without an invoice', () => {
  expect(reportYears('2027-01-04', [])).toEqual(['2027', '2026', '2025', '2024']);
  // The current year and the three before it are there in any case. 2026 isn't repeated, and 2019
  // is added without the empty years in between.
  expect(reportYears('2027-01-04', [2026, 2019])).toEqual(['2027', '2026', '2025', '2024', '2019']);
});

test('the figures of a year stay as they are when a patient’s card is deleted', async () => {
  const { db, ask } = practiceWith(deposit, { ...direct, paid_by_cns_at: '2025-04-02 10:00:00' });
  // Reads everything afresh on each call, so the same function gives the figures before and after
  // the deletion. The export also carries the patient's surname, so equality means that the names
  // in it survive as well.
  const figures = () => [
    reportTotals(db, year),
    exportedReport(db, year, { accounts: [], labels: [] }),
    getDashboard(db, '2025-04-30').days,
  ];
  const before = figures();
  // Only the deposit leaves something open, 10000 - 4000 = 6000, because both parts of the direct
  // payment are paid.
  expect((await ask('get-patient-usage', { id: 1 })).openAmount).toBe(6000);
  await ask('delete-patient', { id: 1, force: true });
  expect(figures()).toEqual(before);
});

test('a day lists who was seen without an invoice, and an invoice written later for that day counts', () => {
  const acts = [{ code: 'c1', number: '2', tarif: '100,00' }, { desc: 'Blanchiment' }];
  // The acts are dated 5 March while the first invoice is written on the 9th, so only the dates
  // inside its data tie it to the visit.
  const data = JSON.stringify(acts.map((act) => ({ ...act, dateOfService: '2025-03-05' })));
  const { db } = practiceWith(
    { created_at: '2025-03-09 10:00:00', data },
    { created_at: '2025-03-01 10:00:00', patient_id: 2 },
  );
  db.run`INSERT INTO consultation_data (patient_id, data, created_at)
    VALUES (1, '{}', '2025-03-05 09:00:00'), (2, '{}', '2025-03-05 08:00:00')`;
  // Rows come by time and not by insertion, so patient 2 is first. His invoice of 1 March doesn't
  // cover the visit of the 5th. An act without a code is listed by its description.
  expect(getDayOverview(db, '2025-03-05').rows).toMatchObject([
    { time: '08:00', toInvoice: true },
    { time: '09:00', toInvoice: false, invoices: [{ codes: ['c1', 'Blanchiment'] }] },
  ]);
  // The CNS has refused his direct payment, and he has no record of the visit.
  const refused = { doctor_id: 1, patient_id: 2, invoice_id: 0, pid_id: '-', status: 'failed', data: '{}' };
  const amounts = { total_amount: 1, patient_amount: 0, cns_amount: 1 };
  insert(db, 'pid_history', { ...refused, ...amounts, created_at: '2025-03-07 10:00:00' });
  expect(getDayOverview(db, '2025-03-07').rows).toMatchObject([{ toInvoice: true }]);
  // Both invoices share one code, with quantities 2 + 1 = 3. The sum is 10000 + 10000, so a line's
  // tarif counts once and isn't multiplied by its number. The act without a code makes no entry.
  expect(countBilledCodes(db, {}).byCode).toMatchObject([
    { invoiceCount: 2, quantity: 3, totalAmount: 20000 },
  ]);
});

const [sunday, monday, tuesday, friday] = ['2025-03-02', '2025-03-03', '2025-03-04', '2025-03-07'] as const;
// The columns are the days with a recorded visit, the day the invoice was written, the days of its
// acts, and whether Tuesday still has to be billed. An invoice written on Tuesday for Monday's act
// leaves Tuesday open only if Monday has a visit of its own in the record; otherwise it is taken
// as Tuesday's. Without days or acts, the day of writing decides.
test.each([
  ['Monday’s visit was billed on Tuesday', [monday, tuesday], tuesday, [monday], true],
  ['it was billed together with Monday’s', [monday, tuesday], tuesday, [monday, tuesday], false],
  ['Monday’s house call was noted down and billed on Tuesday', [tuesday], tuesday, [monday], false],
  ['a hospital stay was noted down at its end', [tuesday], tuesday, [sunday, monday], false],
  ['it was billed on Friday', [monday, tuesday], friday, [tuesday], false],
  ['its imported invoice has no days', [monday, tuesday], tuesday, [''], false],
  ['its imported invoice has no acts', [monday, tuesday], tuesday, [], false],
  ['there was none when Monday’s was billed', [monday], tuesday, [monday], false],
])('Tuesday’s visit: %s', (_, visits, written, actDays, toInvoice) => {
  const data = JSON.stringify(actDays.map((dateOfService) => ({ code: 'C1', dateOfService })));
  const { db } = practiceWith({ created_at: `${written} 10:00:00`, data });
  for (const day of visits) {
    db.run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (1, '{}', ${`${day} 09:00:00`})`;
  }
  // The list must match in length too, so the patient has exactly one row on Tuesday in each of
  // these cases.
  expect(getDayOverview(db, tuesday).rows).toMatchObject([{ toInvoice }]);
});

test('a day also lists whose visit was begun then and never saved, who owes nothing for that alone', () => {
  const { db } = practiceWith();
  // The column says which kind of text was begun. A column name can't be bound as a value, so it
  // goes in through sql.named.
  const begin = (patientId: number, begunAt: string | null, column = 'consultation_data_type_id') =>
    db.run`INSERT INTO auto_savings (patient_id, ${sql.named(column)}, text, begun_at)
      VALUES (${patientId}, 1, 'Toux', ${begunAt})`;
  begin(1, '2025-03-05 18:40:00');
  // A draft without a known beginning and a begun prescription must both stay off the list, which
  // leaves patient 1 alone on 5 March.
  begin(2, null);
  begin(2, '2025-03-05 09:00:00', 'prescription_type_id');
  expect(getDayOverview(db, '2025-03-05').rows).toMatchObject([
    { patient: { id: 1 }, time: '18:40', hasDraft: true, toInvoice: false },
  ]);
  // A past day lists only what was begun on that day, so the draft of the 5th is absent on the
  // 6th.
  expect(getDayOverview(db, '2025-03-06').rows).toEqual([]);

  // Today's list has it until it is saved.
  db.run`UPDATE auto_savings SET begun_at = ${`${localDay()} 00:10:00`}
    WHERE patient_id = 2 AND consultation_data_type_id IS NOT NULL`;
  // Today's list also has drafts of earlier days, which show their date in place of a time.
  expect(getDayOverview(db, localDay()).rows).toMatchObject([
    { patient: { id: 1 }, time: '05/03', hasDraft: true, toInvoice: false },
    { patient: { id: 2 }, time: '00:10' },
  ]);

  // In January, the eldest is of December.
  db.run`UPDATE auto_savings SET begun_at = '2027-01-02 09:00:00' WHERE patient_id = 1`;
  db.run`UPDATE auto_savings SET begun_at = '2026-12-30 16:00:00' WHERE patient_id = 2`;
  // Only Date is replaced, so real timers keep running. The time has no zone and is read as local,
  // which makes localDay() 5 January 2027.
  vi.useFakeTimers({ now: new Date('2027-01-05T10:00:00'), toFake: ['Date'] });
  // The order follows the full date. Sorted by the text shown, '02/01' would wrongly come before
  // '30/12'.
  expect(getDayOverview(db, localDay()).rows.map(({ time }) => time)).toEqual(['30/12', '02/01']);
  // Without this, later tests would go on living in January 2027.
  vi.useRealTimers();
});

test('transfers are recorded on their booking day, and never over a payment', async () => {
  const { ask, column } = practiceWith({}, deposit, direct);
  const pay = (invoiceId: number, part: 'patient' | 'second' | 'cns', day = '2025-04-01') => ({
    invoiceId,
    part,
    day,
  });
  // Invoice 1 is paid twice within one request, so the second entry must see what the first has
  // just written. It is answered with false and the day of the first stays.
  const payments = [pay(1, 'patient'), pay(1, 'patient', '2025-04-09'), pay(2, 'second'), pay(3, 'cns')];
  expect(await ask('apply-bank-payments', { payments, bankAccountId: 101 })).toEqual({
    recorded: [true, false, true, true],
  });
  expect(column('paid_by_patient_at')[0]).toBe('2025-04-01');
  // The second part isn't given by the caller: it is what the deposit left over, 10000 - 4000 =
  // 6000.
  expect(column('patient_amount_2')).toEqual([null, 6000, null]);
  expect(column('cns_bank_account_id')).toEqual([null, null, 2]);
});

test('a credit of the CNS pays only the live, unpaid invoice with exactly its memoire id', async () => {
  const of = (id: string) => ({
    ...direct,
    data: JSON.stringify({ totalResult: { idMemoireHonoraire: id } }),
  });
  // All three have the same 8800 open, so the amount can't tell them apart. M77 guards against
  // matching a part of the id, and the middle one against paying a deleted invoice.
  const { ask, column } = practiceWith(of('M77'), { ...of('M7'), deleted_at: '2025-03-06' }, of('M7'));
  const credit = { amount: 8800, cnsInvoiceID: 'M7', txId: 'T1' };
  await ask('mark-as-paid-by-cns-by-amount', credit);
  expect(column('paid_by_cns_at').map(Boolean)).toEqual([false, false, true]);
  // The same credit again finds nothing, since the one invoice that fits is now paid.
  await expect(ask('mark-as-paid-by-cns-by-amount', credit)).rejects.toMatchObject({
    code: 'invoice_not_found',
  });
});

test('an estimate keeps its UUID until its acts change, prints over pages, and is converted with its invoice', async () => {
  const { db, ask } = billingPractice();
  const codes = Array.from({ length: 20 }, () => ({ ...blankCodeLine('1'), code: 'DC1', tarif: '50,00' }));
  // Each line is an object of its own, so this changes just the last one: it loses its code but
  // keeps its 50,00.
  Object.assign(codes[19]!, { code: '', desc: 'Blanchiment' });
  const id = (await ask('add-estimation', { patientId: 1, codesCNS: codes })).result.lastInsertRowId;
  const uuid = () => db.value`SELECT uuid FROM dent_estimations`;
  const first = uuid();
  // Saving the same acts again is no change, so the UUID stays. Giving them a tooth below is one.
  await ask('update-estimation-codes', { id, codes });
  expect(uuid()).toBe(first);
  await ask('update-estimation-codes', { id, codes: codes.map((line) => ({ ...line, dent: '11' })) });
  expect(uuid()).not.toBe(first);

  const [request, form] = (await ask('get-printed-estimation', { id, isOnCnsForm: true })).documents;
  // The request takes two sheets with a single drawing. The pattern also looks for 50,00, so its
  // absence from the result shows that no act's price is printed there.
  expect(request!.html.match(/class="sheet"|<svg|50,00/g)).toEqual([
    'class="sheet"',
    '<svg',
    'class="sheet"',
  ]);
  // Three digits are asked for, so the single 50,00 are skipped. 14 acts make 700 on the first
  // page and six make 300 on the second, followed by the 700 again and the 1000 of all 20.
  expect(form!.html.match(/\d{3,},00/g)).toEqual(['700,00', '300,00', '700,00', '1000,00']);
  expect(form!.html).not.toContain('Libellé');
  expect(form!.html).toContain('Blanchiment');
  await ask('update-estimation-not-for-cns', { id, notForCns: true });
  const labelled = (await ask('get-printed-estimation', { id, isOnCnsForm: true })).documents.at(-1);
  expect(labelled!.html).toContain('Libellé');

  // The repeated key stands for a request that is sent twice and must not write a second invoice.
  // Three calls thus give invoices 1 and 2.
  for (const requestKey of ['a', 'a', 'b'])
    await ask('add-facture-classique', { ...invoiceOf(['50,00']), requestKey, estimationId: id });
  expect(db.value`SELECT converted_to_invoice_id FROM dent_estimations`).toBe('[1,2]');
  expect(await ask('get-not-converted-estimations', { patientId: 1 })).toEqual([]);
  // The estimate is offered again once none of its invoices is left.
  await ask('mark-invoices-as-deleted', { ids: [1, 2] });
  expect(await ask('get-not-converted-estimations', { patientId: 1 })).toMatchObject([{ estimation_id: id }]);
});

test('an estimate that is billed in parts opens with the acts that wait', async () => {
  const { ask } = billingPractice();
  const act = (dent: string, number = '1') => ({
    ...blankCodeLine('1'),
    code: 'DC1',
    dent,
    number,
    tarif: '50,00',
  });
  // Tooth 11 is planned twice as separate lines and tooth 12 once with the number 2, so both ways
  // of planning an act twice are covered.
  const [eleven, again, twelve] = [act('11'), act('11'), act('12', '2')];
  const codesCNS = [eleven, again, twelve];
  const id = (await ask('add-estimation', { patientId: 1, codesCNS })).result.lastInsertRowId;
  const bill = (...lines: typeof codesCNS) =>
    ask('add-facture-classique', { ...invoiceOf([]), data: writeClassicData(lines), estimationId: id });
  const waiting = async () =>
    readInvoiceData((await ask('get-estimation', { id }))!.unbilled_data)?.lines.map(({ dent }) => dent);
  // Bills one of the two lines for 11 and one of the two acts on 12, so one of each still waits.
  await bill(eleven, act('12'));
  expect(await waiting()).toEqual(['11', '12']);
  const { invoiceId } = await bill(again, act('12'));
  // With nothing left to bill there are no lines at all, so the result is undefined and not an
  // empty list.
  expect(await waiting()).toBeUndefined();
  await ask('mark-invoices-as-deleted', { ids: [invoiceId] });
  expect(await waiting()).toEqual(['11', '12']);
});

test('an act of an estimate that was typed on another invoice is offered again only if that invoice is deleted', async () => {
  const { db, ask } = billingPractice();
  const [crown, inlay] = ['DB10', 'DA52'].map((code) => ({ ...blankCodeLine('1'), code, tarif: '50,00' }));
  const bill = async (line = crown!, estimationId?: number) =>
    (await ask('add-facture-classique', { ...invoiceOf([]), data: writeClassicData([line]), estimationId }))
      .invoiceId;
  // This inlay was billed years before the estimate was made, so it must not count as one of its
  // acts.
  db.run`UPDATE invoices SET created_at = '2020-01-01 10:00:00' WHERE id = ${await bill(inlay)}`;
  const plan = { patientId: 1, codesCNS: [crown!, inlay!] };
  const id = (await ask('add-estimation', plan)).result.lastInsertRowId;
  /** What the history and the record offer. */
  const offered = async () => {
    // The list is empty once the estimate counts as converted, and inRecord is then undefined.
    const [inRecord] = await ask('get-not-converted-estimations', { patientId: 1 });
    return [(await ask('get-estimation', { id }))!.unbilled_data, inRecord?.invoice_data].map((data) =>
      readInvoiceData(data)
        ?.lines.map(({ code }) => code)
        .join(),
    );
  };
  expect(await offered()).toEqual(['DB10,DA52', 'DB10,DA52']);
  // This invoice doesn't name the estimate, yet its inlay counts as done because it is written
  // after the plan.
  const typed = await bill(inlay);
  expect(await offered()).toEqual(['DB10', 'DB10']);
  await bill(crown, id);
  expect(await offered()).toEqual([undefined, undefined]);
  await ask('mark-invoices-as-deleted', { ids: [typed] });
  // The two views differ here: the history offers the inlay again, but the record leaves the
  // estimate out, because the invoice made from it for the crown still stands.
  expect(await offered()).toEqual(['DA52', undefined]);
});

test('of two variants, what one has billed since isn’t offered by the other, as long as the invoice is there', async () => {
  const { db, ask } = billingPractice();
  const act = (code: string, tarif: string, dent = '') => ({ ...blankCodeLine('1'), code, dent, tarif });
  const plan = async (...codesCNS: CnsCodeLine[]) =>
    (await ask('add-estimation', { patientId: 1, codesCNS })).result.lastInsertRowId;
  const denture = act('DP10', '800,00');
  // Both variants plan DB10 on tooth 36 at different prices and the same denture without a tooth,
  // while DA52 and DB34 are each in one of them only.
  const first = await plan(act('DB10', '900,00', '36'), act('DA52', '1200,00'), denture);
  const second = await plan(act('DB10', '850,00', '36'), act('DB34', '300,00'), denture);
  // Bills as a user would who opens the estimate: first what still waits in it, then the acts
  // added by hand.
  const bill = async (estimationId: number, ...added: CnsCodeLine[]) => {
    const { unbilled_data } = (await ask('get-estimation', { id: estimationId }))!;
    const data = writeClassicData([...(readInvoiceData(unbilled_data)?.lines ?? []), ...added]);
    return (await ask('add-facture-classique', { ...invoiceOf([]), data, estimationId })).invoiceId;
  };
  /** What the history and the record offer. */
  const offered = async () => {
    const inHistory = (await ask('get-estimation', { id: first }))!.unbilled_data;
    const [inRecord] = await ask('get-not-converted-estimations', { patientId: 1 });
    return [inHistory, inRecord?.invoice_data].map((data) =>
      (readInvoiceData(data)?.lines ?? []).map(({ code }) => code).join(),
    );
  };
  const all = 'DB10,DA52,DP10';
  // Bills DB10, DB34 and DP10 of the second variant plus DA52. For the first one, DB10 is done
  // despite the other price and so is the added DA52. The denture was the second's own, so it
  // stays on offer.
  const invoiceId = await bill(second, act('DA52', '1200,00'));
  expect(await offered()).toEqual(['DP10', 'DP10']);
  // Its own denture is billed, so one that is added later is the other’s.
  const later = await bill(second, denture);
  expect(await offered()).toEqual(['', '']);
  db.run`UPDATE invoices SET created_at = '2020-01-01 10:00:00' WHERE id = ${invoiceId}`;
  // Dated before the estimates, the first invoice no longer takes anything from the first variant.
  // Its denture is still missing because of the later invoice.
  expect(await offered()).toEqual(['DB10,DA52', 'DB10,DA52']);
  db.run`UPDATE invoices SET created_at = '2020-01-01 10:00:00'`;
  expect(await offered()).toEqual([all, all]);
  // Brings both invoices back after the estimates, so that what returns next is due to their
  // deletion and not to their date.
  db.run`UPDATE invoices SET created_at = datetime('now')`;
  await ask('mark-invoices-as-deleted', { ids: [invoiceId, later] });
  // The other one waits again, too, and is the newer.
  expect((await offered())[0]).toBe(all);
});

test('two people change one estimate: remarks and accident keep both, and acts are never written over others', async () => {
  const { ask } = billingPractice();
  const codes = [{ ...blankCodeLine('1'), code: 'DC1', tarif: '50,00' }];
  const id = (await ask('add-estimation', { patientId: 1, codesCNS: codes })).result.lastInsertRowId;
  // This is the state that both people have loaded. It is sent back with a change so that the
  // server can tell whether somebody else saved in between.
  const before = (await ask('get-estimation', { id }))!.invoice_data!;
  const longer = { id, codes: [...codes, ...codes], before };
  await ask('update-estimation-codes', longer);
  // Again, after a lost answer.
  await ask('update-estimation-codes', longer);
  // The stored acts are by now neither this old state nor the ones sent, so saving would wipe out
  // the other's change.
  await expect(ask('update-estimation-codes', { id, codes, before })).rejects.toThrow('changed_meanwhile');
  await ask('update-estimation-remarks', { id, remarks: 'Urgent', base: { remarks: '' } });
  const late = { id, remarks: 'Après les vacances', base: { remarks: '' } };
  // The base is still the empty remark, but 'Urgent' has been saved since, so the late text is
  // turned down.
  await expect(ask('update-estimation-remarks', late)).rejects.toThrow('changed_meanwhile');
  await ask('update-estimation-accident', { id, accidentNumber: 'U123456789' });
  // Sends the date alone; the number saved just before must remain.
  await ask('update-estimation-accident', { id, accidentDate: '2026-03-01' });
  expect(await ask('get-estimation', { id })).toMatchObject({
    invoice_remarks: 'Urgent',
    invoice_accident_number: 'U123456789',
    invoice_accident_date: '2026-03-01',
  });
});

test('a custom invoice is rounded once, its number is never given twice, and its recipient stays', async () => {
  const { ask } = billingPractice();
  const { id } = await ask('create-custom-invoice-recipient', { name: 'Foyer', address: 'Ici' });
  // One line is 1.5 × 0.03 = 0.045 and shows as 0.05. The total is rounded from 0.09, where adding
  // the rounded lines would give 0.10.
  const item = { date: '2025-03-05', quantity: 1.5, unitPrice: 0.03 };
  const body = { ...customInvoiceDefaults, recipient_id: id, issue_date: item.date, items: [item, item] };
  const first = await ask('create-custom-invoice', body);
  expect([first.total_amount, JSON.parse(first.items)[0].amount]).toEqual([0.09, 0.05]);
  await ask('delete-custom-invoice', { id: first.id });
  // Number 1 stays used up although its invoice is deleted.
  expect(await ask('create-custom-invoice', body)).toMatchObject({ invoice_number: 2 });
  await expect(ask('delete-custom-invoice-recipient', { id })).rejects.toMatchObject({
    code: 'RECIPIENT_IN_USE',
  });
});
