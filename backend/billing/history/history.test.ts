/*
 * Checks the billing history against a fresh test database for each case: derived statuses,
 * reminders that include a child invoice, order, filters, counts, years and the use of an index.
 * The tests insert raw rows, get keys from findInvoices or newestInvoices, and turn these into
 * rows with getInvoiceRows. A key is the bare id for an invoice and a prefixed text such as
 * 'failed:4' for the other kinds. Dates that decide about reminders are relative to today, because
 * the status expression compares them with SQLite's current date.
 */
import { expect, test } from 'vitest';
import { type HistoryKey, invoiceHistoryRowKey } from '#shared/billing/invoices/invoice-history.ts';
import { type Columns, type Database, insert } from '../../core/database.ts';
import { testDatabase } from '../../db/testing.ts';
import { fillPractice } from '../testing.ts';
import { findInvoices, getInvoiceRows, newestInvoices } from './find-invoices.ts';
import { countInvoicesByStatus, listBillingYears } from './history-counts.ts';
import type { HistoryFilter } from './history-filter.ts';

/**
 * Without filters it lists everything. The keys keep the order of the result, so callers may
 * compare order as well as content.
 */
const find = (db: Database, ...filters: HistoryFilter[]): HistoryKey[] =>
  findInvoices(db, { filters, order: 'date', descending: true }).keys;

/**
 * Amounts are in cents. The patient's part equals the total, so paid_by_patient_at alone settles
 * this invoice; a case that lowers patient_amount to 6000 leaves 4000 due.
 */
const invoice = {
  doctor_id: 1,
  patient_id: 1,
  created_at: '2026-03-05 09:00:00',
  is_pid: 0,
  data: '[]',
  total_amount: 10000,
  patient_amount: 10000,
  cns_amount: 0,
};
/**
 * The patient's 1200 are paid and the CNS's 8800 aren't, so it starts as 'pid_not_checked'.
 */
const direct = {
  ...invoice,
  is_pid: 1,
  patient_amount: 1200,
  cns_amount: 8800,
  paid_by_patient_at: '2026-03-05',
};
/**
 * Payer 1 must have is_cns = 1 in the filled practice. Otherwise a first reminder 31 days old
 * would give 'ready_for_rappel2' where the cases below expect 'invoice_sent'.
 */
const ofCnsPayer = { ...invoice, patient_amount: 0, cns_amount: 10000, other_payer_id: 1 };

/**
 * The day is in UTC, as is SQLite's date('now'), so both sides of the 30-day comparison change day
 * at the same moment.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);
/** Thirty days ago counts as recent all day long. */
const recent = daysAgo(30);
/**
 * Dates are compared as text: even the last second of day 31 sorts before the bare date of day 30,
 * while `recent` equals that date and so isn't yet due.
 */
const old = `${daysAgo(31)} 23:59:59`;

