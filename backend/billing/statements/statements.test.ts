import { expect, test } from 'vitest';
import { type StatementKind, statementPayerKinds, statementsOf } from '#shared/billing/cns-statements.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { type Database, insert, sql } from '../../core/database.ts';
import { claimByPeriod } from '../../db/steps/claims-by-period.ts';
import { billingPractice, invoiceOf } from '../testing.ts';

/** In days. Early in January, a longer time would lead into last year, which the first statement leaves out. */
const MINUTE = 1 / (24 * 60);

function statementPractice() {
  const practice = billingPractice();
  const { ask, db } = practice;
  const daysAgo = (days: number) => addDays(localDay(), -days);
  return {
    ...practice,
    daysAgo,
    /** Writes an invoice for a payer, some days ago. */
    async bill(payer: number, days = 0) {
      const { invoiceId: id } = await ask('add-facture-classique', invoiceOf(['10,00']));
      await ask('change-invoice-payer', { id, newPayerId: payer });
      if (days) db.run`UPDATE invoices SET created_at = datetime('now', ${`-${days} days`}) WHERE id = ${id}`;
      return id;
    },
    statements: async () => statementsOf(await ask('get-releve-invoices', {})),
    /** What each statement claims, by its id. */
    async claims() {
      const all = statementsOf(await ask('get-releve-invoices', {}));
      return Object.fromEntries(all.map(({ id, invoices }) => [id, invoices.map((line) => line.invoice_id)]));
    },
    correct: (id: number, from: number, to: number) =>
      ask('change-releve-dates', { id, from_at: daysAgo(from), to_at: daysAgo(to) }),
    effect: (id: number, from: number, to: number) =>
      ask('get-releve-dates-effect', { id, from_at: daysAgo(from), to_at: daysAgo(to) }),
    /** Lets some days pass. */
    wait: (days: number) => letPass(db, days),
  };
}

function letPass(db: Database, days: number): void {
  const columns = {
    invoices: ['created_at', 'deleted_at', 'paid_by_cns_at'],
    cns_releves: ['created_at', 'updated_at', 'from_at', 'to_at', 'first_from_at', 'deleted_at'],
  };
  for (const [table, moments] of Object.entries(columns))
    for (const moment of moments.map(sql.named))
      db.run`UPDATE ${sql.named(table)} SET ${moment} = datetime(${moment}, ${`-${days} days`})`;
}

test('a statement keeps its invoices, the next takes what waits, and only what was claimed is paid', async () => {
  const { ask, db, bill, claims, correct, effect, statements, wait } = statementPractice();
  const add = () => ask('add-cns-releves', { kind: 'tp' });
  const before = await bill(1, 400);
  const first = await bill(1);
  expect(await add()).toEqual({ message: 'ok', earlier: 0, waiting: 1 });
  expect(await claims()).toEqual({ 1: [first] });

  wait(10);
  // An older invoice is handed to the payer after the CNS got the statement.
  const late = await bill(2, 10 + MINUTE);
  const second = await bill(1);
  // Corrected without a change, the statement stays as it is.
  const [{ id, from: from_at, to: to_at } = { id: 0, from: '', to: '' }] = await statements();
  await ask('change-releve-dates', { id, from_at, to_at });
  expect(await claims()).toEqual({ 1: [first] });
  await ask('bulk-mark-invoices-as-paid-by-cns', { cns_invoice_id: 1 });
  expect(db.all`SELECT id FROM invoices WHERE paid_by_cns_at IS NOT NULL`).toEqual([{ id: first }]);
  expect(await add()).toEqual({ message: 'ok', earlier: 1, waiting: 0 });
  expect(await claims()).toEqual({ 1: [first], 2: [late, second] });

  // From yesterday on: the late one is released, and waits for the third. What is paid stays.
  expect(await effect(2, 1, 0)).toEqual({ added: 0, released: 1 });
  await correct(2, 1, 0);
  await correct(1, 5, 5);
  expect(await claims()).toEqual({ 1: [first], 2: [second] });
  await ask('delete-cns-invoice', { id: 2 });
  expect(await add()).toMatchObject({ message: 'ok' });
  expect(await claims()).toEqual({ 1: [first], 3: [late, second] });
  // The doctor includes what is older than the first statement.
  await correct(1, 500, 5);
  expect(await claims()).toEqual({ 1: [before, first], 3: [late, second] });
});