// Several cases fix which rule wins. Deletion goes before payment, and a total of 0 counts as
// paid. Of 10000, a paid part of 6000 still calls for reminders, but 6000 and 4000 paid separately
// settle it. For a direct payment, the missing CNS date goes before the patient's debt.
test.each<[status: string, row: Columns]>([
  ['invoice_not_sent', invoice],
  ['invoice_sent', { ...invoice, mail_at: recent }],
  ['ready_for_rappel1', { ...invoice, mail_at: old }],
  ['rappel1_sent', { ...invoice, mail_at: old, rappel1_at: recent }],
  ['ready_for_rappel2', { ...invoice, mail_at: old, rappel1_at: old }],
  ['rappel2_sent', { ...invoice, mail_at: old, rappel1_at: old, rappel2_at: recent }],
  ['ready_for_final', { ...invoice, mail_at: old, rappel1_at: old, rappel2_at: old }],
  ['tribunal_sent', { ...invoice, mail_at: old, rappel1_at: old, rappel2_at: old, tribunal_at: old }],
  ['paid', { ...invoice, mail_at: old, rappel1_at: old, paid_by_patient_at: recent }],
  ['ready_for_rappel1', { ...invoice, mail_at: old, paid_by_patient_at: recent, patient_amount: 6000 }],
  [
    'paid',
    {
      ...invoice,
      patient_amount: 6000,
      paid_by_patient_at: old,
      patient_amount_2: 4000,
      paid_by_patient_at_2: recent,
    },
  ],
  ['paid', { ...invoice, mail_at: old, total_amount: 0, patient_amount: 0 }],
  ['deleted', { ...invoice, deleted_at: recent, paid_by_patient_at: recent }],
  ['invoice_sent', { ...ofCnsPayer, mail_at: old, rappel1_at: old }],
  ['paid', { ...ofCnsPayer, paid_by_cns_at: recent }],
  ['pid_not_checked', direct],
  ['pid_not_checked', { ...direct, paid_by_patient_at: null }],
  ['pid_patient_due', { ...direct, paid_by_patient_at: null, paid_by_cns_at: recent }],
  ['paid', { ...direct, paid_by_cns_at: recent }],
  ['paid', { ...direct, paid_by_patient_at: null, patient_amount: 0, paid_by_cns_at: recent }],
])('an invoice is %s, listed and counted so: %j', (status, row) => {
  const db = fillPractice(testDatabase());
  insert(db, 'invoices', row);
  // The status must come out alike in three places: the filter that finds the key, the row read by
  // that key, and the count.
  const keys = find(db, { id: 'invoice_status', value: [status] });
  expect(getInvoiceRows(db, keys).map((listed) => listed.invoice_status)).toEqual([status]);
  expect(countInvoicesByStatus(db, {})).toContainEqual({ invoice_status: status, status_count: 1 });
});

/**
 * With both dates 31 days old its status is 'ready_for_rappel2', one of those in which reminders
 * include the child.
 */
const reminded = { ...invoice, mail_at: old, rappel1_at: old };

// The third value overrides fields of the fee, which is otherwise unpaid. In the last case its due
// amount is 10000 - 10000 = 0, so nothing is left to ask for.
test.each<[what: string, parent: Columns, fee: Columns, isAskedWithIt: boolean]>([
  ['sent', { ...invoice, mail_at: recent }, {}, true],
  ['reminded twice', { ...reminded, rappel2_at: old }, {}, true],
  ['partly paid', { ...reminded, paid_by_patient_at: recent, patient_amount: 6000 }, {}, true],
  ['not sent yet', invoice, {}, false],
  ['paid without the fee', { ...reminded, paid_by_patient_at: recent }, {}, false],
  ['at the court', { ...reminded, rappel2_at: old, tribunal_at: old }, {}, false],
  ['owed by the CNS', { ...ofCnsPayer, mail_at: old }, {}, false],
  ['deleted', { ...reminded, deleted_at: recent }, {}, false],
  ['reminded, and its fee is paid', reminded, { paid_by_patient_at: recent }, false],
])(
  'of an invoice that is %s, the reminders ask for the fee as they should',
  (_, parent, fee, isAskedWithIt) => {
    const db = fillPractice(testDatabase());
    insert(db, 'invoices', { ...parent, id: 1 });
    insert(db, 'invoices', { ...invoice, id: 2, parent_id: 1, ...fee });
    // The link is read from the fee's row, where it holds the parent's id. It is queried anew at
    // each call, so it reflects rows inserted in between.
    const askedWith = () => getInvoiceRows(db, [2]).map((row) => row.invoice_asked_with);
    expect(askedWith()).toEqual([isAskedWithIt ? 1 : null]);
    // They print one fee: the latest.
    insert(db, 'invoices', { ...invoice, id: 3, parent_id: 1 });
    // The latest child of invoice 1 is now 3, so fee 2 gets NULL even in the cases where it had 1.
    expect(askedWith()).toEqual([null]);
  },
);