test('the first statement of January is made empty, and takes last year’s invoices once its period is corrected', async () => {
  const { ask, bill, claims, correct } = statementPractice();
  const add = () => ask('add-cns-releves', { kind: 'tp' });
  expect(await add()).toMatchObject({ message: { from: `${localDay().slice(0, 4)}-01-01` }, waiting: 0 });
  const before = await bill(1, 400);
  expect(await add()).toEqual({ message: 'ok', earlier: 0, waiting: 1 });
  await ask('delete-cns-invoice', { id: 1 });
  expect(await add()).toEqual({ message: 'ok', earlier: 0, waiting: 1 });
  expect(await claims()).toEqual({ 2: [] });
  await correct(2, 500, 0);
  expect(await claims()).toEqual({ 2: [before] });
});

test('an invoice that has left its statement is marked there, and counts in no sum and no payment', async () => {
  const { ask, db, bill, statements } = statementPractice();
  const [deleted, handedOn, corrected, kept] = [await bill(1), await bill(1), await bill(1), await bill(1)];
  await ask('add-cns-releves', { kind: 'tp' });
  await ask('delete-patient', { id: 1, force: true });
  letPass(db, MINUTE);
  await ask('mark-invoices-as-deleted', { ids: [deleted] });
  await ask('change-invoice-payer', { id: handedOn, newPayerId: 3 });
  await ask('update-invoice-codes', { invoiceId: corrected, codes: JSON.parse(invoiceOf(['12,00']).data) });
  const [statement] = await statements();
  const shown = { patient_surname: 'Muller' };
  expect(statement).toMatchObject({
    total: 2200,
    invoices: [
      { invoice_id: corrected, invoice_change: 'corrected', ...shown },
      { invoice_id: kept, invoice_change: null },
    ],
    left: [{ invoice_id: deleted }, { invoice_id: handedOn }],
  });
  expect(await ask('bulk-mark-invoices-as-paid-by-cns', { cns_invoice_id: 1 })).toMatchObject({ updated: 2 });
  // It is claimed for its new payer, and the other one is back with its statement.
  await ask('add-cns-releves', { kind: 'tp_ad' });
  await ask('remove-deleted-at-from-invoices', { ids: [deleted] });
  expect((await statements()).map(({ invoices }) => invoices.map((line) => line.invoice_id)).sort()).toEqual([
    [deleted, corrected, kept],
    [handedOn],
  ]);
});

test('what a statement claims reaches the CNS in no other way, until its payer changes', async () => {
  const { ask, db, bill } = statementPractice();
  const id = await bill(1);
  await ask('add-cns-releves', { kind: 'tp' });
  const { data, totalAmount } = invoiceOf(['10,00']);
  const convert = () =>
    ask('convert-invoice-to-pid', {
      ...{
        id,
        data,
        totalAmount,
        patientAmount: 120,
        cnsAmount: 880,
        paymentMethod: 'cash',
        requestKey: 'a',
      },
    });
  await expect(convert()).rejects.toMatchObject({ code: 'invoice_on_statement', detail: { statement: 1 } });
  await ask('change-invoice-payer', { id, newPayerId: 0 });
  await convert();
  expect(db.get`SELECT is_pid, other_payer_id FROM invoices`).toEqual({ is_pid: 1, other_payer_id: null });
});

test('earlier statements get the invoices of their period, except those that they never claimed', () => {
  const { db } = billingPractice();
  const change = (field: string, old_value: string | null, changed_at: string) =>
    JSON.stringify([{ field, old_value, changed_at }]);
  const period = { type: 'tp', other_payer_ids: '[1,2]', from_at: '2025-01-01' };
  insert(db, 'cns_releves', {
    ...period,
    to_at: '2025-02-01',
    created_at: '2025-02-01',
    deleted_at: '2025-02-02',
  });
  // Its period was corrected by mistake, and holds the one above.
  insert(db, 'cns_releves', { ...period, to_at: '2025-03-01', created_at: '2025-03-01' });
  insert(db, 'cns_releves', { ...period, to_at: '2025-04-01', created_at: '2025-04-01' });
  const added = change('payer', null, '2025-05-01');
  const cases: [object, number | null][] = [
    [{ created_at: '2025-01-15' }, 2],
    [{ created_at: '2025-03-15' }, 3],
    [{ created_at: '2025-03-15', changes_history: added }, null],
    [{ created_at: '2025-03-15', changes_history: added, paid_by_cns_at: '2025-06-01' }, 3],
    [{ created_at: '2025-03-15', changes_history: change('created_at', '2025-07-01', '2025-08-01') }, null],
    [{ created_at: '2025-03-15', changes_history: change('payer', 'aaa', '2025-08-01') }, 3],
    [{ created_at: '2025-05-15' }, null],
    [{ created_at: '2025-03-15', other_payer_id: 3 }, null],
    [{ created_at: '2025-03-15', is_pid: 1 }, null],
  ];
  for (const [invoice] of cases)
    insert(db, 'invoices', {
      ...{ doctor_id: 1, patient_id: 1, is_pid: 0, data: '[]', other_payer_id: 1 },
      ...{ total_amount: 1, patient_amount: 0, cns_amount: 1, ...invoice },
    });
  claimByPeriod(db);
  expect(
    db.all<{ id: number }>`SELECT cns_releve_id AS id FROM invoices ORDER BY invoices.id`.map(({ id }) => id),
  ).toEqual(cases.map(([, statement]) => statement));
});