/** Two invoices, a failed direct payment of each and one of neither, a preview and two estimates. */
function mixedPractice() {
  const db = fillPractice(testDatabase());
  insert(db, 'invoices', { ...invoice, id: 11, custom_invoice_number: 'A-7' });
  insert(db, 'invoices', {
    ...direct,
    payment_method: 'cash',
    custom_invoice_number: '2026-000123',
    id: 12,
    patient_id: 2,
    created_at: '2025-12-31 10:00:00',
  });
  // Attempt 1 names invoice 12 and attempt 3 names invoice 11. The 0 of the others matches no
  // invoice, so a search for a number passes them by.
  for (const [id, invoiceId] of [
    [1, 12],
    [2, 0],
    [3, 11],
    [4, 0],
  ] as const) {
    // The history reads neither field from a failed attempt: invoice_is_pid is the constant 1
    // there, and the payment date stays NULL.
    const { is_pid: _, paid_by_patient_at: __, ...attempt } = direct;
    insert(db, 'pid_history', { ...attempt, id, invoice_id: invoiceId, pid_id: '-', status: 'failed' });
  }
  insert(db, 'invoices_preview', {
    id: 1,
    patient_id: 1,
    created_at: '2026-01-01',
    data: '[]',
    total_amount: 5,
  });
  // Both have the same creation date, so their order in the list depends on the id alone.
  for (const id of [1, 2]) {
    insert(db, 'dent_estimations', {
      id,
      patient_id: 2,
      created_at: '2024-01-01',
      data: '[]',
      total_amount: 5,
    });
  }
  return db;
}

/** The newest first, whatever their kind. */
const inOrder = [
  11,
  'failed:4',
  'failed:3',
  'failed:2',
  'failed:1',
  'preview:1',
  12,
  'estimation:2',
  'estimation:1',
];

test('the newest come first, at once and with the whole list; what hangs on a removed patient is gone', () => {
  const db = mixedPractice();
  // Invoice 11 and the four failed attempts share one created_at. The expected order therefore
  // also fixes the ties: the invoice first, then the higher id.
  expect(newestInvoices(db)).toEqual(inOrder);
  expect(find(db)).toEqual(inOrder);
  // Compared as sets, because only the keys have to match here, not the order of the rows.
  expect(new Set(getInvoiceRows(db, inOrder).map(invoiceHistoryRowKey))).toEqual(new Set(inOrder));
  // Both statements are needed: a card counts as removed only if it is in deleted_patients and no
  // longer in patients.
  db.script(`INSERT INTO deleted_patients (id, matricule) SELECT id, matricule FROM patients WHERE id = 1;
    DELETE FROM patients WHERE id = 1`);
  expect(find(db)).toEqual([12, 'estimation:2', 'estimation:1']);
});

// Case and outer blanks don't matter, and several texts match if one of them does. The number '12'
// also finds 'failed:1', which names that invoice. A null bound leaves the range open. An unknown
// id such as 'constructor', which every plain object inherits, filters nothing, and quotes or
// percent signs are searched as ordinary text.
test.each<[HistoryFilter, HistoryKey[]]>([
  [
    { id: 'patient_surname', value: ' MÜLLER' },
    ['preview:1', 'failed:1', 'failed:3', 11, 'failed:4', 'failed:2'],
  ],
  [{ id: 'patient_name', value: 'elise' }, ['preview:1', 'failed:1', 'failed:3', 11, 'failed:4', 'failed:2']],
  [{ id: 'patient_matricule', value: '1962 11' }, ['estimation:2', 'estimation:1', 12]],
  [{ id: 'invoice_id', value: '12' }, ['failed:1', 12]],
  [{ id: 'invoice_id', value: 'a-7' }, [11]],
  [{ id: 'text', value: '2026-000123' }, [12]],
  [
    { id: 'text', value: ['müller', 12] },
    ['preview:1', 'failed:1', 'failed:3', 11, 12, 'failed:4', 'failed:2'],
  ],
  [{ id: 'invoice_created_at', value: ['2025-12-31', '2026-01-01'] }, ['preview:1', 12]],
  [{ id: 'invoice_paid_by_patient_at', value: [null, '2026-03-05'] }, [12]],
  [
    { id: 'invoice_status', value: ['pid_failed', 'Prefacture'] },
    ['preview:1', 'failed:1', 'failed:3', 'failed:4', 'failed:2'],
  ],
  [{ id: 'invoice_type', value: ['PID', 'Devis'] }, ['estimation:2', 'estimation:1', 12]],
  [{ id: 'invoice_payment_method', value: ['cash'] }, [12]],
  [{ id: 'constructor', value: 'x' }, inOrder],
  [{ id: 'patient_email', value: "%' OR 1 --" }, []],
])('the filter %j finds what it names', (filter, keys) => {
  // The keys in the table above are in no particular order, hence the sets.
  expect(new Set(find(mixedPractice(), filter))).toEqual(new Set(keys));
});