test.each([1, 2, 3, 4, 5, 6])(
  'in any order, each invoice is claimed once and paid only then (%i)',
  async (seed) => {
    const { ask, db, bill, claims, correct, wait } = statementPractice();
    let state = seed;
    const below = (limit: number) => {
      state = (state * 48271) % 2147483647;
      return state % limit;
    };
    const kinds = Object.keys(statementPayerKinds) as StatementKind[];
    const add = (kind: StatementKind) => ask('add-cns-releves', { kind });
    // The CNS knows a statement as it was printed when it was made, or when its period was corrected.
    const papers = new Map<number, (number | null)[]>();
    const print = async (ids: number[]) => {
      const now = await claims();
      for (const id of ids) papers.set(id, now[id]!);
    };
    const lastStatement = () => db.value<number>`SELECT max(id) FROM cns_releves`!;
    const anyOf = (which: string) => {
      const rows = db.all<{ id: number }>`SELECT id FROM ${sql.named(which)} WHERE deleted_at IS NULL`;
      return rows.length ? rows[below(rows.length)]!.id : 0;
    };
    const isOpen = (id: number) =>
      db.value`SELECT 1 FROM invoices WHERE id = ${id} AND paid_by_cns_at IS NULL`;
    const steps = [
      () => bill(1 + below(4)),
      () => bill(1 + below(4), below(15)),
      async () => {
        wait(1 + below(9));
        const kind = kinds[below(2)]!;
        await bill(statementPayerKinds[kind].payerIds[0]!);
        await add(kind);
        await print([lastStatement()]);
      },
      async () => {
        const id = anyOf('cns_releves');
        const to = below(30);
        await correct(id, to + below(30), to);
        await print([id]);
      },
      async () => {
        const id = anyOf('cns_releves');
        await ask('delete-cns-invoice', { id });
        papers.delete(id);
      },
      async () => {
        const id = anyOf('cns_releves');
        const unpaid = db.all<{ id: number }>`SELECT id FROM invoices WHERE paid_by_cns_at IS NULL`;
        await ask('bulk-mark-invoices-as-paid-by-cns', { cns_invoice_id: id });
        for (const invoice of unpaid) if (!isOpen(invoice.id)) expect(papers.get(id)).toContain(invoice.id);
      },
      async () => {
        const id = anyOf('invoices');
        if (!isOpen(id)) return;
        await ask('change-invoice-payer', { id, newPayerId: 0 });
        if (below(2)) await ask('change-invoice-payer', { id, newPayerId: 1 });
      },
      async () => {
        const ids = [anyOf('invoices')];
        await ask('mark-invoices-as-deleted', { ids });
        if (below(2)) await ask('remove-deleted-at-from-invoices', { ids });
      },
    ];
    for (const kind of kinds) {
      await bill(statementPayerKinds[kind].payerIds[0]!);
      await add(kind);
      await print([lastStatement()]);
    }
    wait(20);
    for (let step = 0; step < 60; step++) {
      if (!anyOf('cns_releves')) await steps[2]!();
      await steps[below(steps.length)]!();
      for (const [id, claimed] of Object.entries(await claims()))
        expect(papers.get(Number(id))).toEqual(expect.arrayContaining(claimed));
    }
    for (const kind of kinds) await add(kind);
    const claimed = Object.values(await claims()).flat();
    expect(new Set(claimed).size).toBe(claimed.length);
    const unpaid = db.all<{ id: number }>`
    SELECT id FROM invoices WHERE other_payer_id < 5 AND deleted_at IS NULL AND paid_by_cns_at IS NULL`;
    expect(claimed).toEqual(expect.arrayContaining(unpaid.map(({ id }) => id)));
  },
);