test('counts limit paid invoices alone to days, and years are those with something to show', () => {
  const db = mixedPractice();
  insert(db, 'invoices', { ...invoice, paid_by_patient_at: '2026-04-05' });
  const paid = (window: Parameters<typeof countInvoicesByStatus>[1]) =>
    countInvoicesByStatus(db, window).find(({ invoice_status }) => invoice_status === 'paid')?.status_count ??
    0;
  // The added invoice was created on 5 March and paid on 5 April. By default the window goes by
  // the day of creation, so a start on 6 March misses it; with daysOf 'paid', a start on 1 April
  // finds it.
  expect([
    paid({ paidSince: '2026-03-05', paidUntil: '2026-03-05' }),
    paid({ paidSince: '2026-03-06' }),
    paid({ paidSince: '2026-04-01', daysOf: 'paid' }),
  ]).toEqual([1, 0, 1]);
  // The estimates date from 2024 and are still counted, as the window limits paid invoices only.
  expect(countInvoicesByStatus(db, { paidSince: '2027-01-01' })).toContainEqual({
    invoice_status: 'Devis',
    status_count: 2,
  });
  expect(listBillingYears(db)).toEqual([2026, 2025, 2024]);
});

test('a day of the history begins at midnight in Luxembourg', () => {
  const db = fillPractice(testDatabase());
  // Times are stored in UTC. In winter 23:30 is already 00:30 of the next day in Luxembourg, and
  // 22:59:59 is the last second of the day; in summer 22:00 is midnight.
  const [onDuty, late, summer] = ['2025-12-31 23:30:00', '2026-01-01 22:59:59', '2026-07-01 22:00:00'].map(
    (created_at) => insert(db, 'invoices', { ...invoice, created_at, paid_by_patient_at: '2026-01-02' }),
  );
  const on = (day: string, id = 'invoice_created_at') => find(db, { id, value: [day, day] });
  expect(on('2025-12-31')).toEqual([]);
  expect(on('2026-01-01')).toEqual([late, onDuty]);
  expect(on('2026-07-02')).toEqual([summer]);
  // Days that were typed are kept as they are.
  expect(on('2026-01-01', 'invoice_paid_at')).toEqual([]);
  expect(on('2026-01-02', 'invoice_paid_at')).toHaveLength(3);
  // A day that doesn't exist finds nothing, rather than rolling over into March.
  expect(on('2026-02-30')).toEqual([]);
});

test('unpaid invoices are found by their own index', () => {
  const db = fillPractice(testDatabase());
  const statements: string[] = [];
  // Bound before the replacement below, so that the wrapper calls the real method on its
  // connection and not itself.
  const all = db.connection.prepare.bind(db.connection);
  db.connection.prepare = ((text: string) => {
    statements.push(text);
    return all(text);
  }) as typeof db.connection.prepare;
  find(db, { id: 'invoice_status', value: ['invoice_not_sent'] });
  // Explaining a plan runs no query, so any literal can stand in for the parameters, which `all`
  // would otherwise need.
  const plans = statements.flatMap(
    (text) => all(`EXPLAIN QUERY PLAN ${text.replaceAll('?', "'1'")}`).all() as { detail: string }[],
  );
  // This fails once the condition in the query and that of the partial index differ, even if the
  // results stay right.
  expect(plans.map(({ detail }) => detail)).toContain('SCAN item USING COVERING INDEX idx_invoices_open');
});
